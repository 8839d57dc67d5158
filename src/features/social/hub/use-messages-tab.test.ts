/*
 * Runs the messages tab against a made-up server and checks what it lists, counts and opens. The
 * answers are built from variables that a test changes midway, so the same tab sees new messages,
 * refusals or an outage. Several checks follow an action without waiting, which proves that the
 * tab changed by itself and not through an answer. Each test begins signed in as chenmo, with one
 * conversation and one unread notification.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { tellPersonBlocked } from '@/features/support/blocked-people'
import { monotonicNowMs, noteServerTime, serverNowMs } from '@/platform/clock'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, signOut, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { inboxBadgeCount, refreshInboxBadge, setInboxBadgeVisible } from '../inbox/inbox-badge'
import { inboxLists } from '../inbox/inbox-lists'
import { outboxes } from '../inbox/outbox'
import { partners } from '../inbox/partners'
import { conversationReadBus, inboxAccountKey, notificationReadBus } from '../inbox/read-confirmations'
import { createMessagesHubCache, forgetStoredHubWithReads } from './hub-cache'
import { useMessagesTab } from './use-messages-tab'

const SENT_AT = '2026-12-24T12:00:00Z'
/**
 * The last sequence of the conversation. It is read through 1, so 4 leaves 3 unread.
 */
let said = 4
/**
 * Extra fields of the conversation, such as a latest message. They are spread first, so the fixed
 * fields win over them.
 */
let heard = {}
const talk = (conversationId: string) => ({
  ...heard,
  conversationId,
  participantIds: ['chenmo', 'linwan'],
  folded: false,
  lastSequence: said,
  readThroughSequence: 1,
  unreadCount: said - 1,
})
const notice = {
  notificationId: 'n',
  kind: 'system',
  cursor: 1,
  deepLinkKind: 'none',
  resourceRef: null,
  payload: {},
  readAt: null,
  createdAt: SENT_AT,
}

let app: AccountApp
/**
 * While it is set, the lists answer 503. Opening a conversation by POST doesn't heed it and
 * follows `refusal`.
 */
let isLost = false
/** What becomes of somebody who wants to write. */
let refusal: { status: number; error: string } | undefined
beforeEach(() => {
  isLost = false
  refusal = undefined
  said = 4
  heard = {}
  // The flag is looked at when a request comes in, so a test can cut the server off after the
  // first load.
  const answer = (data: unknown) => () => (isLost ? { status: 503, error: 'down' } : { data })
  app = openAccountApp({
    '/api/v1/conversations': ({ method }) =>
      method === 'POST'
        ? (refusal ?? { data: { conversationId: 'a/b', folded: false } })
        : answer({ items: [talk(getAccountState().getAccountId() ?? '')], strangerFolder: { count: 0, items: [] } })(),
    '/api/v1/messages': () => ({ status: 403, error: 'blocked' }),
    '/api/v1/notifications': answer({ items: [notice], nextCursor: null }),
    '/api/v1/relationships': answer({ items: [], page: 1, total: 0, hasMore: false }),
  })
  signIn('chenmo')
})
afterEach(() => {
  closePageSetups()
  app.close()
})

function signIn(name: string): void {
  signInAs(name)
  getAccountState().login(name)
}
const unread = ({ hub }: ReturnType<typeof useMessagesTab>): number[] => [
  ...hub.value.conversations.map(({ unreadCount }) => unreadCount),
  hub.value.notifications.filter(({ readAt }) => readAt === null).length,
]

it('opens one thread for a friend, however often they are tapped, and none for the next person', async () => {
  const { result: tab } = openPageSetup(useMessagesTab)
  // Both taps run at once and must end in a single navigation. The id `a/b` shows that it is
  // encoded on its way into the address.
  await Promise.all([tab.openDirectMessage('linwan'), tab.openDirectMessage('linwan')])
  expect(app.opened).toEqual(['navigate /pages/social/chat-thread?conversationId=a%2Fb'])
  // This one starts as chenmo and is answered after suye has signed in, so the count stays at 1.
  const opening = tab.openDirectMessage('linwan')
  signIn('suye')
  await opening
  expect(app.opened).toHaveLength(1)
})

it('opens a known conversation when no answer comes, but says why somebody who was blocked has none', async () => {
  const { result: tab } = openPageSetup(useMessagesTab)
  // The list has to be there first: the conversation that is opened without an answer is the one
  // known from it.
  await expect.poll(() => tab.hub.value.conversations.length).toBe(1)
  refusal = { status: 503, error: 'down' }
  await tab.openDirectMessage('linwan')
  expect(app.opened).toEqual(['navigate /pages/social/chat-thread?conversationId=chenmo'])
  // A 503 leaves open whether they may write, so the known conversation will do. A 403 is an
  // answer, so nothing more is opened and a toast tells why.
  refusal = { status: 403, error: 'blocked' }
  await tab.openDirectMessage('linwan')
  expect([app.opened.length, messages.state.toast?.text]).toEqual([1, '拉黑期间不能互发私信'])
})

it('lets somebody who was blocked leave the list at once, also right after the last words to them', async () => {
  partners.of('chenmo').value = { userId: 'linwan', displayName: '林晚', avatarUrl: null }
  const outbox = outboxes.of('chenmo')
  const { result: tab } = openPageSetup(useMessagesTab)
  await expect.poll(() => tab.hub.value.conversations.length).toBe(1)
  outbox.say('别再写了')
  expect(tab.hub.value.conversations).toMatchObject([{ latestMessage: { text: '别再写了' } }])
  // With the lists cut off, only the tab itself can take the row away. The check has no await, so
  // it must happen within the call.
  isLost = true
  tellPersonBlocked({ userId: 'linwan' })
  expect(tab.hub.value.conversations).toEqual([])
})

it.each([
  ['', 0],
  [' on a phone that is a day ahead', 86_400_000],
])('says in the list that words have not left, until somebody says something newer%s', async (_where, aheadMs) => {
  // Sets the server's time behind the phone's by `aheadMs`; 86,400,000 ms are one day.
  noteServerTime(Date.now() - aheadMs, monotonicNowMs())
  const { result: tab } = openPageSetup(useMessagesTab)
  await expect.poll(() => tab.hub.value.conversations.length).toBe(1)
  const preview = () => tab.hub.value.conversations[0]?.latestMessage?.text
  const outbox = outboxes.of('chenmo')
  outbox.say('在吗')
  expect(preview()).toBe('在吗')
  // The server refuses the message with 403, and the preview changes from the words to this
  // notice.
  await expect.poll(preview).toBe('这条消息还没有发出')
  // Dated by the server's clock, one second from now. By the phone's clock, the order of the two
  // messages would not be tested for a phone that runs ahead.
  heard = { lastMessageAt: new Date(serverNowMs() + 1000).toISOString(), latestMessage: { kind: 'text', text: '我在' } }
  await inboxLists.refresh()
  await expect.poll(preview).toBe('我在')
})

it('lets the numbers fall with what was read, though the server cannot be asked', async () => {
  forgetStoredHubWithReads()
  const { result: tab } = openPageSetup(useMessagesTab)
  await flushPromises()
  await flushPromises()
  // Sequence 4 read through 1 gives 3 unread, next to 1 notification, and the one conversation has
  // been stored.
  expect([unread(tab), (await createMessagesHubCache().read())?.conversations.length]).toEqual([[3, 1], 1])
  isLost = true
  const key = inboxAccountKey()
  // Read through 3 of 4 leaves 1. The stored copy still had the old number, so it has to be gone
  // as well.
  conversationReadBus.confirm(key, key, { conversationId: 'chenmo', throughSequence: 3 })
  expect([unread(tab), await createMessagesHubCache().read()]).toEqual([[1, 1], null])
  notificationReadBus.confirm(key, key, { notificationId: 'n', readAt: SENT_AT })
  await flushPromises()
  expect(unread(tab)).toEqual([1, 0])
})

it('counts a new message in the tab bar as soon as somebody pulls it in', async () => {
  setInboxBadgeVisible(true)
  const { result: tab } = openPageSetup(useMessagesTab)
  await refreshInboxBadge(true)
  await expect.poll(() => [tab.view.value.refreshing, inboxBadgeCount.value]).toEqual([false, 4])
  // One more message makes 4 unread, and with the notification the badge goes from 4 to 5.
  said += 1
  tab.refresh()
  await expect.poll(() => [unread(tab), inboxBadgeCount.value]).toEqual([[4, 1], 5])
  setInboxBadgeVisible(false)
})

it('begins anew for whoever signs in, also while it is hidden', async () => {
  const { result: tab, hide } = openPageSetup(useMessagesTab)
  await flushPromises()
  hide()
  signIn('suye')
  // Checked before an answer can come: nothing of chenmo's may be left on view for suye, even
  // though the page is hidden and no show event follows.
  expect([tab.phase.value, tab.hub.value.conversations]).toEqual(['loading', []])
  await expect.poll(() => tab.hub.value.conversations.map((one) => one.conversationId)).toEqual(['suye'])
  signOut()
  expect([tab.view.value.scope, tab.hub.value.conversations]).toEqual(['', []])
})
