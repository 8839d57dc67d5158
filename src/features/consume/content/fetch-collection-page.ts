/*
 * Binds the general cursor paging to likes and favourites. It supplies the path, label, filter and
 * decoder, and leaves the checks of limit and cursor to fetchCursorPage.
 */
import { decodeCollectionPage, type CollectionPage } from './collection-page'
import { fetchCursorPage, type CursorPageOptions } from './cursor-page'
import type { CollectionFailure } from './engagement-calls'

export interface CollectionPageOptions extends CursorPageOptions {
  /** Both without it. */
  contentKind?: 'novel' | 'drama'
}

export type CollectionPageResult = { ok: true; data: CollectionPage } | CollectionFailure

/**
 * The keys double as the last part of the request path, so renaming one changes the address.
 */
const LABELS = { favorites: '收藏', likes: '点赞' }

/** The works that the viewer likes or keeps, the latest first. */
export function fetchCollectionPage(
  kind: keyof typeof LABELS,
  { contentKind, ...options }: CollectionPageOptions = {},
): Promise<CollectionPageResult> {
  // The kind travels as a filter, apart from the paging options, under the name that the server
  // expects.
  const filter = { content_kind: contentKind }
  return fetchCursorPage(
    { path: `/api/v1/${kind}`, label: LABELS[kind], filter, decode: decodeCollectionPage },
    options,
  )
}

export const fetchFavoritesPage = (options?: CollectionPageOptions) => fetchCollectionPage('favorites', options)
export const fetchLikesPage = (options?: CollectionPageOptions) => fetchCollectionPage('likes', options)
