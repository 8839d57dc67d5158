/*
 * Exercises the sync controller together with the hub's counting and phases and the marks of what
 * was read, without a server. Lists come from stubbed fetches. Where the order of answers matters,
 * the test holds a promise open and settles it by hand, then compares the controller's snapshot
 * with what should be on screen at that moment. A wait on a timer between two steps lets an answer
 * that has just been settled run through the controller.
 */
import { expect, it, vi } from 'vitest'
import { EMPTY_HUB, inboxHubPhase, inboxUnreadTotal } from './inbox-hub'
import type { ConversationPage } from './inbox-pages'
import type { ConversationSummary, NotificationItem } from './inbox-records'
import { inboxFailure, type InboxResult } from './inbox-result'
import { createInboxSyncController } from './inbox-sync'
import { createKnownReads } from './known-reads'

/**
 * The read mark is derived from the unread count: 3 unread of 10 gives 7. Marks that a test sets
 * can then lower the count, since a mark of 9 leaves 10 - 9 = 1.
 */
const row = (conversationId: string, unreadCount: number): ConversationSummary => ({
  conversationId,
  participantIds: ['me', 'you'],
  folded: false,
  lastSequence: 10,
  readThroughSequence: 10 - unreadCount,
  unreadCount,
})
/**
 * A notice without a second argument has an undefined readAt, which is not the same as null: null
 * alone counts as unread.
 */
const notice = (notificationId: string, readAt?: string | null): NotificationItem => ({
  notificationId,
  kind: 'system',
  cursor: 1,
  deepLinkKind: 'none',
  resourceRef: null,
  payload: {},
  readAt,
})
const page = (...items: ConversationSummary[]): InboxResult<ConversationPage> => ({
  ok: true,
  data: { items, strangerCount: 0, strangerItems: [] },
})
const hub = { ...EMPTY_HUB, loaded: true, conversations: [row('a', 3), row('b', 0)] }

it('counts what is unread', () => {
  const notifications = [notice('1', null), notice('2', 'then'), notice('3')]
  // Conversation "a" gives 3 and notice "1" gives 1. The notice with a time, the one with an
  // undefined readAt and the 3 of the stranger add nothing.
  expect(inboxUnreadTotal({ ...hub, notifications, strangerConversations: [row('a', 3)] })).toBe(4)
})

// An empty hub that was loaded is "empty" while nothing is under way, and "loading" again during a
// refresh. Rows that are there outweigh both an error and a refresh.
it.each([
  [EMPTY_HUB, false, 'loading'],
  [{ ...EMPTY_HUB, conversationError: '坏了' }, false, 'error'],
  [{ ...EMPTY_HUB, loaded: true }, false, 'empty'],
  [{ ...EMPTY_HUB, loaded: true }, true, 'loading'],
  [{ ...hub, conversationError: '坏了' }, true, 'ready'],
])('tells how far the lists are: %#', (snapshot, isLoading, phase) => {
  expect(inboxHubPhase(snapshot, isLoading)).toBe(phase)
})

it('draws every list through what was read, and never raises a number again', () => {
  let account = 'me'
  const reads = createKnownReads(() => account)
  reads.see('a', 9)
  // Marks only rise, so 8 after 9 changes nothing and 1 message stays unread.
  reads.see('a', 8)
  expect(inboxUnreadTotal(reads.apply(hub))).toBe(1)
  expect(reads.unconfirmed()).toEqual([{ conversationId: 'a', throughSequence: 9 }])
  // A mark beyond the conversation is held to its last sequence, 10, so the count ends at 0 and
  // not below. As 9 is no longer above what was confirmed, nothing is left to tell the server.
  reads.confirm('a', 99)
  expect([inboxUnreadTotal(reads.apply(hub)), reads.unconfirmed()]).toEqual([0, []])
  // Marks belong to one account: the next call finds another key, clears them, and the hub's own 3
  // shows again.
  account = 'you'
  expect(inboxUnreadTotal(reads.apply(hub))).toBe(3)
})

/**
 * A promise that the test settles itself. The executor runs during construction, so answer is
 * assigned before it is returned.
 */
function later<T>() {
  let answer!: (value: T) => void
  const promise = new Promise<T>((resolve) => (answer = resolve))
  return { promise, answer }
}

it('has each list as soon as it comes, joins refreshes, and drops what was read for somebody else', async () => {
  let account = 'me'
  const slow = later<InboxResult<{ items: NotificationItem[] }>>()
  let asked = 0
  const sync = createInboxSyncController({
    readAccountKey: () => account,
    async fetchConversations() {
      asked += 1
      return page(row('a', 3))
    },
    fetchNotifications: () => slow.promise,
  })
  // The second call comes within the second in which a refresh is shared, so both wait for one
  // reading and the conversations are asked for once.
  const refreshing = Promise.all([sync.refresh(), sync.refresh('manual')])
  // A timer fires after the pending promise callbacks, so the conversations are taken in by now
  // while the notifications are still awaited.
  await new Promise((resolve) => setTimeout(resolve))
  expect([asked, sync.snapshot().hub.conversations.length, sync.snapshot().refreshing]).toEqual([1, 1, true])
  // The account changes while the notifications are under way. Their answer makes the controller
  // notice the new key and start over from an empty state, so neither the late notice nor the
  // conversation already shown is carried over.
  account = 'you'
  slow.answer({ ok: true, data: { items: [notice('1', null)] } })
  await refreshing
  expect(sync.snapshot()).toEqual({ accountKey: 'you', authed: true, hub: EMPTY_HUB, refreshing: false })
})

it('keeps the rows of a list that could not be read', async () => {
  const answers: InboxResult<ConversationPage>[] = [page(row('a', 3)), inboxFailure('unknown', '坏了', true)]
  const sync = createInboxSyncController({
    readAccountKey: () => 'me',
    fetchConversations: async () => answers.shift() ?? page(),
    fetchNotifications: async () => ({ ok: true, data: { items: [] } }),
  })
  await sync.refresh()
  // A reading that is done is no longer shared, so this one asks again at once and gets the
  // failure. The third finds no answers left and gets an empty page.
  await sync.refresh()
  expect(sync.snapshot().hub).toMatchObject({ conversations: [{ conversationId: 'a' }], conversationError: '坏了' })
  await sync.refresh()
  // An empty list that was read replaces the rows and clears the error, unlike a failure, which
  // leaves the rows alone.
  expect(sync.snapshot().hub).toMatchObject({ conversations: [], conversationError: '' })
})

it('shows a list of an older reading until the newer one brings it, and no failure of the older one', async () => {
  const news = later<InboxResult<{ items: NotificationItem[] }>>()
  const [late, lost] = [later<InboxResult<ConversationPage>>(), later<InboxResult<ConversationPage>>()]
  let [nowMs, reading] = [0, 0]
  vi.spyOn(performance, 'now').mockImplementation(() => nowMs)
  const sync = createInboxSyncController({
    readAccountKey: () => 'me',
    // The controller asks for conversations before notifications, so the count has already risen
    // when the stub below looks at it.
    fetchConversations: () => ((reading += 1) === 1 ? late : lost).promise,
    fetchNotifications: () => (reading === 1 ? news.promise : Promise.resolve({ ok: true, data: { items: [] } })),
  })
  const first = sync.refresh()
  // 2000 ms is past the 1000 for which a refresh is shared, so the next call starts a second
  // reading beside the first.
  nowMs = 2000
  const second = sync.refresh()
  // This failure belongs to the first reading while the second is under way, so it must not show.
  news.answer(inboxFailure('unknown', '坏了', true))
  await new Promise((resolve) => setTimeout(resolve))
  expect(sync.snapshot().hub.notificationError).toBe('')
  // A list that did come counts even from the older reading, because the newer one has brought no
  // conversations yet.
  late.answer(page(row('a', 3)))
  await new Promise((resolve) => setTimeout(resolve))
  expect(sync.snapshot().hub.conversations).toHaveLength(1)
  // Now the newest reading fails: its error shows, and the rows of the older one stay. The first
  // refresh settles here too, since it waits for the newest.
  lost.answer(inboxFailure('unknown', '坏了', true))
  await Promise.all([first, second])
  expect(sync.snapshot().hub).toMatchObject({ conversations: [{ conversationId: 'a' }], conversationError: '坏了' })
})
