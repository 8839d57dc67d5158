/*
 * Runs searchProfiles against the fake server of the feed app, first with queries it accepts or
 * turns down, then with replies it must not let through. The tests share app and reply: the answer
 * registered before each test hands out whatever reply holds when it is called, so a test sets
 * reply before it searches. Timers are faked, and search() moves the clock on while the request is
 * pending.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp } from '../../../../tests/support/home-page'
import { searchProfiles, type ProfileSearchQuery } from './profile-search'

const person = { userId: 'u1', publicUserId: '123456789', displayName: '林晚', bio: '', tags: [], avatarUrl: null }
const found = (items: unknown) => ({ items, nextCursor: null, asOf: '2026-11-02T08:00:00+08:00' })

let app: FeedApp
let reply: object
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.answers['GET /api/v1/profiles/search'] = () => ({ data: reply })
})
afterEach(() => {
  app.close()
  vi.useRealTimers()
})

async function search(query: ProfileSearchQuery) {
  // Kept and not awaited yet: an await here would stop the test before the clock is moved on.
  const searching = searchProfiles(query)
  await vi.advanceTimersByTimeAsync(1000)
  return searching
}

// A row with a message must fail before a request goes out. In the first row the blank query
// counts as absent, and the tag is sent trimmed.
it.each<[ProfileSearchQuery, string | undefined]>([
  [{ query: ' ', tag: ' 悬疑 ' }, undefined],
  [{ query: '林', tag: '悬疑' }, '必须且只能提供查询词或标签'],
  [{ query: ' ' }, '必须且只能提供查询词或标签'],
  [{ query: '林', cursor: '' }, '游标无效'],
  [{ query: '林', limit: 2.5 }, '分页数量必须是 1 到 100 的整数'],
  [{ query: '林', limit: 101 }, '分页数量必须是 1 到 100 的整数'],
])('asks for %j only when that makes sense', async (query, message) => {
  reply = found([person])
  const result = await search(query)
  expect(result).toMatchObject(message ? { kind: 'invalid', message } : { ok: true, data: { items: [person] } })
  // The trimmed query is '' in the accepted case, so this also shows that an empty q does not
  // reach the server.
  expect(app.server.calls.map((call) => call.query)).toEqual(message ? [] : [{ tag: '悬疑' }])
})

// The first row has no nextCursor at all, and that is refused like a wrong type. In the third row
// the first person is right and the second is not, so the message names items[1] and the whole
// page is lost.
it.each<[object, string]>([
  [{ items: [] }, 'profile search nextCursor must be a string or null'],
  [{ ...found([]), asOf: '2026-11-02T08:00:00' }, 'profile search asOf must include a timezone'],
  [found([person, { ...person, publicUserId: '1' }]), 'items[1].publicUserId must be a nine-digit Tavlo号'],
  [found([{ ...person, tags: [''] }]), 'items[0].tags must be a non-empty string array'],
  [found([{ ...person, avatarUrl: 'ftp://a.b/c' }]), 'items[0].avatarUrl must be an HTTP(S) URL or null'],
])('takes no page with a wrong entry: %#', async (page, message) => {
  reply = page
  expect(await search({ query: '林' })).toMatchObject({ ok: false, kind: 'decode', message })
})
