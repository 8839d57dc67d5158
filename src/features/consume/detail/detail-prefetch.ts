import { httpUrlOrNull } from '@/lib/http-url'
import { getPageCache } from '@/platform/page-cache'

export interface KnownCover {
  coverMediaId?: string | null
  coverUrl?: string | null
}

/** The cover that somebody tapped, shown on the detail page until its own data is there. */
export const DETAIL_PREFETCH = new Map<string, KnownCover>()

export function takeDetailPrefetch(releaseId: string): KnownCover | null {
  const id = releaseId.trim()
  const cover = DETAIL_PREFETCH.get(id) ?? null
  DETAIL_PREFETCH.delete(id)
  return cover
}

// The lists that show the cover know both by these names.
export { DETAIL_PREFETCH as rememberedAssetCovers, takeDetailPrefetch as takeRememberedCover }

interface CardCover {
  coverMediaId: string | null
  coverUrl: string | null
}

/** Lends a card the cover that was tapped as long as its own has no address. Address and media id stay a pair. */
export function mergeRememberedCover<Card extends CardCover>(
  card: Card | null,
  remembered: KnownCover | null,
): Card | null {
  if (!card || !remembered) return card
  const ownUrl = httpUrlOrNull(card.coverUrl)
  const lentUrl = ownUrl ? null : httpUrlOrNull(remembered.coverUrl)
  const ownId = card.coverMediaId?.trim() || null
  const lentId = remembered.coverMediaId?.trim() || null
  const coverUrl = ownUrl ?? lentUrl ?? card.coverUrl
  const coverMediaId = lentUrl ? lentId : (ownId ?? (ownUrl ? null : lentId))
  if (coverUrl === card.coverUrl && coverMediaId === ownId) return card
  return { ...card, coverUrl, coverMediaId }
}

/** A share picture can be drawn from the cover that is on screen already, when it is the same one. */
export function coverReplacementCandidates(
  shared: KnownCover | null | undefined,
  alternate: KnownCover | null | undefined,
): KnownCover[] {
  if (!shared || !alternate) return []
  if (shared.coverMediaId) return shared.coverMediaId === alternate.coverMediaId ? [alternate] : []
  return shared.coverUrl && shared.coverUrl === alternate.coverUrl ? [{ coverUrl: shared.coverUrl }] : []
}

export const DRAMA_DETAIL_CACHE_DOMAIN = 'drama-detail'
export const DRAMA_DETAIL_CACHE_VERSION = 1
export const dramaDetailCacheKey = (releaseId: string): string => `public:${releaseId}`

export function dropDramaDetailCache(releaseId: string): Promise<void> {
  return getPageCache().drop(DRAMA_DETAIL_CACHE_DOMAIN, dramaDetailCacheKey(releaseId), DRAMA_DETAIL_CACHE_VERSION)
}

interface PublicCard {
  contentKind: string
  lifecycle: string
  availability: string
}

export function isPlayableDrama({ contentKind, lifecycle, availability }: PublicCard): boolean {
  return contentKind === 'drama' && lifecycle === 'published' && availability === 'available'
}
