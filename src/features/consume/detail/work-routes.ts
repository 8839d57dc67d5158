import { resolveProductionSourceVersionId } from '@/features/create/works/production-source'
import { withQuery } from '@/lib/query'
import { createUuid } from '@/platform/random'
import { rememberedAssetCovers, type KnownCover } from './detail-prefetch'

/** A work as the lists of its creator show it. */
export interface WorkCard {
  kind: 'novel' | 'drama'
  assetId: string
  publishedReleaseId?: string | null
  productionVersionId?: string | null
  publishedVersionId?: string | null
  confirmedVersionId?: string | null
}

/** Opens a page on its fixed sample data. */
export function withVisualSeed(url: string, isSeeded: boolean): string {
  return isSeeded ? `${url}&visualSeed=1` : url
}

export function publishedReleaseIdOf(card: Pick<WorkCard, 'publishedReleaseId'>): string | null {
  return card.publishedReleaseId?.trim() || null
}

export interface OwnWorkCard extends Pick<WorkCard, 'assetId' | 'publishedReleaseId'>, KnownCover {
  /** Everything but a "drama" opens as a story. */
  kind: string
}

/** Where a creator's own work opens. The page of a published story gets the cover that the list shows. */
export function assetCardRoute(card: OwnWorkCard, isSeeded = false): string {
  const { kind, assetId } = card
  if (kind === 'drama')
    return withVisualSeed(withQuery('/pages/me/drama-publish-detail', { dramaId: assetId }), isSeeded)
  const releaseId = publishedReleaseIdOf(card)
  if (!releaseId) return withVisualSeed(withQuery('/pages/create/novel-editor', { novelId: assetId }), isSeeded)
  rememberCover(releaseId, card)
  return withVisualSeed(withQuery('/pages/consume/novel-detail', { releaseId }), isSeeded)
}

function rememberCover(releaseId: string, cover: KnownCover): void {
  const coverMediaId = cover.coverMediaId?.trim() || null
  const coverUrl = cover.coverUrl?.trim() || null
  if (coverMediaId || coverUrl) rememberedAssetCovers.set(releaseId, { coverMediaId, coverUrl })
}

export function novelReadRoute(card: WorkCard, isSeeded = false): string | null {
  if (card.kind !== 'novel') return null
  const releaseId = publishedReleaseIdOf(card)
  const source = releaseId ? { releaseId } : { novelId: card.assetId }
  return withVisualSeed(withQuery('/pages/consume/novel-read-content', source), isSeeded)
}

export function dramaPlayerRoute(card: WorkCard, isSeeded = false): string | null {
  const releaseId = card.kind === 'drama' ? publishedReleaseIdOf(card) : null
  return releaseId && withVisualSeed(withQuery('/pages/consume/player', { releaseId }), isSeeded)
}

export interface PromoCreationStart {
  workId: string
  /** "" when the creator has yet to choose a version. */
  versionId: string
  origin: 'mine' | 'create'
}

/** All three keys are always there: the page tells an empty version from a missing one. */
export function detailPromoCreationRoute({ workId, versionId, origin }: PromoCreationStart): string {
  const [work, version] = [encodeURIComponent(workId), encodeURIComponent(versionId)]
  return `/pages/trailer/promo-creation?workId=${work}&novelVersionId=${version}&source=${encodeURIComponent(origin)}`
}

export function promoCreationRouteWithKey(source: PromoCreationStart): string {
  const route = detailPromoCreationRoute(source)
  return source.versionId ? `${route}&newCreationKey=${encodeURIComponent(createUuid())}` : route
}

export function novelPromoRoute(card: WorkCard, isSeeded = false): string | null {
  if (card.kind !== 'novel') return null
  const versionId = resolveProductionSourceVersionId(card)
  if (!versionId && 'productionVersionId' in card) return null
  const route = promoCreationRouteWithKey({ workId: card.assetId, versionId: versionId ?? '', origin: 'mine' })
  return withVisualSeed(route, isSeeded)
}
