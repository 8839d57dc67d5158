/*
 * Runs the work that turns one tile into a confirmation panel and files the result in the
 * context's `previews`. `prepare` either joins the running job for a tile or starts one, which
 * looks for a view, builds the panel and stores it. Failures that are still of interest are stored
 * too, as blocked panels, so a pass sees an outcome and not a gap. The job entry in `context.jobs`
 * doubles as a token: work whose entry has been replaced ends without storing anything.
 */
import type { PromoTileQuery } from '../../workbench/api/endpoints'
import type { PromoPreparedItem } from '../../workbench/records/preparation-snapshot'
import type { PromoUseView } from '../../workbench/records/asset-use'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { isConfirmedInBatch, promoTileIdentity, promoTileQuery } from '../../workbench/tiles/tile-query'
import { isAccessDenied, PromoWorkbenchError } from '../../workbench/workbench-error'
import { buildPanel, definitionOf } from './build-panel'
import { ORIGINAL_PENDING, refreshPanelState } from './panel-state'
import type { AssetPreparationCore } from './asset-preparation-core'
import type { PanelJob, PromoConfirmationPanel, PromoPreparationContext } from './preparation-types'

export const imageMissing = (): PromoWorkbenchError => new PromoWorkbenchError('图片暂未读取，请稍后重试')

type FoundView = Pick<PromoConfirmationPanel, 'view' | 'issue'>

/**
 * Also used for a view that was looked up. Null gives 'view-not-ready', just like an unready item
 * that carries no code.
 */
const issueOf = (item: Pick<PromoPreparedItem, 'state' | 'issue_code'> | null): string | null =>
  item?.state === 'ready' ? null : (item?.issue_code ?? 'view-not-ready')

export type PanelJobs = ReturnType<typeof createPanelJobs>

/** Prepares what is confirmed, one job for each candidate. `onEnd` hears of every job that has ended. */
export function createPanelJobs(core: AssetPreparationCore, onEnd: () => void) {
  const { api, changed, invalidated } = core.dependencies

  /** Starts a job in place of an earlier one. */
  function start<Outcome extends PromoConfirmationPanel | 'binding-changed' | null>(
    context: PromoPreparationContext,
    tile: PromoAssetTile,
    traits: Pick<PanelJob, 'isPriority' | 'isRetry'>,
    work: (job: PanelJob) => Promise<Outcome>,
  ): Promise<Outcome> {
    const leave = (): void => {
      // A later `start` may have put its own job under this key, and that one must stay.
      if (context.jobs.get(tile.key) === job) context.jobs.delete(tile.key)
      onEnd()
    }
    // Begins once it is known that it runs.
    const promise = Promise.resolve()
      .then(() => work(job))
      .finally(leave)
    // The callback above runs in a microtask, after this line and the next. Called directly,
    // `work` would read `job` before it is initialised and would not find itself in
    // `context.jobs`.
    const job: PanelJob = { ...traits, identity: promoTileIdentity(tile), promise }
    context.jobs.set(tile.key, job)
    return promise
  }

  function store(context: PromoPreparationContext, panel: PromoConfirmationPanel): PromoConfirmationPanel {
    context.previews.set(panel.tile.key, panel)
    // The summary is worked out before `changed`, so that the page reads a state that includes
    // this panel.
    refreshPanelState(context)
    changed()
    return panel
  }

  /** What the server has taken is only looked at, and its picture is there already. */
  function selectedPanel(context: PromoPreparationContext, tile: PromoAssetTile): PromoConfirmationPanel {
    const url = tile.displayImage || tile.thumbnail
    return {
      tile,
      view: null,
      mode: 'browse',
      issue: null,
      fingerprint: context.stamp,
      images: url ? [{ key: tile.key, label: tile.name, url }] : [],
      definition: definitionOf(tile, null, context),
    }
  }

  async function findView(
    { requirement, displayState }: PromoPreparationContext,
    query: PromoTileQuery,
    job: PanelJob,
    isRetryPass: boolean,
    isWanted: () => boolean,
  ): Promise<FoundView> {
    // Read when called, not fixed at the start: `prepare` can raise `job.isPriority` while the
    // request still waits in its pool.
    const priority = (): number => (job.isPriority ? 2 : 0)
    const lookUp = (purpose: 'browse' | 'confirmation'): Promise<PromoUseView | null> =>
      core.pools.lookups(async () => {
        if (!isWanted()) return null
        core.guard()
        return api.lookupView(query, true, purpose)
      }, priority)
    const prepare = (): Promise<PromoPreparedItem | undefined> =>
      core.pools.preparations(async () => {
        if (!isWanted() || core.hasPendingOperation()) return undefined
        core.guard()
        return (await api.prepareSnapshot([query])).items[0]
      }, priority)

    try {
      // A retry pass skips the snapshot and looks up the view that the server was still preparing.
      const item = isRetryPass ? undefined : await prepare()
      if (item) return { view: item.view, issue: issueOf(item) }
      // Asked after the await, because an operation may have begun meanwhile. `prepare` then gives
      // undefined, and the view can only be browsed.
      if (core.hasPendingOperation()) return { view: await lookUp('browse'), issue: ORIGINAL_PENDING }
      const view = await lookUp('confirmation')
      return { view, issue: issueOf(view) }
    } catch (failure) {
      if (requirement.kind === 'character' || !displayState.selected || isAccessDenied(failure)) throw failure
      // There is a choice already, so that it is enough to see this one.
      const view = await lookUp('browse')
      // Without a code from the view, the issue is the caught failure itself, so `issue` may hold
      // an error as well as a string.
      return { view, issue: view?.issue_code ?? failure }
    }
  }

  async function work(
    context: PromoPreparationContext,
    tile: PromoAssetTile,
    job: PanelJob,
    isRetryPass: boolean,
  ): Promise<PromoConfirmationPanel | null> {
    // Both parts are needed: the context may have been replaced, or the same tile may have been
    // given a newer job.
    const isWanted = (): boolean => core.isCurrent(context) && context.jobs.get(tile.key) === job
    const state = core.state()
    if (!state || !isWanted()) return null
    const { requirement, stamp, displayState } = context
    if (displayState.selected?.key === tile.key) return store(context, selectedPanel(context, tile))

    // Declared outside the `try` so that a view found before a later step failed is kept in the
    // blocked panel. If that view is pending, the tile still qualifies for a retry.
    let found: FoundView = { view: null, issue: null }
    try {
      const query = promoTileQuery(tile, requirement, state.workspace)
      const needsView = query && !isConfirmedInBatch(tile, requirement, state.workspace)
      if (needsView) found = await findView(context, query, job, isRetryPass, isWanted)
      const priority = (): number => (job.isPriority ? 2 : 0)
      const panel = await buildPanel(core, context, tile, { ...found, priority, isWanted })
      // There must be a picture to confirm, except for a character. A panel in another mode may be
      // without one.
      const isEmpty = panel.mode === 'confirm' && panel.images.length === 0 && requirement.kind !== 'character'
      if (isEmpty) throw imageMissing()
      return isWanted() ? store(context, panel) : null
    } catch (failure) {
      if (!isWanted()) return null
      if (isAccessDenied(failure)) invalidated(failure)
      const { view } = found
      const { description: definition } = requirement
      // The current stamp makes this count as an up-to-date panel, so ordinary passes do not start
      // the same failing work again.
      return store(context, { tile, view, images: [], definition, mode: 'blocked', issue: failure, fingerprint: stamp })
    }
  }

  return {
    start,
    store,
    /** Gives null when the candidate isn't wanted any more. A call while a job runs waits for that one. */
    prepare(
      context: PromoPreparationContext,
      tile: PromoAssetTile,
      { isPriority = false, isRetryPass = false } = {},
    ): Promise<PromoConfirmationPanel | null> {
      const running = context.jobs.get(tile.key)
      if (!running) {
        const traits = { isPriority, isRetry: false }
        return start(context, tile, traits, (job) => work(context, tile, job, isRetryPass))
      }
      // Joining can raise the priority but not lower it. `isRetryPass` has no effect on a job that
      // already runs.
      running.isPriority ||= isPriority
      // Those who join get null for a failure or for 'binding-changed'; the one who started the
      // job receives the outcome itself.
      return running.promise.then(
        (outcome) => (outcome === 'binding-changed' ? null : outcome),
        () => null,
      )
    },
  }
}
