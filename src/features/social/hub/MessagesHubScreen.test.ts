/*
 * Tests the messages tab in two layers: buildMessagesHubRows as a plain function for order, names
 * and badges, and MessagesHubScreen mounted for search, focus and redrawing. The screen can hold a
 * candidate frame beside the one shown, so the tests run on fake timers and fire the load events
 * of pictures by hand to decide when frames change. Helpers build friends, conversations and
 * notifications relative to one fixed noon.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { pageEvents } from '@/platform/page-host/host'
import { providePage } from '@/platform/page-host/use-page'
import type { ConversationSummary, NotificationItem } from '../inbox/inbox-records'
import type { FriendEntry } from './hub-record'
import { buildMessagesHubRows } from './hub-rows'
import MessagesHubScreen from './MessagesHubScreen.vue'

/**
 * Has no time zone, so it is parsed as local time and a text such as 08:00 does not depend on
 * where the tests run.
 */
const NOW = Date.parse('2026-12-24T12:00:00')
const friend = (userId: string, name = userId): FriendEntry => ({ userId, name, description: '', action: 'message' })
/**
 * The hour is one of the same day: 8 gives NOW minus 4 hours, which is 08:00. Without an hour, or
 * with 0, lastMessageAt is left out.
 */
const talk = (id: string, hour?: number, more: Partial<ConversationSummary> = {}): ConversationSummary => ({
  conversationId: id,
  participantIds: ['me', id],
  folded: false,
  lastSequence: 4,
  readThroughSequence: 4,
  unreadCount: 0,
  ...(hour && { lastMessageAt: new Date(NOW - (12 - hour) * 3_600_000).toISOString() }),
  ...more,
})
const notice = (cursor: number, kind: NotificationItem['kind'], title: string, readAt: string | null = null) => ({
  notificationId: `n${cursor}`,
  cursor,
  kind,
  deepLinkKind: 'none' as const,
  resourceRef: null,
  payload: { title },
  readAt,
})
const nothing = { conversations: [], strangers: [], notifications: [], friends: [], now: NOW }

it('puts what others did first, then who wrote last, then all other news', () => {
  const rows = buildMessagesHubRows({
    ...nothing,
    conversations: [talk('silent'), talk('early', 8), talk('also early', 8)],
    strangers: [talk('stranger', 8), talk('late', 10)],
    notifications: [
      notice(5, 'support', '客服回复了你'),
      notice(4, 'interaction', '收到点赞'),
      notice(3, 'earnings', '收益已入账'),
      notice(2, 'creation', '写好了', '2026-12-24T00:00:00Z'),
    ],
  })
  // The talk of 10 o'clock comes before the three of 8 o'clock, which keep the order they were
  // given in, conversations before strangers. The one without a time goes behind them.
  expect(rows.map(({ id }) => id).join(', ')).toBe(
    'notification-interaction, late, early, also early, stranger, silent, notification-system',
  )
  // Support and earnings are unread and creation is read, so the last badge is 2. Its preview
  // comes from the highest cursor, 5.
  expect([rows[0], rows.at(-1)]).toMatchObject([
    { preview: '收到点赞', badge: 1, tone: 'red' },
    { preview: '客服回复了你', badge: 2, tone: 'blue' },
  ])
})

it('always has a place for news', () => {
  expect(buildMessagesHubRows(nothing)).toMatchObject([
    { title: '互动消息', preview: '暂无消息', time: '', badge: 0 },
    { title: '系统消息', preview: '暂无消息', time: '', badge: 0 },
  ])
})

// With areNotificationsKnown false the previews stay empty, where the test above gets 暂无消息 without
// that option.
it('says that there is no news only when it knows', () => {
  const rows = buildMessagesHubRows({ ...nothing, areNotificationsKnown: false })
  expect(rows.map(({ preview }) => preview)).toEqual(['', ''])
})

// A peer from the server wins over the friend's entry, even with a null picture. A missing peer
// falls back to the friend, but a null one does not: it gives 用户 although the friend is in the
// list.
it.each<[string, Partial<ConversationSummary>, object]>([
  [
    'as the server names them',
    { peer: { userId: 'a', displayName: '阿诺', avatarUrl: null } },
    { title: '阿诺', avatarUrl: null },
  ],
  ['by the friend that they are', {}, { title: '苏野', avatarUrl: 'https://a.test/a' }],
  ['as anybody, when the server knows nobody', { peer: null }, { title: '用户', avatarUrl: null }],
])('shows people %s', (_name, more, row) => {
  const friends = [{ ...friend('a', '苏野'), avatarUrl: 'https://a.test/a' }]
  // Index 1, because the row for interactions is first.
  expect(buildMessagesHubRows({ ...nothing, friends, conversations: [talk('a', 8, more)] })[1]).toMatchObject(row)
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

async function openScreen(props: Partial<InstanceType<typeof MessagesHubScreen>['$props']> = {}) {
  const screen = mount(MessagesHubScreen, {
    props: { now: NOW, phase: 'ready', friends: [friend('a', '苏野')], conversations: [talk('a', 8)], ...props },
    attachTo: document.body,
  })
  // Leaves out the candidate, so the titles are those of the frame in use while a newer one waits.
  // The pictures below are loaded in both.
  const shown = () => screen.find('.hub-frame:not(.hub-frame--candidate)')
  const loadPictures = async () => {
    for (const picture of screen.findAll('.hub-frame img')) await picture.trigger('load')
    await vi.advanceTimersByTimeAsync(0)
  }
  await vi.advanceTimersByTimeAsync(300)
  await loadPictures()
  return {
    screen,
    shown,
    loadPictures,
    titles: () =>
      shown()
        .findAll('.hub-row__title')
        .map((row) => row.text()),
  }
}

// Phase 'empty' alone does not settle the words: no friends gives the invitation, known friends
// give 暂无消息, and a friends error gives the failure text even though the list is empty.
it.each([
  ['nobody to write to', { friends: [], conversations: [], phase: 'empty' as const }, '邀请朋友加入'],
  ['friends, but no messages', { conversations: [], phase: 'empty' as const }, '暂无消息'],
  ['unknown friends', { friends: [], friendsError: '朋友列表读取失败', phase: 'empty' as const }, '没能读取消息'],
  ['nothing that could be read', { phase: 'error' as const }, '没能读取消息'],
])('says what there is: %s', async (_name, props, words) => {
  const { screen, shown } = await openScreen(props)
  expect(shown().text()).toContain(words)
  screen.unmount()
})

it('searches among the rows, and comes back to all of them', async () => {
  const { screen, shown, titles } = await openScreen()
  await screen.get('[aria-label="搜索消息"]').trigger('click')
  const field = screen.get('input')
  await field.setValue(' 系统 ')
  // The spaces around the query do not count, and of the three rows one title contains 系统.
  expect([titles(), shown().text()]).toEqual([['系统消息'], expect.stringContaining('找到 1 条消息')])
  await field.setValue('  ')
  expect([titles().length, shown().text()]).toEqual([3, expect.stringContaining('全部消息')])
  // The first call closes the search and returns true; the second finds nothing left to close and
  // returns false.
  expect([screen.vm.dismissOverlay(), screen.vm.dismissOverlay()]).toEqual([true, false])
  await flushPromises()
  expect(shown().text()).toContain('我的朋友')
  screen.unmount()
})

it('never changes the rows under a finger, and takes the focus along', async () => {
  const { screen, titles, loadPictures } = await openScreen()
  const row = screen.get<HTMLElement>('[data-hub-key="a"]')
  row.element.focus()
  await row.trigger('pointerdown')
  await screen.setProps({ conversations: [talk('b', 9), talk('a', 8)] })
  await vi.advanceTimersByTimeAsync(0)
  // Even with its pictures loaded the new frame must wait, since the pointer is still down.
  await loadPictures()
  expect(titles()).toEqual(['互动消息', '苏野', '系统消息'])
  await row.trigger('pointerup')
  await vi.advanceTimersByTimeAsync(100)
  // The new talk is from 9 o'clock and so goes above the one from 8. It is called 用户 because b is
  // neither named by a peer nor among the friends.
  expect(titles()).toEqual(['互动消息', '用户', '苏野', '系统消息'])
  expect((document.activeElement as HTMLElement).dataset.hubKey).toBe('a')
  screen.unmount()
})

it('draws nothing anew when nothing has changed', async () => {
  const { screen } = await openScreen()
  const changes: MutationRecord[] = []
  const watcher = new MutationObserver((records) => void changes.push(...records))
  watcher.observe(screen.element.parentElement ?? document.body, {
    subtree: true,
    childList: true,
    attributes: true,
    characterData: true,
  })
  await screen.setProps({ refreshing: true })
  // New objects with equal content, and a clock 30 seconds on that changes no displayed time, so a
  // comparison by identity would fail here.
  await screen.setProps({ conversations: [talk('a', 8)], friends: [friend('a', '苏野')], now: NOW + 30_000 })
  await screen.setProps({ refreshing: false })
  // Lets the observer deliver its records first; disconnect throws away those still pending, and
  // the test would pass without having seen them.
  await vi.advanceTimersByTimeAsync(0)
  watcher.disconnect()
  expect(changes).toEqual([])
  // One full day later the same message reads as yesterday's, which proves that a real change does
  // draw a new frame.
  await screen.setProps({ now: NOW + 86_400_000 })
  await vi.advanceTimersByTimeAsync(0)
  expect(screen.find('.hub-frame--candidate').text()).toContain('昨天 08:00')
  screen.unmount()
})

it('brings people back to the row by which they left, though it was drawn anew meanwhile', async () => {
  const page = { id: 7, route: 'pages/social/messages', fullPath: 'pages/social/messages', options: {} }
  const unreadCount = ref(3)
  const screen = mount(
    defineComponent(() => {
      providePage(page)
      return () =>
        h(MessagesHubScreen, {
          now: NOW,
          phase: 'ready' as const,
          friends: [friend('a', '苏野')],
          conversations: [talk('a', 8, { unreadCount: unreadCount.value })],
        })
    }),
    { attachTo: document.body },
  )
  const loadPictures = async () => {
    await vi.advanceTimersByTimeAsync(300)
    for (const picture of screen.findAll('.hub-frame img')) await picture.trigger('load')
    await vi.advanceTimersByTimeAsync(0)
  }
  await loadPictures()
  screen.get<HTMLElement>('[data-hub-key="a"]').element.focus()
  // Sent while the row still has the focus; the blur comes after it, as the row has to be known by
  // then.
  pageEvents.emit('hide', page)
  ;(document.activeElement as HTMLElement).blur()
  // Going from 3 unread to 0 changes the row, so a new frame is drawn while the page is hidden.
  unreadCount.value = 0
  await loadPictures()
  pageEvents.emit('show', page)
  // Looks the row up again, since the element focused at the start may have been replaced.
  expect(document.activeElement).toBe(screen.get('[data-hub-key="a"]').element)
  screen.unmount()
})
