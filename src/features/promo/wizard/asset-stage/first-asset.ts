/*
 * Matches a requirement with its entry among the server's first assets and works out what can be
 * shown or said of it. `firstAssetOf` finds the entry and may turn one that needs attention into a
 * ready one; the other functions take such an entry, or null. Nothing is stored here: operation
 * keys link an entry to its operation and to its tile.
 */
import type { PromoFirstAssets } from '../../creations/creation-record'
import type { PromoOperation } from '../../workbench/records/operation'
import { isPromoRunInFlight } from '../../workbench/run-states'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'

export type PromoFirstAsset = PromoFirstAssets['items'][number]

interface FirstAssetFacts {
  firstAssets: PromoFirstAssets | undefined
  operations: readonly PromoOperation[]
  /** The person library has the picture that was drawn for a character. */
  hasInitialCandidate(operationKey: string): boolean
}

const operationOf = (operations: readonly PromoOperation[], key: string | null): PromoOperation | undefined =>
  operations.find((operation) => operation.operation_key === key)

/** The picture that the server has prepared for an asset by itself, or is about to. */
export function firstAssetOf(
  item: PromoStageRequirement,
  { firstAssets, operations, hasInitialCandidate }: FirstAssetFacts,
): PromoFirstAsset | null {
  if (!firstAssets || firstAssets.state === 'stopped') return null
  const target = item.kind === 'character' ? item.entityRef : item.id
  // An item without source ids stands for itself. One shared id is enough: sources `a` and `b`
  // match an asset that lists only `b`, if kind and target fit too.
  const served = item.sourceIds.length ? item.sourceIds : [item.id]
  const asset = firstAssets.items.find(
    ({ kind, target_id: id, requirement_ids: ids }) =>
      kind === item.kind && id === target && ids.some((one) => served.includes(one)),
  )
  if (!asset) return null
  // Only an entry that needs attention can be raised to ready below, and without a key there is no
  // operation to look for.
  if (asset.state !== 'needs_attention' || !asset.operation_key) return asset
  const drawn = operationOf(operations, asset.operation_key)
  const isDrawn =
    item.kind === 'character'
      ? hasInitialCandidate(asset.operation_key)
      : drawn?.state === 'awaiting_confirmation' && drawn.candidates.length > 0
  // The copy leaves the server's record as it was. With the issue code cleared and the state
  // `ready`, `firstAssetStatus` has no problem to report and `firstAssetTile` looks for the tile
  // by its key.
  return isDrawn ? { ...asset, state: 'ready', issue_code: null } : asset
}

/** Names the picture once it may be there. */
export const drawnFirstAssetKey = (asset: PromoFirstAsset | null): string | null =>
  asset?.state === 'ready' || asset?.state === 'needs_attention' ? asset.operation_key : null

/** What there is to say of that picture while it can't be seen. */
export function firstAssetStatus(asset: PromoFirstAsset | null, firstAssets: PromoFirstAssets | undefined): string {
  if (asset?.state === 'needs_attention') {
    return asset.issue_code === 'budget_limited'
      ? '已达本次出图额度，可选择已有图片'
      : '默认图片暂不可用，可选择候选或手动准备'
  }
  // The texts above appear whatever the state of the whole set; those below need it to be
  // `preparing` still.
  if (!asset || firstAssets?.state !== 'preparing') return ''
  if (asset.issue_code === 'dependency_confirmation_required') return '确认所需的其他资产后，系统会继续出图'
  return asset.state === 'queued' || asset.state === 'generating' ? '正在准备默认图片' : ''
}

const hasImage = ({ thumbnail, displayImage }: PromoAssetTile): boolean => Boolean(thumbnail || displayImage)

export function firstAssetTile(asset: PromoFirstAsset | null, tiles: readonly PromoAssetTile[]): PromoAssetTile | null {
  const { operation_key: key, state } = asset ?? {}
  const isIt = (tile: PromoAssetTile): boolean => {
    // A ready asset takes only a tile from its own operation. A reused one isn't compared by key:
    // the first ready tile with an image from the library or the results will do, so the order of
    // `tiles` matters.
    if (state === 'ready') return Boolean(key && tile.result) && tile.generation?.operation_key === key
    return state === 'reused' && tile.state === 'ready' && (tile.origin === 'library' || tile.origin === 'result')
  }
  return tiles.find((tile) => hasImage(tile) && isIt(tile)) ?? null
}

/** Its drawing was given up on, but goes on all the same. */
export function isFirstAssetStillDrawn(
  asset: PromoFirstAsset | null,
  operations: readonly PromoOperation[],
  isAwaitedByPersons: boolean,
): boolean {
  if (asset?.state !== 'needs_attention' || !asset.operation_key) return false
  // Any other issue, such as `budget_limited`, or none at all counts as not being drawn, even if
  // the operation is in flight.
  if (!['generation_incomplete', 'generation_unavailable'].includes(asset.issue_code ?? '')) return false
  if (asset.kind === 'character') return isAwaitedByPersons
  const operation = operationOf(operations, asset.operation_key)
  return operation !== undefined && isPromoRunInFlight(operation)
}
