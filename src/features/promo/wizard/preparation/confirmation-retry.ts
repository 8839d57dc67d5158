/*
 * Asks afresh for the panel with which a tile is confirmed, unless work under way already gives
 * one. The returned function waits for a normal job or joins a retry, and starts a job of its own
 * when neither helps. That job fetches a snapshot, builds the panel from it and stores it. After
 * the waits it looks again whether the answer is still wanted, and gives null if not.
 */
import type { PromoTileQuery } from '../../workbench/api/endpoints'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { promoTileIdentity } from '../../workbench/tiles/tile-query'
import { PromoWorkbenchError } from '../../workbench/workbench-error'
import { buildPanel } from './build-panel'
import { imageMissing, type PanelJobs } from './panel-jobs'
import { readyTiles } from './panel-state'
import type { AssetPreparationCore } from './asset-preparation-core'
import type { PanelJob, PromoPreparationContext } from './preparation-types'

type Outcome = Awaited<PanelJob['promise']>

/**
 * Both codes end as "binding-changed", but they come by different ways: this one as the serverCode
 * of a thrown failure, the other as the issue of an item in the answer.
 */
const CHANGED_WHILE_ASKED = 'promo_preparation_changed'
const CHANGED_BEFORE = 'promo_q4_binding_changed'

/**
 * Prepares once more what somebody wants to confirm, and tells them what went wrong. "binding-changed": the choice was changed
 * elsewhere, so that the bindings must be read first. Null when there is nothing to do.
 */
export function createConfirmationRetry(core: AssetPreparationCore, jobs: PanelJobs) {
  const { api } = core.dependencies

  async function prepare(
    context: PromoPreparationContext,
    tile: PromoAssetTile,
    query: PromoTileQuery,
    isWanted: () => boolean,
  ): Promise<Outcome> {
    const snapshot = await core.pools.preparations(
      async () => {
        // Looked at inside the pool's callback, so it counts when the request is about to go out,
        // not when it was queued.
        const isSelected = context.displayState.selected?.key === tile.key
        if (!isWanted() || isSelected || core.hasPendingOperation()) return null
        core.guard()
        return api.prepareSnapshot([query])
      },
      () => 1,
    )
    const item = snapshot?.items[0]
    if (!item || !isWanted()) return null
    const { view, state, issue_code: issue } = item
    if (issue === CHANGED_BEFORE) return 'binding-changed'
    if (state !== 'ready' || view?.state !== 'ready') throw new PromoWorkbenchError('确认内容暂未准备好，请稍后重试')
    const panel = await buildPanel(core, context, tile, { view, issue: null, priority: () => 1, isWanted })
    if (!isWanted()) return null
    if (panel.images.length === 0) throw imageMissing()
    return jobs.store(context, panel)
  }

  return async function retryConfirmation(
    tile: PromoAssetTile,
    query: PromoTileQuery,
    check: () => boolean,
  ): Promise<Outcome> {
    const context = core.contexts.get(query.requirement_id)
    if (!context) return null
    const identity = promoTileIdentity(tile)
    // Compares identities, not keys, and reads the row anew at every call: a tile that was
    // replaced under the same key during a wait no longer counts.
    const isWanted = (): boolean =>
      core.isCurrent(context) && check() && readyTiles(context).some((one) => promoTileIdentity(one) === identity)
    if (!isWanted()) return null

    const running = context.jobs.get(tile.key)
    if (running) running.isPriority = true
    if (running && !running.isRetry) {
      const panel = await running.promise
      if (!isWanted()) return null
      if (panel && panel !== 'binding-changed' && panel.mode === 'confirm') return panel
    }
    // Read from the map again, because another call may have started a retry during the wait
    // above. Both then share one promise.
    const retry = context.jobs.get(tile.key)
    if (retry?.isRetry) return retry.promise

    return jobs.start(context, tile, { isPriority: true, isRetry: true }, async () => {
      try {
        return await prepare(context, tile, query, isWanted)
      } catch (failure) {
        if (!isWanted()) return null
        if ((failure as { serverCode?: string }).serverCode === CHANGED_WHILE_ASKED) return 'binding-changed'
        throw failure
      }
    })
  }
}
