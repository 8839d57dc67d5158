/*
 * Plays a reader and a server around the opener to check when a story opened from its notification
 * is written as read. A test opens the story, runs the confirmations left in the shared
 * pendingManuscriptReads map as the reader would, and then counts POST requests or looks at the
 * toast. What the routes answer depends on the server variable, so a test alters it before the
 * step that sends the request.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { pendingManuscriptReads } from '@/features/consume/reader/page/manuscript-read'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { openAccountApp, signInAs, signOut, type AccountApp } from '../../../../tests/support/account-app'
import type { NotificationItem } from '../inbox/inbox-records'
import { knownReads } from '../inbox/known-reads'
import { fetchAllNotifications } from '../inbox/notification-feed'
import { createManuscriptNotificationOpener } from './manuscript-opener'

const READ_AT = '2026-12-24T12:00:00Z'
const story: NotificationItem = {
  notificationId: 'n',
  cursor: 1,
  kind: 'creation',
  deepLinkKind: 'novel',
  resourceRef: 'novel-1',
  payload: {},
  readAt: null,
}
const target = (unread = true) => ({
  ok: true as const,
  routePath: 'pages/consume/novel-read-content',
  params: { novelId: 'novel-1' },
  manuscript: { unread },
})

let app: AccountApp
/**
 * With refusal set, the write answers 500; with tells false, the list does. A successful write
 * leaves readAt here as it was, so a test sets it when the list should report the story as read.
 */
let server: { readAt: string | null; refusal?: string; tells: boolean }
let opened: string[]
beforeEach(() => {
  server = { readAt: null, tells: true }
  opened = []
  app = openAccountApp({
    '/api/v1/notifications/n/read': () => {
      if (server.refusal) return { status: 500, error: server.refusal }
      return { data: { notificationId: 'n', readAt: READ_AT } }
    },
    '/api/v1/notifications': () =>
      server.tells
        ? { data: { items: [{ ...story, readAt: server.readAt }], nextCursor: null } }
        : { status: 500, error: 'boom' },
  })
  signInAs('linwan')
  getAccountState().login('linwan')
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    if (call.kind !== 'back') opened.push(call.url)
    return { ok: true }
  })
})
afterEach(() => {
  messages.hideToast()
  app.close()
})

/** What the reader does once the text is on the screen. */
function showManuscript(): void {
  // Each entry is removed before it is confirmed, so a second call finds nothing to confirm again.
  for (const [id, { confirm }] of Array.from(pendingManuscriptReads)) {
    pendingManuscriptReads.delete(id)
    confirm()
  }
}
const writes = () => app.sent.filter(({ method }) => method === 'POST').length
const settle = () => new Promise((resolve) => setTimeout(resolve, 20))

it('counts a story as read when the reader has shown it, not before', async () => {
  const opener = createManuscriptNotificationOpener()
  // The second call finds the opening still under way: it returns true but navigates nowhere,
  // hence one address in opened.
  expect([opener.open(target(), 'n'), opener.open(target(), 'n')]).toEqual([true, true])
  await settle()
  expect([opened.length, opened[0], writes()]).toEqual([
    1,
    expect.stringMatching(/novel-read-content\?novelId=novel-1&storyPreview=1&notificationManuscriptRead=./),
    0,
  ])
  showManuscript()
  await settle()
  expect([writes(), knownReads.readNotification(story).readAt]).toEqual([1, READ_AT])
  // Ends the first opening. Without it the next open would return true and add no address. A story
  // that is already read gets no id, so nothing is left pending.
  opener.pageShown()
  opener.open(target(false), 'n')
  const reader = '/pages/consume/novel-read-content?novelId=novel-1&storyPreview=1'
  expect([opened[1], pendingManuscriptReads.size]).toEqual([reader, 0])
})

// A time in the list settles the matter without a toast, a null time means unsaved, and a failing
// list leaves the outcome unknown.
it.each<[string, Partial<typeof server>, string | undefined]>([
  ['has heard of it', { readAt: READ_AT }, undefined],
  ['has not', {}, '已读状态未保存，可再次打开文稿重试'],
  ['can not be asked', { tells: false }, '已读状态待确认，请稍后再打开文稿'],
])('asks after a lost answer whether the server %s, and tells it when the list is back', async (_name, more, toast) => {
  Object.assign(server, { refusal: 'boom' }, more)
  const opener = createManuscriptNotificationOpener()
  opener.open(target(), 'n')
  // While the page is hidden the toast is held back, so there is none until pageShown runs it.
  opener.pageHidden()
  showManuscript()
  await settle()
  expect(messages.state.toast).toBeUndefined()
  opener.pageShown()
  expect(messages.state.toast?.text).toBe(toast)
})

it('asks for a story that was told long ago by itself: the list knows only how it was then', async () => {
  // Together with the story these have cursors 1 to 1101, so slicing at afterCursor starts right
  // behind that cursor: afterCursor 0 with limit 1 gives the story alone.
  const others = Array.from({ length: 1100 }, (_, index) => ({
    ...story,
    notificationId: `o${index}`,
    cursor: index + 2,
  }))
  // Kept so that requests without a limit, such as the write, still reach the routes set up above.
  const answer = fetch
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    const { searchParams: query } = new URL(url)
    const after = Number(query.get('afterCursor'))
    const all = [{ ...story, readAt: server.readAt }, ...others]
    const items = all.slice(after, after + Number(query.get('limit')))
    const nextCursor = after + items.length < all.length ? after + items.length : null
    return query.has('limit') ? Response.json({ data: { items, nextCursor } }) : answer(url, request)
  })
  // Reads the list while the story is still unread, so a copy from this moment lacks the time set
  // on the next line.
  await fetchAllNotifications()
  Object.assign(server, { refusal: 'boom', readAt: READ_AT })
  createManuscriptNotificationOpener().open(target(), 'n')
  showManuscript()
  await vi.waitFor(() => expect(knownReads.readNotification(story).readAt).toBe(READ_AT))
  expect(messages.state.toast).toBeUndefined()
})

it('does not write again what the server turns out to know', async () => {
  Object.assign(server, { refusal: 'boom', tells: false })
  const opener = createManuscriptNotificationOpener()
  opener.open(target(), 'n')
  showManuscript()
  await settle()
  opener.pageShown()
  // The first try left the id unsettled. The second asks the list first, finds the time and
  // returns before sending another POST.
  Object.assign(server, { tells: true, readAt: READ_AT })
  opener.open(target(), 'n')
  showManuscript()
  await settle()
  expect(writes()).toBe(1)
})

it('drops what the reader has not taken when the list is back, or somebody else signs in', async () => {
  const opener = createManuscriptNotificationOpener()
  opener.open(target(), 'n')
  // Taken out before pageShown empties the map, to show that a confirmation still held after
  // signing out writes nothing.
  const [pending] = pendingManuscriptReads.values()
  opener.pageShown()
  expect(pendingManuscriptReads.size).toBe(0)
  signOut()
  pending?.confirm()
  await settle()
  expect(writes()).toBe(0)
})
