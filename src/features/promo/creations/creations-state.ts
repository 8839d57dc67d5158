import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import { isPromoDeliverySettled, type PromoProductionRow } from './production-row'

export interface PromoList<T> {
  items: readonly T[]
  loaded: boolean
  loading: boolean
  /** Shown while nothing was ever loaded. */
  error: string
}

/** Replaced as a whole with every change. */
export interface PromoCreationsState {
  /** Whose lists these are; empty while nobody is signed in. */
  scope: string
  assets: PromoList<PromoVideoListItem>
  productions: PromoList<PromoProductionRow>
}

const emptyList = { items: [], loaded: false, loading: false, error: '' }
export const emptyPromoCreations = (scope = ''): PromoCreationsState => ({
  scope,
  assets: emptyList,
  productions: emptyList,
})

/** A production is listed until its video can stand for it. Until then the video is not listed. */
export function mergePromoProductions(
  state: PromoCreationsState,
  assets: readonly PromoVideoListItem[] = state.assets.items,
): PromoCreationsState {
  const byId = new Map(assets.map((asset) => [asset.assetId, asset]))
  const hidden = new Set<string>()
  const rows = state.productions.items.flatMap((row) => {
    const { finalAssetId, progress } = row
    if (!finalAssetId) return [row]
    const asset = byId.get(finalAssetId)
    if (isPromoDeliverySettled(row, asset)) return []
    hidden.add(finalAssetId)
    if (progress?.stage !== 'delivered') return [row]
    const isFilmLost = asset?.vodState === 'failed'
    return [{ ...row, isFilmLost, statusLabel: isFilmLost ? '成片暂不可播放' : '正在准备播放' }]
  })
  return {
    ...state,
    assets: { ...state.assets, items: assets.filter(({ assetId }) => !hidden.has(assetId)) },
    productions: { ...state.productions, items: rows },
  }
}
