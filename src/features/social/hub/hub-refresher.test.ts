/*
 * Runs the refresher with real list stores and a real cache, while the tests hold the server's
 * answers. Requests are gathered in calls, one entry for each round, and answering with a name
 * fills the lists with it, so one short text tells which answer is on the page. The watcher in
 * openHub writes down each new text, and stored reads what the cache holds. The session and the
 * page cache are shared by the tests, so both the session and localStorage are set back before
 * each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { createPageCache } from '@/platform/page-cache'
import type { ConversationPage } from '../inbox/inbox-pages'
import type { ConversationSummary, NotificationItem } from '../inbox/inbox-records'
import { inboxFailure, type InboxResult } from '../inbox/inbox-result'
import { createInboxSyncController } from '../inbox/inbox-sync'
import { createFriendsStripStore } from './friends-strip'
import { createMessagesHubCache } from './hub-cache'
import type { FriendEntry, MessagesHubRecord } from './hub-record'
import { createMessagesHubRefresher, type HubViewState } from './hub-refresher'
import { createThreadVisitTracker } from './thread-visits'

const conversation = (conversationId: string): ConversationSummary => ({
  conversationId,
  participantIds: ['me', 'you'],
  folded: false,
  lastSequence: 4,
  readThroughSequence: 4,
  unreadCount: 0,
})
const notice = (cursor: number): NotificationItem => ({
  notificationId: `n${cursor}`,
  cursor,
  kind: 'system',
  deepLinkKind: 'none',
  resourceRef: null,
  payload: {},
})
const friend = (userId: string): FriendEntry => ({ userId, name: userId, description: '', action: 'message' })
/**
 * The notice is numbered by the length of the name: "old" is drawn as "old n3 old", that is
 * conversation, notice and friend. Names of equal length have the same notice.
 */
const recordOf = (name: string): MessagesHubRecord => ({
  friends: [friend(name)],
  conversations: [conversation(name)],
  strangerConversations: [],
  notifications: [notice(name.length)],
})

/**
 * The open requests of one round. Null makes a request fail, and an empty name gives empty lists
 * of conversations and notifications.
 */
interface Calls {
  conversations: (name: string | null) => void
  notifications: (name: string | null) => void
  friends: (name: string | null) => void
}

/** The messages tab's data, whose server answers when a test says so: with a name for all it lists, or not at all. */
function openHub() {
  const calls: Partial<Calls>[] = []
  const shown: string[] = []
  const later = <T>(kind: keyof Calls, toAnswer: (name: string | null) => T) =>
    new Promise<T>((resolve) => {
      // A request goes into the first round that has none of its kind, or else opens a new one;
      // push returns the new length, hence the - 1. Friends asked for late can therefore land in
      // an earlier round than the conversations asked for with them.
      const free = calls.find((call) => !call[kind]) ?? calls[calls.push({}) - 1]
      if (free) free[kind] = (name) => resolve(toAnswer(name))
    })
  const readScope = () => session
  const hub = createInboxSyncController({
    readAccountKey: readScope,
    fetchConversations: () =>
      later<InboxResult<ConversationPage>>('conversations', (name) =>
        name === null
          ? inboxFailure('unknown', '会话坏了', true)
          : { ok: true, data: { items: name ? [conversation(name)] : [], strangerCount: 0, strangerItems: [] } },
      ),
    fetchNotifications: () =>
      later<InboxResult<{ items: NotificationItem[] }>>('notifications', (name) =>
        name === null
          ? inboxFailure('unknown', '通知坏了', true)
          : { ok: true, data: { items: name ? [notice(name.length)] : [] } },
      ),
  })
  const friends = createFriendsStripStore({
    readAccountKey: readScope,
    fetchFriends: async () => {
      const name = await later('friends', (answer) => answer)
      if (name === null) throw new Error('lost')
      return { items: [friend(name)] }
    },
  })
  // Runs when a visit is noted, long after the module has loaded, so it may name the cache that is
  // declared further down.
  const visits = createThreadVisitTracker(() => cache.drop())
  const refresher = createMessagesHubRefresher({
    readScope,
    hub,
    friends,
    cache,
    beforeRead: visits.beforeHydrate,
  })
  // The synchronous flush records states that last for just a moment, too. Equal texts in a row
  // are written down once, and the first entry is the state before anything was opened.
  watch(
    () => describe(refresher.snapshot()),
    (text) => void shown.push(text),
    { immediate: true, flush: 'sync' },
  )
  return {
    lists: hub,
    refresher,
    visits,
    calls,
    /** What stood on the page, one after the other. */
    shown,
    // Answers the last round. The first settle lets requests go out, the second lets their results
    // be drawn. Kinds that landed in an earlier round stay open.
    async answer(name: string | null): Promise<void> {
      await settle()
      const { conversations, notifications, friends: answerFriends } = calls.at(-1) ?? {}
      conversations?.(name)
      notifications?.(name)
      answerFriends?.(name)
      await settle()
    },
  }
}

/**
 * Errors stand right after their list, and empty ones are dropped. Something ready but empty gives
 * '', which differs from 'nothing'.
 */
const describe = ({ ready, hub, friends }: HubViewState): string =>
  ready
    ? [
        ...hub.conversations.map((one) => one.conversationId),
        hub.conversationError,
        ...hub.notifications.map((one) => one.notificationId),
        hub.notificationError,
        ...friends.items.map((one) => one.userId),
        friends.error,
      ]
        .filter(Boolean)
        .join(' ')
    : 'nothing'
/**
 * A real timer, which runs after the waiting promises. Under fake timers it would not end by
 * itself, so those tests move the clock and answer through calls.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

let session = ''
const pages = createPageCache()
const cache = createMessagesHubCache({ readAccountId: () => 'me', readSessionScope: () => session, cache: pages })
const stored = async () => (await cache.read())?.conversations[0]?.conversationId

beforeEach(() => {
  localStorage.clear()
  session = 'first'
})
afterEach(() => void vi.useRealTimers())

it('draws the stored tab at once, then what the server says, and keeps that', async () => {
  await cache.write(recordOf('old'))
  const hub = openHub()
  void hub.refresher.open()
  await settle()
  expect(hub.shown).toEqual(['nothing', 'old n3 old'])
  await hub.answer('newer')
  expect([hub.shown.at(-1), hub.refresher.snapshot().refreshing, await stored()]).toEqual([
    'newer n5 newer',
    false,
    'newer',
  ])
})

it('begins with lists that were read since the start, and draws those that others ask for', async () => {
  await cache.write(recordOf('old'))
  const hub = openHub()
  void hub.lists.refresh()
  await hub.answer('known')
  void hub.refresher.open()
  await settle()
  // The conversations and the notice come from the earlier read, and the friends, which had not
  // been read, from the cache.
  expect(hub.shown).toEqual(['nothing', 'known n5 old'])
  await hub.answer('newer')
  void hub.lists.refresh()
  await hub.answer('newest')
  // The friends request of open went into the first round, which was already answered, so it stays
  // open and the stored friend remains.
  expect(hub.shown.at(-1)).toBe('newest n6 old')
})

it('keeps what is drawn when the network is gone', async () => {
  await cache.write(recordOf('old'))
  const hub = openHub()
  void hub.refresher.open()
  await hub.answer(null)
  // Each failure is drawn beside what was stored for its list. The cache keeps its record, because
  // only a read without errors is written.
  expect(hub.shown.at(-1)).toBe('old 会话坏了 n3 通知坏了 old 朋友列表读取失败')
  expect(await stored()).toBe('old')
})

it('says what went wrong when there is nothing to draw', async () => {
  const hub = openHub()
  void hub.refresher.open()
  await hub.answer(null)
  expect(hub.shown).toEqual(['nothing', '会话坏了 通知坏了 朋友列表读取失败'])
})

it('shows each list as soon as it comes, once something is drawn', async () => {
  await cache.write(recordOf('old'))
  const hub = openHub()
  void hub.refresher.open()
  await settle()
  hub.calls[0]?.conversations?.('newer')
  await settle()
  // The new conversations stand beside the stored notice and friend, but the cache waits until the
  // refresh is over.
  expect([hub.shown.at(-1), await stored()]).toEqual(['newer n3 old', 'old'])
})

it('never draws the stored tab over an answer', async () => {
  await cache.write(recordOf('old'))
  const read = pages.read
  let isRead = (): void => undefined
  // Holds the stored tab back after it was read, until isRead is called, so that the server's
  // answer is drawn first.
  pages.read = async (...entry) => {
    const found = await read(...entry)
    await new Promise<void>((resolve) => (isRead = resolve))
    return found
  }
  const hub = openHub()
  void hub.refresher.open()
  await hub.answer('newer')
  pages.read = read
  isRead()
  await settle()
  expect(hub.shown).toEqual(['nothing', 'newer n5 newer'])
})

it('reads once for all who ask meanwhile, and anew after something has changed', async () => {
  const hub = openHub()
  void hub.refresher.open()
  void hub.refresher.refresh('manual')
  await settle()
  expect(hub.calls).toHaveLength(1)
  // The first round began before the change. It may still be drawn, but it isn't stored, and a
  // second round follows once it is over.
  void hub.refresher.invalidateAndRefresh()
  await hub.answer('before')
  expect([hub.calls.length, await stored()]).toEqual([2, undefined])
  await hub.answer('after')
  expect([hub.shown.at(-1), await stored()]).toEqual(['after n5 after', 'after'])
})

it('shows who wrote after others had begun to read the lists, though those get no answer', async () => {
  vi.useFakeTimers()
  const hub = openHub()
  void hub.lists.refresh()
  await vi.advanceTimersByTimeAsync(3000)
  void hub.refresher.open()
  await vi.advanceTimersByTimeAsync(10)
  expect(hub.calls).toHaveLength(2)
  for (const answer of Object.values(hub.calls[1] ?? {})) answer('newer')
  // The friends were first asked for by open, yet their request filled the gap in round 0, so it
  // is answered there.
  hub.calls[0]?.friends?.('newer')
  await vi.advanceTimersByTimeAsync(10)
  expect(hub.shown.at(-1)).toBe('newer n5 newer')
  // The older request answers last and must not replace the newer conversation.
  hub.calls[0]?.conversations?.('old')
  await vi.advanceTimersByTimeAsync(10)
  expect(hub.shown.at(-1)).toBe('newer n5 newer')
})

it('shows messages soon, though friends and news get no answer', async () => {
  vi.useFakeTimers()
  const hub = openHub()
  void hub.refresher.open()
  await vi.advanceTimersByTimeAsync(10)
  hub.calls[0]?.conversations?.('known')
  await vi.advanceTimersByTimeAsync(1000)
  // Some 1010 ms have passed, short of the 1500 that the first rows wait for friends and news. A
  // second later the limit is over.
  expect(hub.shown.at(-1)).toBe('nothing')
  await vi.advanceTimersByTimeAsync(1000)
  expect(hub.shown.at(-1)).toBe('known')
})

// In the first case the conversations stay open, and one notice is enough to draw. In the second
// both lists came back empty, which is known too, so the page shows '' and not 'nothing'.
it.each([
  ['news', undefined, 'known', 'n5'],
  ['that nobody has written', '', '', ''],
])('shows %s soon, though friends get no answer', async (_what, conversations, news, shown) => {
  vi.useFakeTimers()
  const hub = openHub()
  void hub.refresher.open()
  await vi.advanceTimersByTimeAsync(10)
  if (conversations !== undefined) hub.calls[0]?.conversations?.(conversations)
  hub.calls[0]?.notifications?.(news)
  await vi.advanceTimersByTimeAsync(2000)
  expect(hub.shown.at(-1)).toBe(shown)
})

it('shows nobody what was read for somebody else', async () => {
  const hub = openHub()
  void hub.refresher.open()
  await settle()
  // The session is a plain variable that nothing watches, so syncSession has to tell the stores.
  // The answer that comes afterwards belongs to the first session and is neither drawn nor stored.
  session = 'second'
  hub.refresher.syncSession()
  await hub.answer('secret')
  expect([hub.shown, await stored()]).toEqual([['nothing'], undefined])
})

it('forgets what is stored once a thread was opened', async () => {
  await cache.write(recordOf('old'))
  const hub = openHub()
  // Noting the visit drops the cache, and the refresher waits for beforeHydrate before it reads,
  // so the old record can't come back.
  hub.visits.noteNavigateTarget('chat-thread?conversationId=old')
  void hub.refresher.open()
  await hub.answer(null)
  expect([hub.shown.join(), await stored()]).toEqual([expect.not.stringContaining('old'), undefined])
})
