// @vitest-environment node
import { expect, it } from 'vitest'
import { decodeCollectionPage } from '@/features/consume/content/collection-page'
import type { CodedResult, CursorPage } from '@/features/consume/content/cursor-page'
import { decodeHistoryPage } from '@/features/me/activity/history'
import { decodeMyCommentsPage } from '@/features/me/activity/my-comments'
import { openBackEnd } from '../../tests/support/back-end'

/**
 * Signs one person in and gives back helpers that all send that person's token. Pages pass through
 * the app's own decoders, so a reply that the app couldn't read fails the test as well.
 */
async function openLists(name: string) {
  const { ask, signInAs } = openBackEnd()
  const { accessToken } = await signInAs(name)
  const call = (method: string, path: string, body?: object) =>
    ask(method, path, body, { Authorization: `Bearer ${accessToken}` })
  async function readPage<Item>(
    path: string,
    decode: (value: unknown, cursor?: string | null) => CodedResult<CursorPage<Item>>,
    cursor = '',
  ): Promise<CursorPage<Item>> {
    // The cursor is added with an ampersand, so a path handed in needs a query already. History
    // cursors contain spaces and colons, hence the encoding.
    const page = decode(await call('GET', `${path}&cursor=${encodeURIComponent(cursor)}`), cursor)
    // A page that can't be decoded ends the test with the decoder's message, instead of looking
    // like an empty list.
    if (!page.ok) throw new Error(page.message)
    return page.data
  }
  // Calls itself with each next cursor until there is none, and joins the pages in the order they
  // came.
  const readAll = async <Item>(...[path, decode, cursor]: Parameters<typeof readPage<Item>>): Promise<Item[]> => {
    const { items, nextCursor } = await readPage(path, decode, cursor)
    return nextCursor ? [...items, ...(await readAll(path, decode, nextCursor))] : items
  }
  const history = (cursor?: string) => readPage('/api/v1/history?limit=20', decodeHistoryPage, cursor)
  // Shared by the calls of one helper, so each report carries a higher number than the one before.
  let sequence = 0
  const watch = (releaseId: string, position = 9) =>
    call('POST', '/api/v1/reading-progress', {
      release_id: releaseId,
      component_id: `${releaseId}-e1`,
      position,
      client_sequence: ++sequence,
      playback_session_id: 'p',
      client_event_id: 'e',
    })
  return { call, history, watch, readAll }
}

it('has long lists of somebody who watches and says a lot, also of works that are gone', async () => {
  const { readAll } = await openLists('heqingshan')
  const watched = await readAll('/api/v1/history?limit=20', decodeHistoryPage)
  expect(watched.length).toBeGreaterThanOrEqual(58)
  // The first ten characters of an ISO time are its day.
  expect(new Set(watched.map(({ updatedAt }) => updatedAt.slice(0, 10))).size).toBeGreaterThan(5)
  // Four is all that describeResource can tell: available, deleted, private and unavailable.
  expect(new Set(watched.map(({ resource }) => resource.availability)).size).toBe(4)
  // This is the place of an older reader, which names no single chapter.
  expect(watched.some(({ componentId }) => componentId === 'novel')).toBe(true)
  for (const kind of ['likes', 'favorites']) {
    expect((await readAll(`/api/v1/${kind}?limit=20`, decodeCollectionPage)).length).toBeGreaterThan(15)
  }
  const reviews = await readAll('/api/v1/comments/mine?limit=20&category=review', decodeMyCommentsPage)
  const comments = await readAll('/api/v1/comments/mine?limit=20&category=comment', decodeMyCommentsPage)
  const states = [...reviews, ...comments].map(({ state }) => state)
  expect(new Set(states)).toEqual(new Set(['visible', 'hidden', 'deleted']))
  expect(new Set(comments.map(({ category }) => category))).toEqual(new Set(['comment', 'reply']))
})

it('brings what is watched again to the top, and never on a later page', async () => {
  const { history, watch } = await openLists('heqingshan')
  const first = await history()
  // One work is taken from the first page and one from the second, to see both move up.
  const again = first.items[5]?.releaseId ?? ''
  const later = (await history(first.nextCursor ?? '')).items[3]?.releaseId ?? ''
  await watch(again)
  await watch(later)
  const [top, second] = (await history()).items
  // The work reported last comes first, and the position is the one that watch sends by default.
  expect([top?.releaseId, second?.releaseId, top?.lastPosition]).toEqual([later, again, 9])
  // The old cursor still marks the end of the first page as it was. The work watched again now has
  // a newer cursor than that, so it drops out of what follows.
  const next = await history(first.nextCursor ?? '')
  expect(next.items.map(({ releaseId }) => releaseId)).not.toContain(later)
})

it('clears the history once for each request, and keeps the place in every work', async () => {
  const { call, history, watch } = await openLists('linwan')
  await watch('drama-umbrella')
  await watch('promo-rain')
  await watch('drama-ferryman')
  // Three works were reported, but the trailer isn't listed. That is also why the receipt below
  // counts two.
  expect((await history()).items.map(({ releaseId }) => releaseId)).toEqual(['drama-ferryman', 'drama-umbrella'])
  const clear = () => call('POST', '/api/v1/history/clear', { reason: 'wish', idempotencyKey: 'only-once' })
  expect(await clear()).toMatchObject({ deletedCount: 2, deduplicated: false })
  expect((await history()).total).toBe(0)
  await watch('drama-ferryman', 12)
  // The same key brings back the first receipt and clears nothing more, so what was watched in
  // between stays in the list.
  expect(await clear()).toMatchObject({ deletedCount: 2, deduplicated: true })
  expect((await history()).items).toMatchObject([{ releaseId: 'drama-ferryman', lastPosition: 12 }])
  // Clearing only hides entries up to a revision. The stored progress is untouched, so the
  // position is still there.
  expect(await call('GET', '/api/v1/reading-progress?release_id=drama-umbrella')).toMatchObject({
    data: { lastPosition: 9 },
  })
})
