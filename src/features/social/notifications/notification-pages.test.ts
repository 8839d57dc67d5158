/*
 * Runs the list and detail pages against a test phone that answers requests, injects faults and
 * records the addresses opened. Tests usually take an id from the loaded list and then open that
 * notification's own page. The helpers wait until loading has ended, so the test about what is
 * visible at once sets its pages up directly.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { signOut } from '../../../../tests/support/account-app'
import { openInboxPhone, type InboxPhone } from '../../../../tests/support/inbox-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { markNotificationRead } from '../inbox/inbox-api'
import { refreshInboxBadge, setInboxBadgeVisible } from '../inbox/inbox-badge'
import { isNovelReadyNotification, type NotificationItem } from '../inbox/inbox-records'
import { knownReads } from '../inbox/known-reads'
import { useNotificationDetail } from './use-notification-detail'
import { useNotificationList } from './use-notification-list'

let phone: InboxPhone
beforeEach(async () => {
  phone = await openInboxPhone('heqingshan')
})
afterEach(async () => {
  // The pages are closed before the faults are cleared and the phone is closed, so that none is
  // still in use by then.
  closePageSetups()
  await phone.clearFaults()
  phone.close()
})

async function openList() {
  const page = openPageSetup(() => useNotificationList(() => 'all'))
  await vi.waitFor(() => expect(page.result.loading.value).toBe(false))
  return page
}
async function openDetail(notificationId: string) {
  const page = openPageSetup(() => useNotificationDetail(notificationId))
  await vi.waitFor(() => expect(page.result.loading.value).toBe(false))
  return page
}
/**
 * Gives the last match, or an empty id when nothing in the list has that target.
 */
const find = (items: readonly NotificationItem[], target: NotificationItem['deepLinkKind']): string =>
  items.filter(({ deepLinkKind }) => deepLinkKind === target).at(-1)?.notificationId ?? ''

it.each<[NotificationItem['deepLinkKind'], RegExp]>([
  ['release', /^\/pages\/consume\/drama-detail\?id=./],
  ['profile', /^\/pages\/social\/message-following-detail\?profileRef=./],
  ['earnings', /^\/pages\/me\/earnings-center$/],
  ['support', /^\/pages\/me\/support-tickets$/],
  ['conversation', /^\/pages\/social\/chat-thread\?conversationId=./],
  ['cast', /^\/pages\/me\/cast-reupload-detail\?invitationId=./],
  ['promo', /^\/pages\/trailer\/promo-share-center\?assetId=./],
  ['novel', /^\/pages\/create\/novel-editor\?novelId=./],
])('leads from a row to its page, and from there once to what it is about: %s', async (target, address) => {
  const list = (await openList()).result
  const id = find(list.items.value, target)
  await list.open(id)
  const detail = (await openDetail(id)).result
  await detail.open()
  expect(phone.opened).toEqual([
    `/pages/social/message-system-detail?notificationId=${id}`,
    expect.stringMatching(address),
  ])
  // The first opening from the detail page used up the id. The list checks the same ledger, so the
  // row is refused as well and the count stays at 2.
  await detail.open()
  await list.open(id)
  expect([phone.opened.length, detail.trouble.value, list.trouble.value]).toEqual([
    2,
    '该通知入口已经处理',
    '该通知入口已经处理',
  ])
  // A new sign-in starts with an empty ledger, even for the same person, so the target opens once
  // more as the third address.
  signOut()
  await phone.signIn('heqingshan')
  const anew = (await openDetail(id)).result
  await anew.open()
  expect(phone.opened).toHaveLength(3)
})

it('opens a finished story at once, and a premiere never', async () => {
  const list = (await openList()).result
  const story = list.items.value.find(isNovelReadyNotification)?.notificationId ?? ''
  await list.open(story)
  // The story went to the reader without its own page in between. The premiere is refused with a
  // text that is not among the intent refusals: it is the page that is not allowed.
  const id = find(list.items.value, 'premiere')
  const { result } = await openDetail(id)
  await result.open()
  expect([phone.opened, result.trouble.value]).toEqual([
    [expect.stringMatching(/novel-read-content\?novelId=novel-sample-new&storyPreview=1&notificationManuscriptRead=./)],
    '通知跳转目标未获前端白名单批准',
  ])
})

it('may be tried again when its page did not open', async () => {
  const id = find((await openList()).result.items.value, 'earnings')
  const { result } = await openDetail(id)
  // Sets how the next navigation ends. The failed try is recorded too, which is why two addresses
  // are expected at the end. Had the id stayed used up, the second try would be refused as a
  // replay.
  phone.road.outcome = { ok: false, reason: 'failed' }
  await result.open()
  expect(messages.state.toast?.text).toBe('暂时无法打开，请重试')
  phone.road.outcome = { ok: true }
  await result.open()
  expect([phone.opened.length, result.trouble.value]).toEqual([2, ''])
})

it('counts as read once it was shown, also where the server has not heard of it yet', async () => {
  const list = (await openList()).result
  const unread = () => list.items.value.filter(({ readAt }) => readAt === null).length
  const before = unread()
  const id = find(list.items.value, 'earnings')
  // The server never receives the read mark, yet the unread count must drop by one as soon as the
  // detail page has shown the notification.
  await phone.fault({ does: 'drop-request', path: `/api/v1/notifications/${id}/read` })
  const { result } = await openDetail(id)
  await vi.waitFor(() => expect(unread()).toBe(before - 1))
  expect(result.shown.value.description).toContain('到账')
  // The new answer still has the notification as unread. What is known locally must win over it,
  // and the id stays listed as unconfirmed until a write succeeds.
  list.refresh()
  await vi.waitFor(() => expect(list.refreshing.value).toBe(false))
  expect([unread(), knownReads.unconfirmedNotifications()]).toEqual([before - 1, [id]])
  await phone.clearFaults()
  await markNotificationRead(id)
  expect(knownReads.unconfirmedNotifications()).toEqual([])
})

it('keeps the rows of a refresh that failed by itself, and tells of one that somebody asked for', async () => {
  const { result, show } = await openList()
  const count = result.items.value.length
  // The fault lasts for both refreshes below, so the same failure is silent when the page is shown
  // again and gives an error when somebody asked for the refresh.
  await phone.fault({ does: 'refuse', path: '/api/v1/notifications', status: 503 })
  show()
  await vi.waitFor(() => expect(result.refreshing.value).toBe(false))
  expect([result.items.value.length, result.error.value]).toEqual([count, ''])
  result.refresh()
  await vi.waitFor(() => expect(result.refreshing.value).toBe(false))
  expect([result.items.value.length, result.error.value]).toEqual([count, '通知加载结果未知，请重试'])
})

it('shows at once what the messages were counted from, and looks for anything newer', async () => {
  const id = find((await openList()).result.items.value, 'earnings')
  setInboxBadgeVisible(true)
  // Makes the badge read the notifications, which a new feed store then starts from.
  await refreshInboxBadge(true)
  setInboxBadgeVisible(false)
  // The delay leaves a moment in which only the counted list is known.
  await phone.fault({ does: 'answer-late', path: '/api/v1/notifications', delayMs: 50 })
  const { result } = openPageSetup(() => useNotificationDetail(id))
  // An id missing from the counted list may be newer than it, so the page keeps loading and says
  // that it is not listed only after the server has answered.
  const newer = openPageSetup(() => useNotificationDetail('notice-unheard-of')).result
  expect([result.loading.value, result.shown.value.heading, newer.loading.value]).toEqual([false, '收益已入账', true])
  await vi.waitFor(() => expect(newer.shown.value.description).toBe('通知不属于当前会话或已失效'))
})

it('shows that it reads a notification again, once somebody has asked for that', async () => {
  await phone.fault({ does: 'refuse', path: '/api/v1/notifications', status: 503 })
  const { result } = await openDetail('notice-unheard-of')
  expect(result.missing.value).toBe('error')
  result.retry()
  // Checked right after the call, before any answer can arrive: the old error must give way to
  // loading.
  expect([result.loading.value, result.missing.value]).toEqual([true, undefined])
  await vi.waitFor(() => expect(result.missing.value).toBe('error'))
})

it('shows nobody what another user was told', async () => {
  const { result } = await openList()
  const id = find(result.items.value, 'earnings')
  // Only the first request is late, so its answer can come when the account has already changed
  // and must then be thrown away.
  await phone.fault({ does: 'answer-late', path: '/api/v1/notifications', delayMs: 50, times: 1 })
  result.refresh()
  // The refresh is not awaited on purpose, since signing out has to happen while it is under way.
  // The list must be empty at once.
  signOut()
  expect([result.items.value, result.isSignedOut.value]).toEqual([[], true])
  await phone.signIn('chenmo')
  await vi.waitFor(() => expect(result.loading.value).toBe(false))
  expect(result.items.value.some(({ notificationId }) => notificationId === id)).toBe(false)
  // Knowing the id from the other account doesn't help either: the detail page answers as for an
  // unknown one.
  expect((await openDetail(id)).result.shown.value.description).toBe('通知不属于当前会话或已失效')
})
