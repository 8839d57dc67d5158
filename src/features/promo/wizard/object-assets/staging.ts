/*
 * Turns a previewed candidate into a local confirmation and hands it to the page with the tile to
 * show for it. The confirmation is either a review reference or an object choice, which rests on a
 * frozen view, a query or both. It is built before the page is called, so a candidate that can't
 * be confirmed throws and leaves the staged choice untouched.
 */
import { digestJson, mediaFingerprintKeys } from '../../workbench/run-states'
import type { PromoLocalConfirmation } from '../../workbench/commands/local-confirmation'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { promoTileQuery } from '../../workbench/tiles/tile-query'
import { PromoWorkbenchError } from '../../workbench/workbench-error'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { PromoCandidatePreview } from './candidate-preview'

type StagedPreview = Pick<PromoCandidatePreview, 'tile' | 'requirement' | 'view' | 'images'>

/** With the picture that its creator has seen. */
function seenTile({ tile, images }: StagedPreview): PromoAssetTile {
  // The first image that loaded without an error wins. If none did, the tile's own display image
  // is used, then its thumbnail.
  const seen = images.find((image) => image.loaded && !image.error)?.url
  const displayImage = seen || tile.displayImage || tile.thumbnail
  return { ...tile, displayImage, thumbnail: tile.thumbnail || displayImage }
}

/** Keeps a candidate as the choice for its requirement. It goes to the server later, together with all other choices. */
export function stageCandidate(
  { controller, workspace: readWorkspace, stageConfirmation }: PromoAssetWorkbenchOptions,
  preview: StagedPreview,
  bindingRevision: number,
): void {
  const [workbench, workspace] = [controller(), readWorkspace()]
  // Without a workbench or a workspace nothing is staged, and the caller isn't told.
  if (!workbench || !workspace) return
  const { tile, requirement, view } = preview
  const { id: requirementId, name, native } = requirement
  const common = {
    operationKey: workbench.key(),
    requirementId,
    tileKey: tile.key,
    name,
    bindingRevisions: { [requirementId]: bindingRevision },
  }
  stageConfirmation(confirmation(), seenTile(preview))

  function confirmation(): PromoLocalConfirmation {
    // A review reference is enough only while there is neither a native requirement nor a view.
    // With either of them the choice becomes an object, even if the tile has a review.
    if (tile.review && !native && !view) {
      const { package_ref, item_ref, subject_digest } = tile.review
      return { ...common, kind: 'review', review: { package_ref, item_ref, subject_digest } }
    }
    // The workspace is tested once more because TypeScript doesn't carry the check above into a
    // hoisted function.
    const query = workspace && promoTileQuery(tile, requirement, workspace)
    // A view that is pending or blocked, or has no digest, can't be pinned, so the query must then
    // carry the choice.
    const frozen =
      view?.state === 'ready' && view.view_digest
        ? { view_ref: view.view_ref, view_digest: view.view_digest }
        : undefined
    if (!query && !frozen) throw new PromoWorkbenchError('该候选已变化，请重新打开预览后确认')
    const media = view?.subject?.media ?? tile.media
    // With a frozen view the source image is left out. Without one it is the tile's first medium,
    // which a later restore needs beside the query.
    return {
      ...common,
      kind: 'object',
      imageFingerprint: digestJson(mediaFingerprintKeys(media)),
      ...(query && { query }),
      ...(frozen ? { view: frozen } : { sourceImage: tile.media[0] }),
    }
  }
}
