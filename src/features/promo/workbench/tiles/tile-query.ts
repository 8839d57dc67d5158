import type { PromoTileQuery } from '../api/endpoints'
import type { PromoWorkspace } from '../records/promo-workspace'
import { tileLibraryVersion, type PromoAssetTile } from './asset-tile'
import type { PromoStageRequirement } from './stage-requirement'

/** Two tiles of one key and one identity are the same candidate. */
export function promoTileIdentity(tile: PromoAssetTile): string {
  const { key, generation, result, review, character, media } = tile
  return JSON.stringify([
    key,
    tileLibraryVersion(tile) ?? null,
    generation?.operation_key ?? null,
    [result?.candidate_set_ref ?? null, result?.candidate_key ?? null],
    review?.subject_digest ?? null,
    character?.current?.prepared_ref ?? null,
    media,
  ])
}

type TileSource = Omit<PromoTileQuery, 'requirement_id' | 'expected_binding_revision'>

function sourceOf(tile: PromoAssetTile): TileSource | null {
  const { character, review, generation, result } = tile
  if (character?.current) {
    const { prepared_ref, package_digest } = character.current
    return { source_character: { request_ref: character.request_ref, prepared_ref, package_digest } }
  }
  if (review) {
    const { package_ref, item_ref, subject_digest } = review
    return { source_review: { package_ref, item_ref, subject_digest } }
  }
  const version = tileLibraryVersion(tile)
  if (version) return { library_version: version }
  if (!generation || !result) return null
  const { candidate_set_ref, candidate_key } = result
  return { source_result: { operation_key: generation.operation_key, candidate_set_ref, candidate_key } }
}

/** What the server is asked for, so that a candidate can be confirmed. Null when there is nothing to ask for. */
export function promoTileQuery(
  tile: PromoAssetTile,
  requirement: Pick<PromoStageRequirement, 'id'>,
  workspace: Pick<PromoWorkspace, 'coverage'>,
): PromoTileQuery | null {
  const source = sourceOf(tile)
  const item = workspace.coverage.items.find((one) => one.requirement_id === requirement.id)
  return source && { requirement_id: requirement.id, expected_binding_revision: item?.binding_revision ?? 0, ...source }
}

/** What was drawn is confirmed together with everything else, and needs no view of its own. */
export const isConfirmedInBatch = (
  tile: PromoAssetTile,
  requirement: Pick<PromoStageRequirement, 'kind'>,
  workspace: Pick<PromoWorkspace, 'capabilities'>,
): boolean =>
  Boolean(tile.generation && tile.result) &&
  requirement.kind !== 'character' &&
  workspace.capabilities.asset_confirmation_snapshot === true

const DEPENDENCY_ISSUES = [
  'q4_age_video_inputs_unconfirmed',
  'm03_dependency_history',
  'workbench_dependency_unconfirmed',
]

/** It can be looked at, but not confirmed before what it rests on. */
export const isPromoDependencyIssue = (issue: unknown): boolean =>
  typeof issue === 'string' && DEPENDENCY_ISSUES.includes(issue)
