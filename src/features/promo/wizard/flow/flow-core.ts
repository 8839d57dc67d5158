import { shallowReactive, shallowRef } from 'vue'
import type { PromoCreationRecord } from '../../creations/creation-record'
import type { PromoPreparationClient } from '../../creations/preparation-client/create-preparation-client'
import type { PromoPreparationSource } from '../../creations/preparation-client/preparation-record'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { DubLanguage } from '../../workbench/dub-languages'
import type { PromoResumeEntry, PromoWorkspace } from '../../workbench/records/promo-workspace'
import { phaseOf, type FlowStage } from './flow-stages'

/** The handing over of all chosen assets. "checking": the server has it, and nobody knows how it ended. */
export type HandoffPhase = 'idle' | 'checking' | 'confirming'

/**
 * What all parts of the wizard read. Each field is written by one of them, and whose it is stands in its `FlowOf`; what is
 * readonly here changes only through the core.
 */
export interface FlowRecord {
  source: PromoPreparationSource
  /** A production that the page was opened for. */
  creationId: string
  /** The key under which a new production is made, however often it is asked for. */
  newCreationKey: string

  /** The page is shown and isn't being left. */
  isActive: boolean

  /** Whose productions these are. Empty before anybody has begun. */
  ownerId: string
  client: PromoPreparationClient | null
  production: PromoCreationRecord | null
  /** The client waits to hear what became of a step. */
  isPreparationPending: boolean
  hasFailed: boolean
  /** A production is being looked for or made. */
  isEntering: boolean

  workbench: PromoAssetWorkbenchApi | null
  workspace: PromoWorkspace | null
  /** Stands for the workspace when the production is past its assets. */
  resume: PromoResumeEntry | null

  readonly stage: FlowStage
  /** The creator has gone on, and the assets are still being confirmed. Never once the video is ordered. */
  readonly isPreparingAssets: boolean
  /** In which the video will speak. */
  language: DubLanguage
  /** The first assets were shown. From then on the stage stays in sight, also while assets are read anew. */
  isPresented: boolean
  hasBackedToIntro: boolean
  readonly handoffPhase: HandoffPhase

  /** A choice from before must be checked before anything else can happen. */
  isRecovering: boolean

  /** The asset that is looked at, and its kind by its place in `ASSET_TABS`. */
  tab: number
  itemRef: string | null
  /** What its creator has to say about it. */
  comment: string
  furthestTab: number

  pageError: string
  workbenchError: string
  loadError: string
}

/** The record as one part sees it: it writes the fields that it names, and reads all others. */
export type FlowOf<Own extends keyof FlowRecord> = Readonly<FlowRecord> & Pick<FlowRecord, Own>

const EMPTY: Omit<FlowRecord, 'source' | 'creationId' | 'newCreationKey' | 'isActive'> = {
  ownerId: '',
  client: null,
  production: null,
  isPreparationPending: false,
  hasFailed: false,
  isEntering: false,
  workbench: null,
  workspace: null,
  resume: null,
  stage: 'unplaced',
  isPreparingAssets: false,
  language: 'mandarin',
  isPresented: false,
  hasBackedToIntro: false,
  handoffPhase: 'idle',
  isRecovering: false,
  tab: 0,
  itemRef: null,
  comment: '',
  furthestTab: 0,
  pageError: '',
  workbenchError: '',
  loadError: '',
}

/** Things that a step may count on staying the same. */
interface Sames {
  client: PromoPreparationClient | null
  workbench: PromoAssetWorkbenchApi | null
  productionId: string | undefined
  /** The reading of all assets that was begun last. */
  entry: number
}

/** Something under way, which only one can be at a time. */
export interface BusyFlag {
  isOn(): boolean
  /** Gives the way to end it. It doesn't end a task that has begun since. */
  begin(): () => void
  /** The task that holds it has been given up. */
  drop(): void
}

export type FlowCore = ReturnType<typeof createFlowCore>

export function createFlowCore() {
  const flow = shallowReactive<{ -readonly [Field in keyof FlowRecord]: FlowRecord[Field] }>({
    ...EMPTY,
    source: { workId: '', versionId: '', origin: 'mine' },
    creationId: '',
    newCreationKey: '',
    isActive: false,
  })
  /** Grows when the page is hidden, left or emptied: answers to earlier requests no longer count. */
  const visit = shallowRef(0)
  let entry = 0

  const sames: { [Key in keyof Sames]: () => Sames[Key] } = {
    client: () => flow.client,
    workbench: () => flow.workbench,
    productionId: () => flow.production?.id,
    entry: () => entry,
  }

  return {
    flow: flow as FlowRecord,
    goTo(stage: FlowStage, { isPreparingAssets = flow.isPreparingAssets } = {}): void {
      flow.stage = stage
      flow.isPreparingAssets = isPreparingAssets && phaseOf(stage) === 'start'
    },
    noteHandoff: (phase: HandoffPhase): void => void (flow.handoffPhase = phase),
    /** Call it before waiting. The result tells whether the answer still belongs to what the page shows. */
    capture(...names: (keyof Sames)[]): () => boolean {
      const began = visit.value
      const known = names.map((name) => sames[name]())
      return () =>
        flow.isActive && visit.value === began && names.every((name, index) => sames[name]() === known[index])
    },
    /** It counts only in the visit in which it began, so that nothing given up on the way holds up the next one. */
    createBusyFlag(): BusyFlag {
      const running = shallowRef<{ visit: number }>()
      return {
        isOn: () => running.value?.visit === visit.value,
        begin() {
          const own = { visit: visit.value }
          running.value = own
          return () => {
            if (running.value === own) running.value = undefined
          }
        },
        drop: () => void (running.value = undefined),
      }
    },
    beginEntry: (): void => void (entry += 1),
    entryNumber: (): number => entry,
    open: (opening: Pick<FlowRecord, 'source' | 'creationId' | 'newCreationKey'>): void =>
      void Object.assign(flow, opening),
    show: (): void => void (flow.isActive = true),
    /** The page is hidden, or on its way out. */
    leave(): void {
      flow.isActive = false
      flow.handoffPhase = 'idle'
      visit.value += 1
    },
    /** Keeps only what the page was opened for. */
    clear(): void {
      visit.value += 1
      Object.assign(flow, EMPTY)
    },
  }
}
