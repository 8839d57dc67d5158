/*
 * Pins the paging of likes and favourites against a fake server: the query sent, a cursor that
 * doesn't move, and options refused before any request.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp } from '../../../../tests/support/home-page'
import { fetchFavoritesPage, fetchLikesPage, type CollectionPageResult } from './fetch-collection-page'

/**
 * Its next cursor "c2" is also what the second test asks with, which makes that page point back at
 * itself.
 */
const page = { items: [], nextCursor: 'c2', asOf: '2026-11-02T08:00:00Z', total: 0 }

let app: FeedApp
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.answers['GET /api/v1/favorites'] = () => ({ data: page })
})
afterEach(() => {
  app.close()
  vi.useRealTimers()
})

/**
 * The clock is faked, so a timer that the request waits on would not fire unless time is moved on
 * here.
 */
async function resultOf(fetching: Promise<CollectionPageResult>): Promise<CollectionPageResult> {
  await vi.advanceTimersByTimeAsync(1000)
  return fetching
}

it('asks for one kind of work behind a cursor', async () => {
  const result = await resultOf(fetchFavoritesPage({ cursor: 'c1', contentKind: 'novel' }))
  expect(result).toEqual({ ok: true, data: page })
  // The limit of 20 wasn't passed in; it is the default.
  expect(app.server.calls.at(-1)?.query).toEqual({ limit: '20', cursor: 'c1', content_kind: 'novel' })
})

it('offers to try again when the server sends the same page once more', async () => {
  const result = await resultOf(fetchFavoritesPage({ cursor: 'c2' }))
  expect(result).toMatchObject({ kind: 'unknown', message: 'collection_page_cursor_not_advanced', retryable: true })
})

// 0 and 101 are sizes out of range, and a blank cursor is refused, not read as the first page.
it.each([
  [fetchFavoritesPage, { limit: 0 }, '收藏分页大小不合法'],
  [fetchLikesPage, { limit: 101 }, '点赞分页大小不合法'],
  [fetchLikesPage, { cursor: ' ' }, '点赞游标不合法'],
])('asks nothing that makes no sense (%#)', async (fetchPage, options, message) => {
  expect(await resultOf(fetchPage(options))).toEqual({ ok: false, kind: 'invalid', message, retryable: false })
  expect(app.server.calls).toEqual([])
})
