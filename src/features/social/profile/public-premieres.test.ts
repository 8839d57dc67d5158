/*
 * Checks which replies the premiere reader accepts and how the list joins two pages. The first
 * group stubs the global fetch, so the request runs through the real API client and schema. The
 * second hands the list a reader of its own and needs no network.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createPublicPremiereList, fetchPublicPremieres, type PublicPremierePage } from './public-premieres'

const NOW = '2026-12-24T12:00:00Z'
/**
 * Ended, so a replay id is allowed. The extra field more is unknown to the schema and must not
 * make the page fail.
 */
const item = { premiereId: 'p1', title: '雨夜', state: 'ended', startsAt: NOW, replayReleaseId: 'r1', more: 1 }
const page = { serverNow: NOW, items: [item], hasMore: false, nextCursor: null }
const cursor = { afterStartsAt: NOW, afterPremiereId: 'p1' }

afterEach(() => void vi.unstubAllGlobals())

// The rows marked false break one rule each: a next page needs a cursor, a last page needs an
// explicit null, a live premiere has no replay, and 51 items exceed the limit of 50.
it.each<[string, object, boolean]>([
  ['a last page', page, true],
  ['a page before others', { ...page, hasMore: true, nextCursor: cursor }, true],
  ['a page that names no next one', { ...page, hasMore: true }, false],
  ['a last page without its end', { ...page, nextCursor: undefined }, false],
  ['a replay of what is still on', { ...page, items: [{ ...item, state: 'live' }] }, false],
  ['more than there may be', { ...page, items: Array.from({ length: 51 }, () => item) }, false],
])('reads %s as it should', async (_name, reply, ok) => {
  vi.stubGlobal('fetch', async () => Response.json(reply))
  const result = await fetchPublicPremieres('u1', null)
  // An accepted reply compares true with true; a refused one compares its message with the
  // expected text.
  expect(result.ok || result.message).toBe(ok || '公开首映数据暂不可用')
})

it('lists a premiere once that moved to the next page, as it is now', async () => {
  const first: PublicPremierePage = {
    serverNow: NOW,
    items: [premiere('a'), premiere('b')],
    hasMore: true,
    nextCursor: cursor,
  }
  // Premiere b comes again with a new title. It must keep its second place and take the later
  // title.
  const last: PublicPremierePage = {
    serverNow: NOW,
    items: [premiere('b', '新的标题'), premiere('c')],
    hasMore: false,
    nextCursor: null,
  }
  const list = createPublicPremiereList(async (_id, from) => ({ ok: true, data: from ? last : first }))
  list.reset('u1')
  await list.load()
  await list.load(true)
  expect(list.state.value.items.map(({ premiereId, title }) => [premiereId, title])).toEqual([
    ['a', '雨夜'],
    ['b', '新的标题'],
    ['c', '雨夜'],
  ])
})
const premiere = (premiereId: string, title = '雨夜') => ({
  premiereId,
  title,
  startsAt: NOW,
  replayReleaseId: null,
  state: 'scheduled' as const,
})
