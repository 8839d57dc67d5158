/*
 * Gathers what a panel shows of one candidate: pictures, a definition and a mode that says whether
 * it can be confirmed. A view in the state 'ready' supplies the pictures; otherwise they come from
 * the tile. Loads go through the shared `core.images`, and the mode is worked out after they have
 * finished, from the state at that moment.
 */
import type { PromoUseView } from '../../workbench/records/asset-use'
import type { PromoMediaRef } from '../../workbench/records/fields'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { isConfirmedInBatch, isPromoDependencyIssue } from '../../workbench/tiles/tile-query'
import { promoMediaKey } from './image-loads'
import type { AssetPreparationCore } from './asset-preparation-core'
import type { PromoConfirmationPanel, PromoPreparationContext } from './preparation-types'
import type { Priority } from './priority-pool'
import { readTileImage } from './tile-images'

export interface PanelParts {
  /** As the server has prepared it. */
  view: PromoUseView | null
  /**
   * Null when there is none; any other value, even `undefined`, rules out the mode 'confirm'.
   */
  issue: unknown
  priority: Priority
  isWanted(): boolean
}

/** What the asset is, in the words of the source that knows it best. */
export function definitionOf(
  tile: PromoAssetTile,
  view: PromoUseView | null,
  { requirement }: PromoPreparationContext,
): string {
  // The sources below are joined with `||`, so an empty definition also gives way to the next one.
  const looks = tile.character?.current?.command.package.items[0].subject
  return (
    view?.subject?.definition ||
    looks?.definition ||
    tile.review?.subject.definition ||
    tile.generation?.description ||
    requirement.description
  )
}

/** What can be seen of a candidate, and whether it can be confirmed. */
export async function buildPanel(
  core: AssetPreparationCore,
  context: PromoPreparationContext,
  tile: PromoAssetTile,
  { view, issue, priority, isWanted }: PanelParts,
): Promise<PromoConfirmationPanel> {
  const { api } = core.dependencies
  // A view in another state is still handed on in the panel, but neither gives pictures nor allows
  // confirming.
  const prepared = view?.state === 'ready' ? view : null

  const read = (medium: PromoMediaRef): Promise<string> =>
    prepared ? api.useViewImage(prepared, medium, 'preview') : readTileImage(core, context, tile, medium, 'preview')
  // The first picture of a tile with a thumbnail is at hand already and needs no load.
  const urlOf = async (medium: PromoMediaRef, at: number): Promise<string> =>
    at === 0 && !prepared && tile.thumbnail
      ? tile.displayImage || tile.thumbnail
      : core.images.load({ medium, size: 'preview', read: () => read(medium), isWanted, priority })

  const media = prepared ? (prepared.subject?.media ?? []) : tile.media
  // The order is kept, so `urls[at]` belongs to `media[at]`. One failed load rejects the whole
  // panel.
  const urls = await Promise.all(media.map(urlOf))
  return {
    tile,
    view,
    issue,
    fingerprint: context.stamp,
    images: media.map((medium, at) => ({
      key: JSON.stringify([tile.key, promoMediaKey(medium), at]),
      label: tile.name,
      url: urls[at] ?? '',
    })),
    definition: definitionOf(tile, view, context),
    mode: modeOf(),
  }

  function modeOf(): PromoConfirmationPanel['mode'] {
    // This comes first, so such an issue gives 'browse' even with a ready view. Without a view,
    // 'confirm' needs a tile that is confirmed in its batch and no issue; before there is a state,
    // it is 'blocked'.
    if (isPromoDependencyIssue(issue)) return 'browse'
    const state = core.state()
    const needsNoView = state !== undefined && isConfirmedInBatch(tile, context.requirement, state.workspace)
    return issue === null && (prepared || needsNoView) ? 'confirm' : 'blocked'
  }
}
