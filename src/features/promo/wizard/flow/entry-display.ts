/*
 * Decides when the asset screen may be shown, and gets later props and scenes ready in the
 * background. `bind` makes a preparation for the workbench, and `prepare` is called again at every
 * change that matters. Before the first showing it leads to `prepareEntry`, which waits for
 * pictures and persons and then either presents, starts over or notes a failure. Once
 * `isPresented` is set, `prepare` loads the current object if it is pending and lets `prefetch` go
 * on with those after it.
 */
import { nextTick, shallowReactive } from 'vue'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoCandidatePage } from '../../workbench/records/asset-use'
import { ASSET_TABS, type PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { PromoAssetPreparation } from '../preparation/create-asset-preparation'
import type { PromoPreparationState } from '../preparation/preparation-types'
import { areFirstAssetsAwaited } from './first-assets'
import type { FlowCore, FlowOf } from './flow-core'
import { handoffOf, type VideoFacts } from './video-facts'

/** How the person library takes part before the assets are shown. */
export interface PeopleOnDisplay {
  hasEntry(): boolean
  prepareDisplay(): Promise<unknown>
  prepareBindings(): Promise<boolean>
  prepareInitialPreviews(items: readonly { target_id: string; operation_key?: string }[]): Promise<unknown>
  preparePanels(): void
  hasFailed(): boolean
  /** The form waits for a person, and nothing may change under it. */
  isGenerating(): boolean
}

interface DisplayParts {
  core: FlowCore
  flow: FlowOf<'isPresented' | 'furthestTab'>
  people(): PeopleOnDisplay
  createPreparation(workbench: PromoAssetWorkbenchApi, changed: () => void): PromoAssetPreparation
  /** All that are shown, in the order in which they are gone through. */
  requirements(): readonly PromoStageRequirement[]
  current(): PromoStageRequirement | null
  observed(): Omit<PromoPreparationState, 'workspace' | 'entryRevision' | 'seedPages'>
  /** Nothing more can be said of the characters yet. */
  areCharactersUnclear(): boolean
  areUsesRestored(): boolean
  isReading(): boolean
  isStageBusy(): boolean
  goToVideo(facts: VideoFacts, isPreparing: boolean): void
}

const WORKERS = 2
const isObject = ({ kind }: PromoStageRequirement): boolean => kind !== 'character'

export type FlowDisplays = ReturnType<typeof createFlowDisplays>

/** Gets the first assets ready before they are shown, and the next ones while the creator looks at these. */
export function createFlowDisplays({ core, flow, people, ...parts }: DisplayParts) {
  /** `version` grows with every change of what was prepared. */
  const state = shallowReactive({
    preparation: null as PromoAssetPreparation | null,
    version: 0,
    hasFailed: false,
  })
  const preparing = core.createBusyFlag()
  const reloading = core.createBusyFlag()
  // Set by calls of `prepare` that come while `prepareEntry` is on. They aren't queued: however
  // many there are, they lead to one more run.
  let isAskedAgain = false
  // Candidate pages that were read along with something else, kept until the next `observe` hands
  // them over.
  let seedPages: ReadonlyMap<string, PromoCandidatePage> = new Map()
  let prefetchingFor: { preparation: PromoAssetPreparation; isCurrent(): boolean } | undefined

  const isAtAssets = (): boolean => flow.isActive && flow.stage === 'assets' && flow.workspace !== null

  function observe(): void {
    const { workspace } = flow
    if (!workspace || !state.preparation) return
    const seeds = seedPages
    // Emptied here, so that a page is handed over once. Without a workspace or a preparation the
    // pages are kept for later.
    seedPages = new Map()
    const entryRevision = core.entryNumber()
    state.preparation.observe({ ...parts.observed(), workspace, entryRevision, seedPages: seeds })
  }

  function restoreKnown(): void {
    const known = flow.workbench?.cachedPreparedDisplay()
    if (known) state.preparation?.restoreDisplay(known)
  }

  async function prepareCharacters(): Promise<boolean> {
    const characters = parts.requirements().filter((requirement) => !isObject(requirement))
    // A character on the screen needs its entry. Otherwise the bindings are enough, and without
    // characters nothing is asked for at all.
    if (parts.current()?.kind === 'character') {
      if (!people().hasEntry()) await people().prepareDisplay()
      if (!people().hasEntry()) return false
    } else if (characters.length > 0 && !(await people().prepareBindings())) return false
    const first = flow.production?.first_assets
    if (!first?.confirmation) return true
    const roles = new Set(characters.map(({ entityRef }) => entityRef))
    // Leaves out characters that are not among the shown requirements.
    const items = first.items.filter(({ kind, target_id: role }) => kind === 'character' && roles.has(role))
    await people().prepareInitialPreviews(
      items.map(({ target_id, operation_key: key }) => ({ target_id, ...(key && { operation_key: key }) })),
    )
    return true
  }

  /** "unfinished": another character is looked at by now, whose pictures somebody will ask for. */
  async function prepareFirst(preparation: PromoAssetPreparation): Promise<'ready' | 'unfinished' | 'failed'> {
    const current = parts.current()
    const objects = current && isObject(current) ? preparation.prepareDisplay([current.id]) : undefined
    try {
      // Pictures of the object and the persons are prepared side by side; if either throws, the
      // outcome is 'failed'.
      const [, areCharactersReady] = await Promise.all([objects, prepareCharacters()])
      if (areCharactersReady) return 'ready'
      return current && isObject(current) ? 'failed' : 'unfinished'
    } catch {
      return 'failed'
    }
  }

  async function prepareEntry(preparation: PromoAssetPreparation): Promise<void> {
    // Taken before the wait: a new entry or workbench makes this outcome worthless, even if the
    // pictures are ready.
    const isCurrent = core.capture('workbench', 'entry')
    const end = preparing.begin()
    // Cleared at each start, so a run is repeated just for calls that came during that run, and
    // the repeating comes to an end.
    isAskedAgain = false
    state.hasFailed = false
    const outcome = await prepareFirst(preparation)
    // Has to come before `prepare` is called again below, which would otherwise see a run still on
    // and return.
    end()
    if (!isCurrent() || state.preparation !== preparation || !flow.workspace) {
      // Calls that came meanwhile wait for this one.
      return isAskedAgain ? prepare() : undefined
    }
    // The workspace may have changed during the wait, so the preparation gets the present state
    // before it is asked whether it is ready.
    observe()
    const current = parts.current()
    // A character gives an empty list here: its readiness is told by the outcome and by
    // `people()`.
    const ids = current && isObject(current) ? [current.id] : []
    const hasFailed = outcome === 'failed' || preparation.displayFailed(ids) || people().hasFailed()
    if (!hasFailed && outcome === 'ready' && preparation.displayReady(ids)) return present(preparation)
    if (!hasFailed && isAskedAgain) return prepare()
    // If the outcome is 'ready' but the pictures aren't, this is no failure; the next call of
    // `prepare` tries again. An unfinished outcome that nobody has asked about again is one.
    state.hasFailed = hasFailed || outcome !== 'ready'
  }

  async function present(preparation: PromoAssetPreparation): Promise<void> {
    // Never goes down, so returning to an earlier tab doesn't take back how far the creator has
    // come.
    flow.furthestTab = Math.max(flow.furthestTab, flow.tab)
    flow.isPresented = true
    flow.workbench?.markReadyDisplay()
    flow.workbench?.rememberPreparedDisplay(preparation.displaySnapshot())
    // Lets Vue update the page with the first assets before the work on the later ones begins.
    await nextTick()
    prefetch()
  }

  /** Called whenever something has changed that the first screen depends on. */
  async function prepare(): Promise<void> {
    const { workspace, production } = flow
    const { preparation } = state
    if (!isAtAssets() || !workspace || !preparation || !parts.areUsesRestored()) return
    // Before the first showing, an entry that is still being read could change what comes first.
    // Once shown, the screen needn't wait for it.
    if (!flow.isPresented && parts.isReading()) return
    if (parts.areCharactersUnclear() || (flow.isPresented && people().isGenerating())) return
    if (parts.requirements().length === 0) return passOver(workspace)
    if (!flow.isPresented && areFirstAssetsAwaited(production?.first_assets)) return
    observe()
    const current = parts.current()
    if (flow.isPresented) {
      // A presented screen stays as it is: the missing picture is loaded without waiting, and
      // `isPresented` isn't touched.
      if (current && isObject(current) && preparation.displayPending([current.id])) {
        restoreKnown()
        void preparation.prepareDisplay([current.id])
      }
      return prefetch()
    }
    if (preparing.isOn()) {
      isAskedAgain = true
      return
    }
    restoreKnown()
    return prepareEntry(preparation)
  }

  /** All assets are made by the server: the creator is only asked about the video. */
  function passOver(workspace: VideoFacts): void {
    const confirmation = flow.production?.first_assets?.confirmation
    const isNothingLeft = confirmation === undefined || confirmation?.total === 0
    if (flow.isRecovering || !isNothingLeft || !workspace.capabilities.automatic_asset_handoff) return
    // The second argument is true while there is no handoff yet, which tells the video step that
    // the assets are still being prepared.
    parts.goToVideo(workspace, !handoffOf(workspace))
  }

  /** The next ones in their order, the nearest first. */
  function laterObjects(): string[] {
    const all = ASSET_TABS.flatMap((kind) => parts.requirements().filter((requirement) => requirement.kind === kind))
    // Searched among all kinds, since the current asset may be a character. With A, B and C in
    // this order and B open, B and C are left; if nothing matches, -1 becomes 0 and the list
    // starts at A.
    const at = all.findIndex(({ itemRef }) => itemRef === flow.itemRef)
    return all
      .slice(Math.max(at, 0))
      .filter(isObject)
      .map(({ id }) => id)
  }

  function prefetch(): void {
    const { preparation } = state
    if (!preparation || !flow.isPresented || !isAtAssets() || flow.hasBackedToIntro || flow.isRecovering) return
    people().preparePanels()
    // Failures are ignored here because this work is done ahead of need.
    const prepareAll = (): void => void preparation.prepare(false, laterObjects()).catch(() => undefined)
    prepareAll()
    // The calls above are repeated each time, but the workers are started once for each
    // preparation and workbench. Those that run already pick up a new position by themselves.
    if (prefetchingFor && prefetchingFor.preparation === preparation && prefetchingFor.isCurrent()) return
    const run = { preparation, isCurrent: core.capture('workbench') }
    prefetchingFor = run
    const mayGoOn = (): boolean => run.isCurrent() && isAtAssets() && !parts.isStageBusy()
    const work = async (): Promise<void> => {
      for (;;) {
        // The list is built anew for each picture, so when the creator moves on, the next one is
        // chosen from there.
        const next = mayGoOn() && laterObjects().find((id) => preparation.displayPending([id]))
        if (!next) return
        await preparation.prepareDisplay([next], true)
        prepareAll()
      }
    }
    // A worker whose picture fails stops, while the other goes on. When both have ended, a later
    // `prefetch` may start new ones, unless a newer run has taken the place.
    void Promise.allSettled(Array.from({ length: WORKERS }, work)).then(() => {
      if (prefetchingFor === run) prefetchingFor = undefined
    })
  }

  return {
    displays: state as Readonly<typeof state>,
    prepare,
    prefetch,
    /** Somebody has come to an asset, or back to it. */
    readLostPictures: (): void => void state.preparation?.readLostPictures(parts.current()?.id ?? ''),
    isPreparing: (): boolean => preparing.isOn() || reloading.isOn(),
    // Replaces a page that was kept before, so at most one is waiting.
    keepSeedPage: ({ requirement_id, page }: { requirement_id: string; page: PromoCandidatePage }): void => {
      seedPages = new Map([[requirement_id, page]])
    },
    /** Reads all assets again, because somebody has asked for it. */
    async reload(readEntry: () => Promise<void>): Promise<void> {
      const isCurrent = core.capture()
      state.hasFailed = false
      const end = reloading.begin()
      await readEntry()
      const current = parts.current()
      // A screen that is already shown gets its current object prepared here, before the general
      // `prepare` below. One that isn't shown yet goes through `prepare` alone.
      if (isCurrent() && flow.isPresented && isAtAssets() && current && isObject(current)) {
        await state.preparation?.prepareDisplay([current.id])
        prefetch()
      }
      end()
      if (isCurrent() && isAtAssets()) await prepare()
    },
    /** What was prepared for a prop or a scene. */
    contextOf(requirement: PromoStageRequirement | null) {
      // The version is never negative. Reading it makes Vue run this again when the preparation
      // reports a change, since the shallow state doesn't notice changes inside it.
      return state.version >= 0 && requirement ? (state.preparation?.context(requirement.id) ?? null) : null
    },
    /** For another workbench, or none. */
    bind(): void {
      const { workbench } = flow
      // The old preparation is disposed of before its place is taken; without a workbench the
      // place becomes null.
      state.preparation?.dispose()
      state.preparation = workbench && parts.createPreparation(workbench, () => (state.version += 1))
    },
    reset(): void {
      seedPages = new Map()
      isAskedAgain = false
      state.hasFailed = false
    },
  }
}
