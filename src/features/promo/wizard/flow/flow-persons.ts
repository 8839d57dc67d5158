/*
 * Sets the contract between the wizard and its library of persons: state that the screen and the
 * form read, and commands that they call. Many commands take an isCurrent check, because the
 * creator may have moved on while a call was waiting. NO_PERSONS meets the same contract with
 * fixed answers, so callers need no separate branch for a wizard without a library: preparing
 * succeeds at once, and creating never begins.
 */
import type { StageCoverage } from '../asset-stage/coverage'
import type { StageChoices } from '../asset-stage/shown-choices'
import type { PromoEntryContents, PromoEntrySnapshot } from '../../workbench/controller/entry-snapshot'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { StagedPerson } from './staged-choices'

/**
 * Picks out of the union just the snapshots that have a persons field, so seedEntry can't be given
 * any other kind.
 */
type PersonsOfEntry = Extract<PromoEntrySnapshot, { persons: unknown }>
type PersonsOfDisplay = Extract<PromoEntryContents, { kind: 'person' }>

interface FlowPersonPreview {
  readonly personId: string
  readonly roleId: string
  readonly name: string
  readonly periods: readonly { id: string; label: string; required: boolean }[]
}

/** What the wizard asks of the persons who play in a video. */
export interface FlowPersons {
  readonly coverage: StageCoverage
  /**
   * Keyed by role id. The inspection tests it with "in", so a key that is present counts as
   * selected, whatever its value.
   */
  readonly selectedPersons: Readonly<Record<string, unknown>>
  readonly selectedTiles: StageChoices
  /**
   * Null while no person is open. After opening a library item, the inspection takes null together
   * with an error text as a failed opening and shows that text.
   */
  readonly preview: FlowPersonPreview | null
  /** The one on the screen is the choice. */
  readonly confirmedPreview: boolean
  /**
   * Empty when there is nothing to report. The form falls back to its own message then.
   */
  readonly error: string
  readonly entryError: string
  readonly initialCandidateWaiting: string
  readonly entryReady: boolean
  /**
   * The form orders nobody before this is true. It calls prepareHistory once and gives up with a
   * message if this is still false afterwards.
   */
  readonly restored: boolean
  readonly busy: boolean
  readonly resuming: boolean
  readonly restarting: boolean
  /**
   * True while an order is open. Sending the same description and photo goes on with it; anything
   * else must pass restartUnstartedCreation first.
   */
  readonly pending: boolean
  readonly formGenerating: boolean
  /**
   * While this is true, submitting the form calls recoverGeneration instead of placing an order.
   */
  readonly generationReadback: boolean
  /** What was asked for last, while nobody knows what became of it. */
  readonly generationInput: { description: string; source_upload?: string } | null
  readonly generationRecoveryLabel: string
  readonly formGenerationStage: string

  beginEntry(): boolean
  prefetchEntryDisplay(isCurrent: () => boolean, roleId?: string): void
  seedEntry(persons: PersonsOfEntry['persons'], uses: PersonsOfEntry['person_uses']): boolean
  seedDisplay(persons: PersonsOfDisplay['persons'], entry: PersonsOfDisplay['person_entry']): void
  prepareDisplay(): Promise<unknown>
  prepareDisplayBindings(): Promise<boolean>
  prepareInitialPreviews(items: readonly { target_id: string; operation_key?: string }[]): Promise<unknown>
  prepareRoleDisplay(roleId: string, isCurrent: () => boolean): Promise<boolean>
  preparePanels(): void
  hasInitialCandidate(operationKey: string): boolean
  loadInitialCandidate(operationKey: string): Promise<unknown>
  restoreConfirmationImages(choice: StagedPerson, isCurrent: () => boolean): Promise<Readonly<Record<string, string>>>
  prepareHistory(): Promise<unknown>
  beginIndependentCreation(): Promise<boolean>
  /**
   * False stops the form before the photo is uploaded and before anything is ordered.
   */
  restartUnstartedCreation(isCurrent: () => boolean): Promise<boolean>
  /** True when the person is being drawn, or is there already. */
  prepareGenerate(
    description: string,
    photoKey?: string,
    isCurrent?: () => boolean,
    sharedRequirements?: string,
    periodId?: string,
  ): Promise<boolean>
  /** Empty when it can't be read. */
  confirmedOriginalImage(item: PromoStageRequirement, isCurrent: () => boolean): Promise<string>
  inspectSelected(age: string): void
  openLibraryItem(personId: string): unknown
  /** Reads the library anew, or more of it. */
  refresh(isMore?: boolean): Promise<unknown>
  recover(isForced: boolean): Promise<unknown>
  recoverGeneration(): Promise<unknown>
  close(): void
  reset(): void
}

const nothing = (): void => undefined

/** A wizard without a library of persons: there is nobody to choose. */
export const NO_PERSONS: FlowPersons = {
  ...{
    coverage: {},
    selectedPersons: {},
    selectedTiles: {},
    preview: null,
    entryError: '',
    initialCandidateWaiting: '',
  },
  ...{ entryReady: true, restored: true, busy: false, resuming: false, restarting: false, pending: false },
  ...{ formGenerating: false, generationReadback: false, generationInput: null, generationRecoveryLabel: '' },
  ...{ confirmedPreview: false, error: '', formGenerationStage: '', prepareHistory: async () => true },
  ...{ beginIndependentCreation: async () => false, restartUnstartedCreation: async () => false },
  // False means that no drawing has begun, so a caller never waits for a person who won't come.
  prepareGenerate: async () => false,
  ...{
    // The empty string keeps to the contract: there is no image to read.
    confirmedOriginalImage: async () => '',
    inspectSelected: nothing,
    openLibraryItem: nothing,
    refresh: async () => true,
  },
  ...{ beginEntry: () => false, seedEntry: () => false, hasInitialCandidate: () => false },
  ...{ prefetchEntryDisplay: nothing, seedDisplay: nothing, preparePanels: nothing, close: nothing, reset: nothing },
  ...{
    // There is nothing to prepare, so these resolve to true at once and no step that waits for
    // them is held up.
    prepareDisplay: async () => true,
    prepareDisplayBindings: async () => true,
    prepareRoleDisplay: async () => true,
  },
  ...{ prepareInitialPreviews: async () => true, loadInitialCandidate: async () => true, recover: async () => true },
  ...{ recoverGeneration: async () => true, restoreConfirmationImages: async () => ({}) },
}
