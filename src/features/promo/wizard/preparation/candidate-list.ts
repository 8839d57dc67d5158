/*
 * Merges the candidates of one requirement from several sources into one ordered list. One asset
 * can arrive as the taken one, as a drawn result and from the library, so such twins are matched
 * by version, media or choice before the list is reduced by key. The functions work on the state,
 * page and choice that they are given and keep nothing between calls. `choiceRevisionOf` tells
 * separately whether a drawn result may still become the choice.
 */
import { firstOfEach } from '@/lib/first-of-each'
import type { PromoGeneratedChoice } from '../../workbench/commands/local-confirmation'
import type { PromoCandidatePage } from '../../workbench/records/asset-use'
import { isSameVersion } from '../../workbench/records/fields'
import { sameTileMedia, tileLibraryVersion, type PromoAssetTile } from '../../workbench/tiles/asset-tile'
import {
  characterReviewTiles,
  generationTiles,
  libraryTiles,
  reviewTile,
  selectedAssetTile,
} from '../../workbench/tiles/build-tiles'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { PromoPreparationState } from './preparation-types'

export interface CandidateList {
  tiles: PromoAssetTile[]
  /** What the server has taken, as it stands in the list. */
  selected: PromoAssetTile | null
}

/**
 * Nothing is the same as a null `other`, so the filters below let every tile pass while nothing
 * has been taken.
 */
const isSameAsset = (one: PromoAssetTile, other: PromoAssetTile | null): boolean =>
  other !== null && isSameVersion(tileLibraryVersion(one), tileLibraryVersion(other))

/**
 * Coverage states in which there is nothing left to choose.
 */
const SETTLED = ['registered_bindable', 'not_applicable', 'not_required']

/** The binding under which something that was drawn can still become the choice. Null when there is a choice already. */
export function choiceRevisionOf(
  { workspace }: PromoPreparationState,
  requirement: PromoStageRequirement,
): number | null {
  // A requirement without a coverage item gives null as well.
  const item = workspace.coverage.items.find((one) => one.requirement_id === requirement.id)
  const isOpen = requirement.separate && requirement.kind !== 'character' && item && !SETTLED.includes(item.state)
  // The answer is a number or null, so compare it with null: a revision of 0 would be falsy and
  // still an answer.
  return isOpen && !selectedAssetTile(workspace, requirement) ? item.binding_revision : null
}

/** The newest comes first. */
const resultTiles = ({ workspace }: PromoPreparationState, requirement: PromoStageRequirement): PromoAssetTile[] =>
  generationTiles(workspace.operations, requirement)
    .filter((tile) => tile.result)
    .reverse()

/**
 * All three keys have to agree, since a candidate key is compared within its operation and
 * candidate set. A choice of another kind matches nothing.
 */
const isChosen = ({ generation, result }: PromoAssetTile, choice: PromoGeneratedChoice): boolean =>
  choice.kind === 'result' &&
  generation?.operation_key === choice.operationKey &&
  result?.candidate_set_ref === choice.candidateSetRef &&
  result.candidate_key === choice.candidateKey

/**
 * Null also when the choice points to a result that the state no longer holds.
 */
export const findChosenResult = (
  state: PromoPreparationState,
  requirement: PromoStageRequirement,
  choice: PromoGeneratedChoice | null,
): PromoAssetTile | null => (choice && resultTiles(state, requirement).find((tile) => isChosen(tile, choice))) ?? null

/** What was taken may stand in the library, and may have been drawn for this very requirement: it is shown once. */
function findSelected(selected: PromoAssetTile | null, library: PromoAssetTile[], drawn: PromoAssetTile | null) {
  if (!selected) return null
  // The library's tile is preferred, but has to take over the selection of the taken one.
  const kept = library.find((tile) => isSameAsset(tile, selected))
  const shown = kept ? { ...kept, selection: selected.selection } : selected
  // With the key of its drawn twin, the tile keeps its identity in the list when a drawn picture
  // becomes the taken one.
  return drawn ? { ...shown, key: drawn.key, name: drawn.name } : shown
}

/** All candidates of a requirement, in the order in which they are offered. */
export function listCandidates(
  state: PromoPreparationState,
  requirement: PromoStageRequirement,
  page: PromoCandidatePage | null,
  choice: PromoGeneratedChoice | null,
): CandidateList {
  const asset = selectedAssetTile(state.workspace, requirement)
  const library = libraryTiles(page?.items ?? [], requirement)
  const results = resultTiles(state, requirement)
  const alike = asset && requirement.kind !== 'character' ? results.filter((tile) => sameTileMedia(tile, asset)) : []
  // Only a single match counts. If two results have the same media as the asset, nothing tells
  // which of them was taken, so `drawn` is null and both stay in the list.
  const drawn = alike.length === 1 ? (alike[0] ?? null) : null
  const selected = findSelected(asset, library, drawn)
  // This may be the same tile as `drawn`. The selected tile then carries its key, and the pass by
  // key leaves one of the two.
  const chosen = choice && results.find((tile) => isChosen(tile, choice))
  const review = state.reviews.find((item) => item.item_ref === requirement.itemRef)
  // The order here is the order on offer. `drawn` and `chosen` are left out of the other results,
  // and the taken asset out of the library, because they already stand at the front.
  const tiles = [
    selected,
    chosen,
    ...results.filter((tile) => tile !== drawn && tile !== chosen),
    ...characterReviewTiles(state.characters, requirement),
    ...library.filter((tile) => !isSameAsset(tile, asset)),
    review && reviewTile(review, requirement),
  ].filter((tile) => tile !== null && tile !== undefined)
  // `selected` is the very object that stands in the list, with the key it was given there, and
  // not the tile as first built from the workspace.
  return { tiles: firstOfEach(tiles, ({ key }) => key), selected }
}

/** What isn't on the screen yet. */
export const withoutShown = (
  { tiles }: CandidateList,
  shown: readonly PromoAssetTile[],
  selected: PromoAssetTile | null,
): PromoAssetTile[] =>
  tiles.filter((tile) => !shown.some(({ key }) => key === tile.key) && !isSameAsset(tile, selected))
