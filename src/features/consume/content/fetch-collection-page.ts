import { knowsOfChanges } from '@/api/read-after-change'
import { decodeCollectionPage, type CollectionPage } from './collection-page'
import { fetchCursorPage, type CursorPageOptions } from './cursor-page'
import { engagementCache } from './engagement-cache'
import type { CollectionFailure } from './engagement-calls'

export interface CollectionPageOptions extends CursorPageOptions {
  /** Both without it. */
  contentKind?: 'novel' | 'drama'
}

export type CollectionPageResult = { ok: true; data: CollectionPage } | CollectionFailure

const LABELS = { favorites: '收藏', likes: '点赞' }

/** The works that the viewer likes or keeps, the latest first. */
export function fetchCollectionPage(
  kind: keyof typeof LABELS,
  { contentKind, ...options }: CollectionPageOptions = {},
): Promise<CollectionPageResult> {
  const filter = { content_kind: contentKind }
  const path = `/api/v1/${kind}`
  /** A work that isn't kept any more is missing in lists that never had it, too. */
  function hasLastChange(items: CollectionPage['items']): boolean {
    const last = engagementCache.lastChange()
    const isHere = last?.kind === (kind === 'likes' ? 'like' : 'favorite')
    const isListed = items.some(({ releaseId }) => releaseId === last?.releaseId)
    const isShown = last?.value === true ? isListed : isListed ? false : undefined
    return isHere && last.value !== null && knowsOfChanges(path, last.atMs, isShown)
  }
  return fetchCursorPage({ path, label: LABELS[kind], filter, decode: decodeCollectionPage, hasLastChange }, options)
}

export const fetchFavoritesPage = (options?: CollectionPageOptions) => fetchCollectionPage('favorites', options)
export const fetchLikesPage = (options?: CollectionPageOptions) => fetchCollectionPage('likes', options)
