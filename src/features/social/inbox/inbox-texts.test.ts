/*
 * Checks the words that the inbox shows: times, previews of conversations, titles and details of
 * notifications, and the rows built from them. Tables pair an input with its text, and small
 * builders fill in the fields that a case doesn't care about. Links start with the app's own share
 * origin where a label for a public page is expected, because the same path elsewhere gets none.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { publicShareOrigin } from '@/lib/share-url'
import type { ConversationSummary, NotificationItem } from './inbox-records'
import { buildNotificationRows, conversationPreview, formatHubTime, notificationText } from './inbox-texts'

/**
 * Built from local parts, like the instants below, so the labels come out the same in whatever
 * zone the tests run. Months count from 0: 11 is December.
 */
const NOW = new Date(2026, 11, 24, 12, 0).getTime()
it.each([
  [new Date(2026, 11, 24, 9, 5).toISOString(), '09:05'],
  [new Date(2026, 2, 1, 8, 0).toISOString(), '3月1日 08:00'],
  ['soon', ''],
  [null, ''],
])('tells when %s was', (instant, label) => expect(formatHubTime(instant, NOW)).toBe(label))

const row = (latestMessage: ConversationSummary['latestMessage'], unreadCount = 0): ConversationSummary => ({
  conversationId: 'c',
  participantIds: ['me', 'you'],
  folded: false,
  lastSequence: 9,
  readThroughSequence: 0,
  unreadCount,
  latestMessage,
})
// Several links are cut off in their query, as a shortened last message may be. The path is still
// whole, and that is enough for a label. Words beside a link to a work follow the label, while an
// invitation shows its name alone. The link to another site stays plain text despite its familiar
// path.
it.each([
  [row({ kind: 'text', text: '' }), '打开会话查看消息'],
  [row({ kind: 'image', text: null }), '[图片消息]'],
  [row({ kind: 'watch_party_invite', text: null }), '[一起看邀请]'],
  [
    row({ kind: 'text', text: `邀请你出演「孙女」 ${publicShareOrigin}/pages/cast/cast-accept?invitationId=1&cap` }),
    '[参演邀请]',
  ],
  [row({ kind: 'text', text: `${publicShareOrigin}/pages/launch/support-h5?premiereId=rain&si` }), '[首映邀请]'],
  [row({ kind: 'text', text: `${publicShareOrigin}/pages/launch/launch-watch-reserve-h5?premi` }), '[首映邀请]'],
  [row({ kind: 'text', text: `${publicShareOrigin}/pages/h5/share-page?id=rain&utm_id=a|b` }), '[视频]'],
  [row({ kind: 'text', text: `最后一集！\n${publicShareOrigin}/pages/h5/share-page?id=ra` }), '[视频] 最后一集！'],
  [row({ kind: 'text', text: `${publicShareOrigin}/pages/consume/user-profile?userId=1` }), '[名片]'],
  [
    row({ kind: 'text', text: '看 https://example.com/pages/h5/share-page?id=rain' }),
    expect.stringContaining('看 https'),
  ],
  [row(null, 3), '未读 3 条消息'],
  [row(undefined), '打开会话查看消息'],
])('tells what was said last: %#', (conversation, text) => expect(conversationPreview(conversation)).toEqual(text))

const notice = (more: Partial<NotificationItem>): NotificationItem => ({
  notificationId: 'n',
  kind: 'system',
  cursor: 1,
  deepLinkKind: 'none',
  resourceRef: null,
  payload: {},
  ...more,
})
// A blank title and a body that is no text both fall back to the usual words. Of 81 characters 79
// stay, so that with "…" there are 80. A creation notice whose payload names a draft doesn't count
// as a finished novel.
it.each<[Partial<NotificationItem>, object]>([
  [{ payload: { title: ' ', body: 7 } }, { title: '系统消息', detail: '有一条新的系统消息' }],
  [{ payload: { title: '雨'.repeat(81) } }, { title: `${'雨'.repeat(79)}…` }],
  [{ kind: 'creation', deepLinkKind: 'novel' }, { detail: '故事文稿已生成，点击查看' }],
  [{ kind: 'creation', deepLinkKind: 'novel', payload: { type: 'draft' } }, { detail: '有一条新的创作消息' }],
])('tells what happened: %j', (more, text) => expect(notificationText(notice(more))).toMatchObject(text))

it('lists the newest first, and what people did apart', () => {
  const notices = [
    notice({ readAt: null }),
    notice({ cursor: 2, kind: 'interaction' }),
    notice({ cursor: 3, kind: 'earnings', deepLinkKind: 'earnings' }),
  ]
  // Cursor 3 comes before 1, and the interaction with cursor 2 is left out. The first row counts
  // as read because its readAt is undefined and not null.
  expect(buildNotificationRows(notices, 'system-inbox')).toMatchObject([
    { cursor: 3, hot: true, unreadCount: 0, avatar: '收' },
    { cursor: 1, hot: false, unreadCount: 1 },
  ])
  expect(buildNotificationRows(notices, 'interaction')).toHaveLength(1)
})

it('tells when a notice came by the clock that the phone has now, also after a flight', () => {
  // Registered before the zone is first changed, so it is put back even when the expectation
  // fails.
  onTestFinished(() => void vi.unstubAllEnvs())
  const timeIn = (zone: string): string | undefined => {
    vi.stubEnv('TZ', zone)
    return buildNotificationRows([notice({ createdAt: '2026-05-03T06:05:00Z' })], 'all')[0]?.time
  }
  // 06:05 UTC is 14:05 in Shanghai and 23:05 of the day before in Los Angeles. Asking for both in
  // one run would expose a zone that was remembered from the first call.
  expect([timeIn('Asia/Shanghai'), timeIn('America/Los_Angeles')]).toEqual(['5/3 14:05', '5/2 23:05'])
})
