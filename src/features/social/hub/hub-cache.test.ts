/*
 * Tests what the messages tab keeps between starts: which records are accepted, what is stripped
 * before storing, and who may read it back. The caches under test share one page cache and read
 * the session from a variable, so a test can act as a second page, another account or a new
 * session. Storage, page cache and session are reset before each test.
 */
import { beforeEach, expect, it } from 'vitest'
import { createAccountSnapshotCache } from '@/features/account/account-snapshot-cache'
import { createPageCache, type PageCache } from '@/platform/page-cache'
import { createMessagesHubCache } from './hub-cache'
import { normalizeMessagesHubRecord, type MessagesHubRecord } from './hub-record'
import { createInboxListSnapshots } from '../inbox/list-snapshots'

const conversation = (conversationId: string): MessagesHubRecord['conversations'][number] => ({
  conversationId,
  participantIds: ['me', 'you'],
  folded: false,
  lastSequence: 4,
  readThroughSequence: 1,
  unreadCount: 3,
  latestMessage: { kind: 'text', text: '只告诉你' },
})
const notice = (cursor: number, notificationId = `n${cursor}`): MessagesHubRecord['notifications'][number] => ({
  notificationId,
  cursor,
  kind: 'system',
  deepLinkKind: 'none',
  resourceRef: null,
  payload: {},
  readAt: null,
})
const friend = { userId: 'you', name: '你', description: '', action: 'message' } as const
const record: MessagesHubRecord = {
  friends: [friend],
  conversations: [conversation('a')],
  strangerConversations: [conversation('b')],
  notifications: [notice(2), notice(1)],
}

it.each<[string, object]>([
  ['a friend twice', { friends: [friend, friend] }],
  ['an unknown action', { friends: [{ ...friend, action: 'none' }] }],
  ['a pending that says neither yes nor no', { friends: [{ ...friend, pending: 'yes' }] }],
  ['a stranger among the friends', { strangerConversations: [conversation('a')] }],
  ['a notification without a place', { notifications: [notice(0)] }],
  ['two notifications in one place', { notifications: [notice(1), notice(1, 'other')] }],
  ['no notifications at all', { notifications: undefined }],
])('takes no record with %s', (_name, change) => {
  // The unchanged record has to pass first, so that the null below can only come from the one
  // changed field.
  expect(normalizeMessagesHubRecord(record)).not.toBeNull()
  expect(normalizeMessagesHubRecord({ ...record, ...change })).toBeNull()
})

let pages: PageCache
let session = ''
/**
 * Each call makes a new cache over the same pages, as separate pages would. The session is read
 * through a function, so a later change to it is noticed by caches already made.
 */
const cacheOf = (accountId = 'me') =>
  createMessagesHubCache({ readAccountId: () => accountId, readSessionScope: () => session, cache: pages })

beforeEach(() => {
  localStorage.clear()
  pages = createPageCache()
  session = 'first'
})

it('keeps the tab and its lists for the next start, but no word of a message', async () => {
  expect(await cacheOf().write(record)).toBe(true)
  const conversations = createAccountSnapshotCache({
    domain: 'social.conversations',
    schemaVersion: 1,
    ttlMs: 1000,
    readAccountId: () => 'me',
  })
  const lists = createInboxListSnapshots({ conversations })
  expect(await lists.writeConversations(record.conversations)).toBe(true)
  expect(Object.values(localStorage).join()).not.toContain('只告诉你')
  const { latestMessage: _words, ...kept } = conversation('a')
  // All but latestMessage comes back. The notifications are empty because only conversations were
  // written to these lists.
  expect(await lists.read()).toEqual({ conversations: [kept], notifications: [] })
  const strangerConversations = [{ ...kept, conversationId: 'b' }]
  expect(await cacheOf().read()).toEqual({ ...record, conversations: [kept], strangerConversations })
  expect(await cacheOf('somebody-else').read()).toBeNull()
})

it('lets a drop win over whatever was asked for before it, also from another page', async () => {
  await cacheOf().write(record)
  // Both are asked for before the drop and so carry the older revision.
  const asked = [cacheOf().read(), cacheOf().write(record)]
  // One turn lets the queued read begin while the write still waits behind it. The drop thus meets
  // one task under way and one not yet started: they end in null and false.
  await Promise.resolve()
  await cacheOf().drop()
  expect(await Promise.all([...asked, cacheOf().read()])).toEqual([null, false, null])
})

it('keeps nothing that was read in an earlier session', async () => {
  const write = pages.write
  // Changes the session after the record is stored but before write checks it again, so the cache
  // has to drop what it has just stored and answer false.
  pages.write = async (...entry) => {
    const isWritten = await write(...entry)
    session = 'second'
    return isWritten
  }
  expect(await cacheOf().write(record)).toBe(false)
  expect(await cacheOf().read()).toBeNull()
})
