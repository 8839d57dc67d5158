/*
 * Sends a remark about a picture to its character, or as general feedback where a review is
 * allowed, and gives true only if it was taken while the captured state was still current.
 */
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { AssetsCore } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { CandidateTiles } from './candidate-tiles'
import type { AssetPreview } from './preview'

/** What the story brings along isn't drawn anew here: its creator says what is wrong with it. */
export const createFeedback =
  (options: PromoAssetWorkbenchOptions, core: AssetsCore, tiles: CandidateTiles, preview: AssetPreview) =>
  async ({ character, review }: PromoAssetTile, text: string): Promise<boolean> => {
    if (!character && !(review && options.reviewAllowed())) return false
    const isCurrent = core.capture()
    const isTaken = await core.runBusy(() =>
      character ? options.characterFeedback(character, text) : options.feedback(text),
    )
    if (!isTaken || !isCurrent()) return false
    preview.close()
    if (character) await options.changed()
    // Asked again because the page may have moved on during changed(); the feedback itself still
    // counts as taken.
    if (isCurrent()) tiles.apply()
    return true
  }
