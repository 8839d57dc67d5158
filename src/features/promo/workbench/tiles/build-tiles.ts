/*
 * Turns records from the server into the tiles a creator can choose from, one function for each
 * source: character requests, the current selection, library candidates, generations and a story's
 * own picture. Each filters out what doesn't fit the requirement and passes the remainder through
 * tileOf, which fills in the common fields. The source record stays on the tile, where later steps
 * find what they need to identify and confirm it. The keys carry a prefix for their source, so
 * tiles from different sources can stand in one list.
 */
import type { PromoCharacterRequest } from '../records/character-request'
import type { PromoOperation } from '../records/operation'
import type { PromoWorkspace } from '../records/promo-workspace'
import { kindNoun } from './asset-names'
import { resultTileKey, type PromoAssetTile, type PromoLibraryCandidate, type PromoStoryCandidate } from './asset-tile'
import type { PromoStageRequirement } from './stage-requirement'

type Described = Pick<PromoAssetTile, 'key' | 'name' | 'origin' | 'media'> & Partial<PromoAssetTile>

/**
 * The tile is spread last, so its own state wins over "ready". The thumbnail stays empty until a
 * picture is read or carried over from an earlier tile.
 */
const tileOf = (item: PromoStageRequirement, tile: Described): PromoAssetTile => ({
  requirementId: item.id,
  state: 'ready',
  thumbnail: '',
  ...tile,
})

/** A look that was sent back with remarks is no candidate any more. */
export const characterReviewTiles = (
  requests: readonly PromoCharacterRequest[],
  item: PromoStageRequirement,
): PromoAssetTile[] =>
  requests.flatMap((request) => {
    const { current, requirement_id: requirementId, age_stage: age } = request
    // A request fits only if both the requirement and the age match, because one character can
    // have a request for each age.
    if (requirementId !== item.id || age !== item.variant || !current || current.state === 'feedback') return []
    const { media } = current.command.package.items[0].subject
    const name = `${item.name} · ${item.variant}`
    return [
      tileOf(item, { key: `character-${current.prepared_ref}`, name, origin: 'character', media, character: request }),
    ]
  })

/** What the server has taken for a requirement, as copies: a tile may be changed, the workspace may not. */
export function selectedAssetTile(
  workspace: PromoWorkspace | null | undefined,
  item: PromoStageRequirement,
): PromoAssetTile | null {
  const asset = workspace?.selected_assets.find((one) => one.requirement_id === item.id)
  const coverage = workspace?.coverage.items.find((one) => one.requirement_id === item.id)
  if (!asset || coverage?.state !== 'registered_bindable') return null
  // Selection and coverage must speak of the same binding. With coverage at revision 3 and the
  // asset still at 2, the choice is out of date and gives no tile.
  if (coverage.binding_revision !== asset.binding_revision) return null
  const { ref, sha256 } = asset.library_version
  // Called twice on purpose of separation: the tile's media and its selection's media share no
  // objects with each other or with the workspace.
  const copyMedia = () => asset.media.map((medium) => ({ ...medium }))
  return tileOf(item, {
    key: `selected-${ref}-${sha256}`,
    name: item.name,
    origin: 'library',
    media: copyMedia(),
    selection: { ...asset, library_version: { ref, sha256 }, media: copyMedia() },
  })
}

/**
 * Matches a bare kind and number such as "prop.12", which tells a person nothing. libraryTiles
 * shows the requirement's name instead.
 */
export const GENERIC_NAME = /^(?:character|background|scene|prop)\.\d+$/

export const libraryTiles = (
  candidates: readonly PromoLibraryCandidate[],
  item: PromoStageRequirement,
): PromoAssetTile[] =>
  candidates.flatMap((library) => {
    const { library_version: version, authorization, applicability, display_name: name, media } = library
    if (!version || authorization !== 'readable' || applicability !== 'matching_identity') return []
    return [
      tileOf(item, {
        key: `library-${version.ref}`,
        name: GENERIC_NAME.test(name) ? item.name : name,
        origin: 'library',
        media,
        library,
      }),
    ]
  })

/**
 * Stands in for a generation without candidates. Only the operation's state decides here:
 * "blocked" and "cancelled" show as failed, any other state as waiting.
 */
const taskTile = (item: PromoStageRequirement, generation: PromoOperation): PromoAssetTile =>
  tileOf(item, {
    key: `task-${generation.operation_key}`,
    name: generation.description || '生成任务',
    origin: 'result',
    state: ['blocked', 'cancelled'].includes(generation.state) ? 'failed' : 'waiting',
    media: [],
    generation,
  })

/** Characters count their candidates in each generation anew, props and scenes through all of them. */
export function generationTiles(operations: readonly PromoOperation[], item: PromoStageRequirement): PromoAssetTile[] {
  // One character choice can serve several looks, so generations of all of them belong here. Props
  // and scenes have no source ids and fall back to their own.
  const ids = item.sourceIds.length > 0 ? item.sourceIds : [item.id]
  let earlier = 0
  return operations
    .filter((operation) => ids.includes(operation.requirement_id))
    .flatMap((generation) => {
      const { candidates, operation_key: operationKey } = generation
      if (candidates.length === 0) return [taskTile(item, generation)]
      // Read before the sum grows. Generations with two candidates and one give a prop the numbers
      // 1, 2, 3 and a character 1, 2, 1.
      const first = item.kind === 'character' ? 1 : earlier + 1
      earlier += candidates.length
      return candidates.map((result, at) =>
        tileOf(item, {
          key: resultTileKey(operationKey, result),
          name: `${kindNoun(item.kind)}候选 ${first + at}`,
          origin: 'result',
          media: [result.outputs.image],
          generation,
          result,
        }),
      )
    })
}

export const reviewTile = (review: PromoStoryCandidate, item: PromoStageRequirement): PromoAssetTile =>
  tileOf(item, {
    key: `review-${review.item_ref}`,
    name: '当前故事候选',
    origin: 'review',
    media: review.subject.media,
    review,
  })
