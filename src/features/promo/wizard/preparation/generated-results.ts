/*
 * Turns the outcome of a generate operation into tiles and confirmation panels, and swaps them
 * into the requirement's context in one step. The drawn tiles get their images first, then their
 * views in one batched request, then a panel each, while the stored context stays as it is. Once
 * the panels are complete, the core receives the new operation and `contexts` gets a replacement
 * under a new stamp. Because awaits lie between, a run compares its context with the stored one
 * and starts over when another has taken its place.
 */
import { isAccessDenied } from '../../workbench/workbench-error'
import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoPreparedItem } from '../../workbench/records/preparation-snapshot'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { generationTiles } from '../../workbench/tiles/build-tiles'
import { upsertOperation } from '../../workbench/tiles/generations'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { isConfirmedInBatch, promoTileQuery } from '../../workbench/tiles/tile-query'
import { buildPanel } from './build-panel'
import { choiceRevisionOf, listCandidates, withoutShown } from './candidate-list'
import { refreshPanelState } from './panel-state'
import type { AssetPreparationCore } from './asset-preparation-core'
import { createStamps } from './preparation-stamp'
import type { PromoConfirmationPanel, PromoPreparationContext, PromoPreparationState } from './preparation-types'
import { loadTileImages } from './tile-images'

/**
 * Wraps the updated list in a new state and workspace, so that `buildPanels` can derive tiles from
 * an operation before `prepareGenerated` hands it to the core.
 */
const withOperation = (state: PromoPreparationState, operation: PromoOperation): PromoPreparationState => {
  const operations = upsertOperation(state.workspace.operations, operation)
  return { ...state, workspace: { ...state.workspace, operations } }
}

/** New tiles stand right after the one that was taken, so that they are seen at once. */
function insertTiles({ displayState }: PromoPreparationContext, added: PromoAssetTile[]): PromoAssetTile[] {
  // A result that is already in the row is taken out first, so a repeated run moves it instead of
  // showing it twice.
  const others = displayState.tiles.filter((tile) => !added.some(({ key }) => key === tile.key))
  // Without a selected tile in the row `findIndex` gives -1, so `at` is 0 and the new tiles lead.
  // With the selected one at index 0, `at` is 1 and they follow it.
  const at = others.findIndex(({ key }) => key === displayState.selected?.key) + 1
  return [...others.slice(0, at), ...added, ...others.slice(at)]
}

/** Puts what was drawn among the candidates, ready to be confirmed. */
export function createGeneratedResults(core: AssetPreparationCore) {
  const { contexts, dependencies } = core
  const { api, changed } = dependencies

  async function prepareViews(
    requirement: PromoStageRequirement,
    tiles: PromoAssetTile[],
    { workspace }: PromoPreparationState,
    isWanted: () => boolean,
  ): Promise<PromoPreparedItem[]> {
    const [first] = tiles
    if (!first || isConfirmedInBatch(first, requirement, workspace)) return []
    const queries = tiles.flatMap((tile) => promoTileQuery(tile, requirement, workspace) ?? [])
    try {
      return await core.pools.preparations(
        async () => {
          // The pool may run this some time after it was handed in, so both conditions are asked
          // again just before the request.
          if (!isWanted() || core.hasPendingOperation()) return []
          core.guard()
          return (await api.prepareSnapshot(queries)).items
        },
        () => 1,
      )
    } catch (failure) {
      // Other failures cost only the views: the panels are then built with a null view and a null
      // issue.
      if (isAccessDenied(failure)) throw failure
      return []
    }
  }

  async function buildPanels(
    context: PromoPreparationContext,
    generation: PromoOperation,
    isWanted: () => boolean,
  ): Promise<PromoConfirmationPanel[]> {
    const { requirement } = context
    const state = core.state()
    if (!state) return []
    // The tiles come from a state that includes the operation but is not published. The filter
    // keeps this operation's results and leaves out tiles of earlier ones.
    const drawn = generationTiles(withOperation(state, generation).workspace.operations, requirement).filter(
      (tile) => tile.result && tile.generation?.operation_key === generation.operation_key,
    )
    const tiles = await Promise.all(drawn.map((tile) => loadTileImages(core, context, tile, { priority: () => 3 })))
    if (!isWanted()) return []
    const items = await prepareViews(requirement, tiles, state, isWanted)
    if (!isWanted()) return []
    const priority = (): number => 0
    return Promise.all(
      tiles.map((tile, at) => {
        const { view = null, issue_code: issue = null } = items[at] ?? {}
        return buildPanel(core, context, tile, { view, issue, priority, isWanted })
      }),
    )
  }

  /** The first one becomes the choice, unless there is one. */
  function rememberChoice({ requirement }: PromoPreparationContext, panels: PromoConfirmationPanel[]): void {
    const state = core.state()
    const revision = state ? choiceRevisionOf(state, requirement) : null
    const { generation, result } = panels.find(({ tile }) => tile.result && tile.thumbnail)?.tile ?? {}
    // A null revision, or no result with a thumbnail, means that nothing is remembered; the panels
    // are put in place all the same.
    if (revision === null || !generation || !result) return
    try {
      api.rememberGeneratedChoice(requirement.id, {
        kind: 'result',
        operationKey: generation.operation_key,
        candidateSetRef: result.candidate_set_ref,
        candidateKey: result.candidate_key,
        bindingRevision: revision,
      })
    } catch (failure) {
      // A choice that could not be stored does not hold back the results. Denied access does, and
      // since this runs before `core.observe`, state and context are then still unchanged.
      if (isAccessDenied(failure)) throw failure
    }
  }

  /** What was prepared before stays, under the stamp that the new operation brings. */
  function replaceContext(
    old: PromoPreparationContext,
    state: PromoPreparationState,
    panels: PromoConfirmationPanel[],
  ) {
    const { requirement, page, displayState, previews } = old
    // Computed from the state that already holds the operation. When the observer later sees the
    // same operation in the workspace, it arrives at the same stamp and keeps this context.
    const stamp = createStamps(state, core.hasPendingOperation())(requirement)
    const tiles = insertTiles(
      old,
      panels.map(({ tile }) => tile),
    )
    const unshown = withoutShown(
      listCandidates(state, requirement, page, core.choiceOf(requirement)),
      tiles,
      displayState.selected,
    )
    // Only panels that were current get the new stamp. Those with another fingerprint keep it and
    // go on counting as out of date.
    const kept = [...previews.values()].map((panel) =>
      panel.fingerprint === old.stamp ? { ...panel, fingerprint: stamp } : panel,
    )
    // Later map entries win, so a new panel replaces a kept one with the same tile key. Jobs and
    // requests start empty: work begun for the old context must not block a new pass on this one.
    const context: PromoPreparationContext = {
      ...old,
      stamp,
      displayState: {
        ...displayState,
        tiles,
        more: !page || page.next_cursor !== null || unshown.length > 0,
        // A page of results that was on its way ends with the old context.
        moreState: displayState.moreState === 'loading' ? null : displayState.moreState,
      },
      previews: new Map(
        [...kept, ...panels.map((panel) => ({ ...panel, fingerprint: stamp }))].map((panel) => [panel.tile.key, panel]),
      ),
      jobs: new Map(),
      request: undefined,
      displayRequest: undefined,
    }
    // Has to come before the context is stored, since `state` and `error` copied from the old one
    // do not yet reflect the added panels.
    refreshPanelState(context)
    contexts.set(requirement.id, context)
  }

  /** Gives whether the results are among the candidates now. `applied` hears of it before the page does. */
  return async function prepareGenerated(
    requirement: PromoStageRequirement,
    generation: PromoOperation,
    check: () => boolean,
    applied: () => void,
    isRemembered = false,
  ): Promise<boolean> {
    const { id } = requirement
    const context = contexts.get(id)
    if (!context) return false
    const isWanted = (): boolean => check() && core.isCurrent(context)
    /** The workspace may have been read meanwhile, and tell of the same results. The pictures are known by now. */
    const isReplaced = (): boolean => check() && contexts.get(id) !== context
    // Looks the context up afresh. If the requirement has been dropped altogether, the new run
    // finds none and gives false, which ends the repetition.
    const beginAgain = () => prepareGenerated(requirement, generation, check, applied, isRemembered)
    let panels: PromoConfirmationPanel[]
    try {
      panels = await buildPanels(context, generation, isWanted)
    } catch (failure) {
      // A failure that belongs to a replaced context says nothing about the new one, so it is
      // dropped and the run repeated.
      if (isReplaced()) return beginAgain()
      if (!isWanted()) return false
      throw failure
    }
    if (isReplaced()) return beginAgain()
    // Read again after the awaits, so that the operation is added to the latest workspace and not
    // to the one the panels were built from.
    const state = core.state()
    // `every` is true for an empty list, hence the length check. One panel without an image is
    // enough to leave the row as it was.
    const isWhole = panels.length > 0 && panels.every(({ images }) => images.length > 0)
    if (!state || !isWhole || !isWanted()) return false
    if (isRemembered) rememberChoice(context, panels)
    const next = withOperation(state, generation)
    // This is the core's own `observe`, which does not go through the other requirements;
    // `replaceContext` then renews just this one.
    core.observe(next)
    replaceContext(context, next, panels)
    applied()
    changed()
    return true
  }
}
