import { getConsumerApiClient } from '@/api/consumer-auth'
import { withQuery } from '@/lib/query'
import { decodeCollectionPage, readCursor, type CollectionPage } from './collection-page'
import { collectionErrorResult, type CollectionFailure } from './engagement-calls'

export interface CollectionPageOptions {
  /** From 1 to 100. */
  limit?: number
  cursor?: string | null
  /** Both without it. */
  contentKind?: 'novel' | 'drama'
}

export type CollectionPageResult = { ok: true; data: CollectionPage } | CollectionFailure

const LABELS = { favorites: '收藏', likes: '点赞' }

/** The works that the viewer likes or keeps, the latest first. */
export async function fetchCollectionPage(
  kind: keyof typeof LABELS,
  { limit = 20, cursor, contentKind }: CollectionPageOptions = {},
): Promise<CollectionPageResult> {
  const label = LABELS[kind]
  const refuse = (message: string): CollectionFailure => ({ ok: false, kind: 'invalid', message, retryable: false })
  if (!Number.isInteger(limit) || limit < 1 || limit > 100) return refuse(`${label}分页大小不合法`)
  if (readCursor(cursor ?? null) === undefined) return refuse(`${label}游标不合法`)
  try {
    const path = withQuery(`/api/v1/${kind}`, { limit, cursor, content_kind: contentKind })
    const page = decodeCollectionPage((await getConsumerApiClient().request(path)).data, cursor)
    return page.ok ? page : { ok: false, kind: 'unknown', message: page.message, retryable: true }
  } catch (error) {
    return collectionErrorResult(error, `${label}加载结果未知，请重试`, label)
  }
}

export const fetchFavoritesPage = (options?: CollectionPageOptions) => fetchCollectionPage('favorites', options)
export const fetchLikesPage = (options?: CollectionPageOptions) => fetchCollectionPage('likes', options)
