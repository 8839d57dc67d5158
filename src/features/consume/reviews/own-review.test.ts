/*
 * Checks which review `fetchOwnReview` picks from a scripted answer, and when it refuses the whole
 * answer. Each case gives the items and what `ask` should return for them: an id, null or an error
 * message.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { openCommentServer } from '../../../../tests/support/comments'
import { fetchOwnReview } from './own-review'

const review = (commentId: string, createdAt: string, changes: object = {}) => ({
  commentId,
  createdAt,
  releaseId: 'r1',
  kind: 'drama_review',
  state: 'visible',
  body: '好看',
  rating: 5,
  ...changes,
})
/**
 * APRIL has an offset: 08:00 at +08:00 is 00:00 UTC. It thus equals the `2026-04-01T00:00:00Z`
 * below, though as plain text it would sort after it.
 */
const [MARCH, APRIL, MAY] = ['2026-03-01T00:00:00Z', '2026-04-01T08:00:00+08:00', '2026-05-01T00:00:00Z']

const ask = async (items: unknown) => {
  openCommentServer(() => ({ data: { items } }))
  const result = await fetchOwnReview('r1')
  // Folds the three outcomes into one value, so that every case fits one table row.
  return result.ok ? (result.data?.commentId ?? null) : result.error.message
}
afterEach(() => vi.unstubAllGlobals())

it.each<[string, unknown, string | null]>([
  ['the latest', [review('a', MARCH), review('b', APRIL), review('c', MARCH)], 'b'],
  ['the later one of two at the same time', [review('a', APRIL), review('b', '2026-04-01T00:00:00Z')], 'b'],
  ['only what others can see', [review('a', MARCH), review('b', MAY, { state: 'hidden', body: null })], 'a'],
  [
    'none for another drama, nor a plain comment',
    [review('a', MARCH, { releaseId: 'r2' }), review('b', MAY, { kind: 'basic' })],
    null,
  ],
  ['none without a list', null, '我的剧评数据格式不合法'],
  ['none that names its viewer', [review('a', MARCH), { viewerId: 'u1' }], '我的剧评数据不完整'],
  ['none with six stars', [review('a', MARCH, { rating: 6 })], '我的剧评数据不完整'],
  ['none without a text', [review('a', MARCH, { body: ' ' })], '我的剧评数据不完整'],
])('finds %s', async (_name, items, found) => {
  expect(await ask(items)).toBe(found)
})
