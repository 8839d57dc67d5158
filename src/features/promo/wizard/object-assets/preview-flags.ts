/*
 * Answers two questions about the open preview from shared `assets`: whether it can be confirmed
 * now, and whether its pictures are complete while preparation still runs. Both read the current
 * preview on every call and keep nothing.
 */
import type { AssetsCore } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import { areImagesUsable, hasSeenImage } from './candidate-preview'
import type { CandidateTiles } from './candidate-tiles'

export type PreviewFlags = ReturnType<typeof createPreviewFlags>

/** Whether the open candidate can be confirmed. */
export function createPreviewFlags(options: PromoAssetWorkbenchOptions, { assets }: AssetsCore, tiles: CandidateTiles) {
  return {
    /** What is seen is what will be confirmed. */
    isReady(): boolean {
      const { preview } = assets
      if (preview?.phase !== 'ready' || !areImagesUsable(preview)) return false
      const { tile, view, requirement, readOnly, adopted, dependencyPending } = preview
      // An adopted candidate must still be the current choice.
      if (adopted) return tiles.countsAs(tile, tiles.chosenTile()) && hasSeenImage(preview)
      // Saving to the personal library needs permission, in both checks.
      if (readOnly || (view?.save_to_personal_library && !tiles.canSave())) return false
      const { review } = tile
      if (review && !view && !dependencyPending && (requirement.native || !options.canAcceptReview(review)))
        return false
      const kind = view?.subject?.kind ?? review?.subject.kind
      // A character identity can be confirmed without a seen picture.
      return hasSeenImage(preview) || kind === 'character_identity'
    },
    /** The sheet has the pictures, though the preparation isn't done. */
    canCheck(): boolean {
      const { preview } = assets
      if (!preview || preview.readOnly || preview.phase !== 'loading') return false
      const { view, images } = preview
      const isWhole = view?.state === 'ready' && view.subject_digest !== null
      if (!isWhole || (view.save_to_personal_library && !tiles.canSave())) return false
      // `every` is true for an empty list, hence the length check.
      return images.length > 0 && images.every(({ loaded, error, url }) => loaded && !error && url)
    },
  }
}
