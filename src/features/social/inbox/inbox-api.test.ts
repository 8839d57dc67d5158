/*
 * Checks what the inbox accepts from the server and what it makes of it. The first tests give
 * pages straight to the decoders, which refuse a whole page for one bad item. The next ones send
 * requests to a made-up server whose answer is set in `reply`. The last ones read the notification
 * feed through fetchers of their own and record the cursors asked for; the feed is remembered
 * between calls, so the order of the reads within a test matters.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import {
  fetchMessages,
  markConversationRead,
  redeemWatchPartyInvite,
  sendMessage,
  type OutgoingMessage,
} from './inbox-api'
import { decodeConversationPage, decodeMessagePage, decodeNotificationPage } from './inbox-pages'
import { inboxFailure } from './inbox-result'
import {
  emptyNotificationFeed,
  fetchAllNotifications,
  forgetNotifications,
  mergeNotificationPage,
} from './notification-feed'
import { conversationReadBus } from './read-confirmations'

const AT = '2026-12-24T12:00:00Z'
/**
 * Sequence 10 read through 7 leaves room for 3 unread, just what is claimed here. One more is
 * already too many.
 */
const conversation = (id: string, more = {}) => ({
  conversationId: id,
  participantIds: ['me', 'you'],
  folded: false,
  lastSequence: 10,
  readThroughSequence: 7,
  unreadCount: 3,
  ...more,
})
const conversations = (item: object, folder: object = { count: 0, items: [] }) => ({
  items: [conversation('c1'), item],
  strangerFolder: folder,
})

// Each item stands behind a valid `c1`, so a refusal shows that one bad row costs the whole page.
// The third person is refused because `she` is not among the participants `me` and `you`.
it.each<[string, object, string | null]>([
  ['a plain row', conversation('c2'), null],
  ['more unread than there are', conversation('c2', { unreadCount: 4 }), 'conversation_page_invalid_item'],
  ['a talk of three', conversation('c2', { participantIds: ['me', 'you', 'she'] }), null],
  ['the same conversation', conversation('c1'), 'conversation_page_invalid_item'],
  ['a message without a kind', conversation('c2', { latestMessage: {} }), 'conversation_page_invalid_item'],
  [
    'a third person',
    conversation('c2', { peer: { userId: 'she', displayName: '她', avatarUrl: null } }),
    'conversation_page_invalid_item',
  ],
])('takes a list of conversations whole or not at all: %s', (_name, item, reason) => {
  expect(decodeConversationPage(conversations(item))).toMatchObject(reason ? { reason } : { ok: true })
})

// In turn: a conversation that is in the main list already, a count of 2 with one item, and a
// folder without a count.
it.each([
  [{ count: 1, items: [conversation('c1')] }, 'conversation_page_invalid_stranger_item'],
  [{ count: 2, items: [conversation('c3')] }, 'conversation_page_stranger_count_mismatch'],
  [{ items: [] }, 'conversation_page_invalid_stranger_folder'],
])('holds the strangers to their number: %j', (folder, reason) => {
  expect(decodeConversationPage(conversations(conversation('c2'), folder))).toEqual({ ok: false, reason })
})

const notice = (cursor: number, more = {}) => ({
  notificationId: `n${cursor}`,
  kind: 'system',
  cursor,
  deepLinkKind: 'none',
  resourceRef: null,
  payload: {},
  ...more,
})
// The next cursor must be that of the last item: 5 passes after 3 and 5, and 4 doesn't. Gaps
// between cursors are fine. A missing next cursor is an error, while null means the end.
it.each([
  [{ items: [notice(3), notice(5)], nextCursor: 5 }, null],
  [{ items: [notice(3), notice(5)], nextCursor: 4 }, 'notification_page_cursor_mismatch'],
  [{ items: [notice(0)], nextCursor: null }, 'notification_page_invalid_item'],
  [{ items: [notice(1, { payload: [] })], nextCursor: null }, 'notification_page_invalid_item'],
  [{ items: [] }, 'notification_page_invalid_cursor'],
])('reads notifications in their order: %j', (page, reason) => {
  expect(decodeNotificationPage(page, 0)).toMatchObject(reason ? { reason } : { ok: true })
})

const message = (sequence: number, more = {}) => ({
  messageId: `m${sequence}`,
  conversationId: 'c',
  sequence,
  senderId: 'you',
  createdAt: AT,
  kind: 'text',
  text: '下雨了',
  mediaId: null,
  resourceRef: null,
  inviteCapabilityId: null,
  ...more,
})
const invite = { kind: 'watch_party_invite', text: null, inviteCapabilityId: 'i' }
// The page is read from sequence 4, so it must begin with 5. Beginning with 6 would hide a message
// that was never fetched.
it.each([
  [[message(5), message(6, { ...invite, resourceRef: 'watch_party_invite:i' })], null],
  [[message(6)], 'message_page_invalid_item'],
  [[message(5, { conversationId: 'd' })], 'message_page_invalid_item'],
])('reads messages without a gap: %j', (items, reason) => {
  expect(decodeMessagePage({ items, nextCursor: null }, 'c', 4)).toMatchObject(reason ? { reason } : { ok: true })
})

it('lets nobody accept an invitation that names another one', () => {
  // The reference names `j` and the capability `i`. The page still counts, but the message becomes
  // plain text, so there is no invitation left to accept.
  const items = [message(5, { ...invite, resourceRef: 'watch_party_invite:j' })]
  expect(decodeMessagePage({ items, nextCursor: null }, 'c', 4)).toMatchObject({
    data: { items: [{ kind: 'text', text: '当前版本暂不支持查看' }] },
  })
})

let app: AccountApp
let reply: { data?: unknown; status?: number; error?: string }
beforeEach(() => {
  // Looks up `reply` at the time of the request, so a test sets it before each call.
  const answer = () => reply
  app = openAccountApp({
    '/api/v1/messages': answer,
    '/api/v1/messages/read': answer,
    '/api/v1/messages/m/watch-party-invite/redeem': answer,
  })
  signInAs('chenmo')
  getAccountState().login('chenmo')
})
afterEach(() => app.close())

/**
 * The spaces around the id and the text are there on purpose; the request must go out without
 * them.
 */
const text: OutgoingMessage = { conversationId: ' c ', clientMessageId: 'k', kind: 'text', text: ' 你好 ' }
const receipt = { messageId: 'm', conversationId: 'c', clientMessageId: 'k', sequence: 4, createdAt: AT }
// A receipt for another client id proves nothing about this message, so it can be retried, as
// after a 500. A 403 is final.
it.each<[object, object]>([
  [{ data: receipt }, { ok: true, data: { sequence: 4, serverConfirmed: true } }],
  [{ data: { ...receipt, clientMessageId: 'other' } }, { message: 'message_ack_invalid', retryable: true }],
  [
    { status: 403, error: 'dm_forbidden' },
    { kind: 'forbidden', retryable: false },
  ],
  [
    { status: 400, error: 'INVALID_TEXT' },
    { kind: 'invalid', message: '消息请求不合法' },
  ],
  [
    { status: 500, error: 'boom' },
    { kind: 'unknown', message: '发送结果未知，请回查后重试', retryable: true },
  ],
])('knows what became of a message: %j', async (answer, expected) => {
  reply = answer
  expect(await sendMessage(text)).toMatchObject(expected)
  // The body is the same whatever the answer is, and `mediaId` goes along as null.
  expect(app.bodyOf('/api/v1/messages')).toEqual({
    conversationId: 'c',
    clientMessageId: 'k',
    kind: 'text',
    text: '你好',
    mediaId: null,
  })
})

it('sends nothing that makes no sense', async () => {
  // An invitation that also carries text. It is refused before a request is made, like the limit
  // of 101 below.
  const bad = { ...text, kind: 'watch_party_invite' as const, inviteCapabilityId: 'i' }
  expect(await sendMessage(bad)).toMatchObject({ message: '共看邀请只能包含服务端邀请能力标识' })
  expect(await fetchMessages({ conversationId: 'c', limit: 101 })).toMatchObject({ kind: 'invalid' })
  expect(app.sent).toEqual([])
})

it('never takes an answer that tells the secret of a room', async () => {
  const party = {
    partyId: 'p',
    releaseId: 'r',
    hostId: 'h',
    state: 'open',
    lastSequence: 0,
    position: 0,
    playbackState: 'paused',
    readyMemberIds: [],
    readyState: 'waiting',
  }
  reply = { data: party }
  // Of the whole party just its id is passed on.
  expect(await redeemWatchPartyInvite('m')).toEqual({ ok: true, data: { partyId: 'p' } })
  // One field more, the capability, and the answer is refused rather than trimmed.
  reply = { data: { ...party, capability: 's' } }
  expect(await redeemWatchPartyInvite('m')).toMatchObject({ ok: false })
})

it('tells of a confirmed read, unless somebody else is signed in by then', async () => {
  const heard: unknown[] = []
  const stop = conversationReadBus.subscribe((_key, read) => heard.push(read.throughSequence))
  const mark = { conversationId: 'c', throughSequence: 4 }
  // The mark asks for 4 and the server confirms 6. Listeners must hear the server's number.
  reply = { data: { ...mark, throughSequence: 6, unreadCount: 0 } }
  await markConversationRead(mark)
  // Still under way when linwan signs in. Its answer belongs to chenmo, so `heard` keeps a single
  // entry.
  const marking = markConversationRead(mark)
  getAccountState().login('linwan')
  await marking
  stop()
  expect(heard).toEqual([6])
})

/**
 * Builds pages with the real decoder, so a mistake in the test data throws here instead of passing
 * for a result.
 */
const pageOf = (items: object[], nextCursor: number | null) => {
  const page = decodeNotificationPage({ items, nextCursor }, 0)
  if (!page.ok) throw new Error(page.reason)
  return page
}
it('reads all notifications, and stops where nothing moves', async () => {
  const pages = [pageOf([notice(1), notice(2)], 2), pageOf([notice(3)], null)]
  const all = await fetchAllNotifications(async ({ afterCursor }) => pages[afterCursor ? 1 : 0] ?? pageOf([], null))
  expect(all).toMatchObject({ data: { cursor: 3, items: [{ cursor: 1 }, { cursor: 2 }, { cursor: 3 }] } })
  // An empty page whose next cursor is still 0 would be asked for forever, so the reading ends
  // with an error.
  const stuck = await fetchAllNotifications(async () => pageOf([], 0))
  expect(stuck).toMatchObject({ message: '通知游标没有前进，请重试' })
  expect(await fetchAllNotifications(undefined, 0)).toMatchObject({ message: '通知数量超过单次安全补拉上限，请重试' })
})

it('reads twelve thousand notifications from where it was, and only the newest anew', async () => {
  const told = Array.from({ length: 12_000 }, (_, index) => notice(index + 1, { readAt: null as string | null }))
  const asked: number[] = []
  let isBroken = true
  const read = async () => {
    asked.length = 0
    const all = await fetchAllNotifications(async ({ afterCursor, limit }) => {
      // Fails before the cursor is noted, so `asked` lists just the requests that were answered.
      if (isBroken && afterCursor === 11_500) return inboxFailure('unknown', '坏了', true)
      asked.push(afterCursor)
      const end = afterCursor + limit
      return pageOf(told.slice(afterCursor, end), end < told.length ? end : null)
    })
    return all.ok ? all.data.items : []
  }
  await read()
  isBroken = false
  // The first read broke off at 11,500. The second goes on from there, less the newest 1,000,
  // which are read anew: 11,500 - 1,000 = 10,500.
  expect([(await read()).length, asked[0]]).toEqual([12_000, 10_500])
  Object.assign(told[11_999] ?? {}, { readAt: AT })
  // The last notification lies within that newest 1,000, so its new `readAt` is seen. Ten requests
  // of 100 cover the stretch from 11,000 to 12,000.
  expect([(await read()).at(-1)?.readAt, asked.length]).toEqual([AT, 10])
  forgetNotifications()
  // With nothing remembered, the reading starts at 0 again. The same goes for another account
  // below.
  expect([(await read()).length, asked[0]]).toEqual([12_000, 0])
  getAccountState().login('linwan')
  expect([(await read()).length, asked[0]]).toEqual([12_000, 0])
})

it('reads many notifications once when two looks overlap, and loses none of them to looks that fail', async () => {
  const told = Array.from({ length: 3000 }, (_, index) => notice(index + 1))
  const asked: number[] = []
  let other: Promise<unknown> | undefined
  const read = (pagesUntilFailure = Infinity) => {
    let pages = 0
    return fetchAllNotifications(async ({ afterCursor }) => {
      if (pages === pagesUntilFailure) return inboxFailure('unknown', '坏了', true)
      pages += 1
      asked.push(afterCursor)
      // Starts the second look while the first is at 500. The assignment happens once, so the
      // second look doesn't start a third.
      if (afterCursor === 500) other ??= read()
      const end = afterCursor + 100
      return pageOf(told.slice(afterCursor, end), end < told.length ? end : null)
    })
  }
  await read()
  await other
  // Until there turned out to be so many, both were reading.
  expect(asked.filter((cursor) => cursor >= 1000 && cursor < 2000)).toHaveLength(10)
  // Each of these gets one page and then fails.
  await read(1)
  await read(1)
  // Both start at 3,000 - 1,000 = 2,000. Had the first failure cut the feed down to the page it
  // got, the second would have started lower.
  expect(asked.slice(-2)).toEqual([2000, 2000])
})

it('takes a notification twice only if it is the same', () => {
  const first = mergeNotificationPage(emptyNotificationFeed(), pageOf([notice(1), notice(2)], 2).data)
  if (!first.ok) throw new Error(first.message)
  // Notification 2 is in both pages unchanged and ends up in the feed once.
  expect(mergeNotificationPage(first.data, pageOf([notice(2), notice(3)], 3).data)).toMatchObject({
    data: { items: [{ cursor: 1 }, { cursor: 2 }, { cursor: 3 }] },
  })
  // The same cursor and id with another payload is a contradiction, so the merge fails instead of
  // choosing one of them.
  const changed = pageOf([notice(2, { payload: { title: '新' } })], 2).data
  expect(mergeNotificationPage(first.data, changed)).toMatchObject({ reason: 'notification_mutated' })
})
