/*
 * Fills tiles with the addresses of their pictures. `loadRowImages` takes over what an earlier
 * display already had and hands each tile to `loadTileImages`, which loads what is still lacking
 * through the shared image loader; that in turn calls `readTileImage` to pick the source. Denied
 * access is passed up through all of these, while other failures may end at the single tile.
 */
import { isAccessDenied } from '../../workbench/workbench-error'
import type { PromoMediaRef } from '../../workbench/records/fields'
import {
  carryTileImages,
  sameTileMedia,
  tileLibraryVersion,
  type PromoAssetTile,
} from '../../workbench/tiles/asset-tile'
import { promoMediaKey } from './image-loads'
import type { AssetPreparationCore } from './asset-preparation-core'
import type { PromoCandidateDisplay, PromoPreparationContext, PromoRenditionSize } from './preparation-types'
import type { Priority } from './priority-pool'

interface TileImageOptions {
  priority: Priority
  /** Also the one that fills the screen. */
  hasPreview?: boolean
}

/** Every kind of candidate has its pictures elsewhere. */
export async function readTileImage(
  { dependencies }: AssetPreparationCore,
  { requirement }: PromoPreparationContext,
  tile: PromoAssetTile,
  medium: PromoMediaRef,
  size: PromoRenditionSize,
): Promise<string> {
  const { api, reviewImage, characterImage } = dependencies
  const { generation, result, review, character } = tile
  const version = tileLibraryVersion(tile)
  // The order of these cases matters: a tile with a library version is read from the library, even
  // if it also has a generation or a review.
  if (version) return api.candidateImage(requirement.id, version, medium, size)
  // The result is asked for under the requirement of its generation, not under that of the
  // context.
  if (generation && result) return api.resultImage(generation.requirement_id, generation, result, size)
  // A review counts as the source only if it contains this very medium. Otherwise the character is
  // tried, and after that the read fails.
  const reviewed = review?.subject.media.find((one) => promoMediaKey(one) === promoMediaKey(medium))
  if (review && reviewed) return reviewImage(review, reviewed, size)
  if (character) return characterImage(character, medium.role ?? 'main')
  throw new Error('candidate media source unavailable')
}

const isFailed = (result: PromiseSettledResult<unknown>): result is PromiseRejectedResult =>
  result.status === 'rejected'

/** Reads what the tile shows, as far as it hasn't been read yet. */
export async function loadTileImages(
  core: AssetPreparationCore,
  context: PromoPreparationContext,
  tile: PromoAssetTile,
  { priority, hasPreview = false }: TileImageOptions,
): Promise<PromoAssetTile> {
  // A tile shows its first medium. One without media comes back unchanged and isn't a failure.
  const [medium] = tile.media
  if (!medium) return tile
  // Passed on as a function, so the answer holds for the moment of asking and not for the moment
  // the load was requested.
  const isWanted = (): boolean => core.isCurrent(context)
  const load = (size: PromoRenditionSize): Promise<string> =>
    core.images.load({ medium, size, read: () => readTileImage(core, context, tile, medium, size), isWanted, priority })

  // Waits for both pictures even if one fails, so that a denial of either is seen below.
  const [thumbnail, displayImage] = await Promise.allSettled([
    tile.thumbnail || load(true),
    hasPreview ? tile.displayImage || load('preview') : undefined,
  ])
  const failures = [thumbnail, displayImage].filter(isFailed).map(({ reason }) => reason as unknown)
  // A denial goes before other failures: if the small picture fails for another reason and the
  // large one is denied, the denial is thrown, and `loadRowImages` gives up the row.
  if (isFailed(thumbnail) || isFailed(displayImage)) throw failures.find(isAccessDenied) ?? failures[0]
  return { ...tile, thumbnail: thumbnail.value, displayImage: displayImage.value }
}

/** Pictures that were shown before needn't be read again. */
function withKnownImages({ tiles, selected }: PromoCandidateDisplay, tile: PromoAssetTile): PromoAssetTile {
  const old = tiles.find(({ key }) => key === tile.key)
  // The same key isn't enough, as the media behind it may have changed. In that case the old
  // pictures of that tile aren't taken over directly.
  if (!old || !sameTileMedia(old, tile)) return carryTileImages(tile, selected)
  return { ...tile, thumbnail: old.thumbnail, displayImage: old.displayImage }
}

/** One picture that can't be read spoils no row, but for the one that was taken. */
export async function loadRowImages(
  core: AssetPreparationCore,
  context: PromoPreparationContext,
  tiles: PromoAssetTile[],
  isSelection: (tile: PromoAssetTile) => boolean,
  priority: Priority,
): Promise<PromoAssetTile[]> {
  const read = await Promise.all(
    tiles.map(async (tile) => {
      // The large picture is loaded just for the tile that was taken, and not for characters.
      const hasPreview = isSelection(tile) && context.requirement.kind !== 'character'
      const known = withKnownImages(context.displayState, tile)
      try {
        return { tile: await loadTileImages(core, context, known, { priority, hasPreview }) }
      } catch (failure) {
        // Denied access concerns more than one picture, so it rejects the whole row.
        if (isAccessDenied(failure)) throw failure
        return { tile: { ...tile, thumbnail: '', thumbnailFailed: true }, lost: isSelection(tile), failure }
      }
    }),
  )
  // The failure of the taken tile is thrown after the other reads have settled, unless a denial
  // has ended the row before.
  const selected = read.find(({ lost }) => lost)
  if (selected) throw selected.failure
  return read.map(({ tile }) => tile)
}
