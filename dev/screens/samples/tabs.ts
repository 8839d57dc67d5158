/*
 * Sample states for the messages tab, as a guest sees it and as the hub shows it. Friends are made
 * from a list of names and conversations from the friends, so both have the same people in the
 * same order.
 */
import { sampleOf } from '../screen-sample'

/**
 * A fixed moment, also given to the screen as "now", so that the distance to the sample times is
 * the same on every run.
 */
const NOW = Date.parse('2026-12-24T20:30:00+08:00')
const hub = { now: NOW, phase: 'ready' } as const
const NAMES = ['林晚', '一个名字很长很长、怎么都说不完的朋友', '苏野', '用户', '唐梨', '周一不上班', '阿诺']
/**
 * Every third place, from 1 on, has no avatar, and the others take five pictures in turn: 1 and 4
 * get null, and 5 gets friend-1 again, like 0.
 */
const friends = NAMES.map((name, place) => ({
  userId: `friend-${place}`,
  name,
  description: '',
  action: 'message' as const,
  avatarUrl: place % 3 === 1 ? null : `/static/messages-ui/friend-${(place % 5) + 1}.svg`,
}))
/**
 * Each talk is 13 hours older than the one before: 20:30 on the 24th (UTC+8), then 07:30, then
 * 18:30 on the 23rd. Only four unread counts are listed, so from place 4 on it is 0.
 */
const conversations = friends.map(({ userId, name: displayName, avatarUrl }, place) => ({
  conversationId: `talk-${place}`,
  participantIds: ['me', userId] as [string, string],
  folded: false,
  lastSequence: 200,
  readThroughSequence: 0,
  unreadCount: [2, 0, 128, 0][place] ?? 0,
  latestMessage: { kind: 'text' as const, text: '今天的云，像不像第二集的天空？我在天台上看了很久，直到下雨。' },
  peer: { userId, displayName, avatarUrl },
  lastMessageAt: new Date(NOW - place * 13 * 3_600_000).toISOString(),
}))
const notifications = (['interaction', 'system'] as const).map((kind, place) => ({
  notificationId: kind,
  kind,
  cursor: place + 1,
  deepLinkKind: 'none' as const,
  resourceRef: null,
  readAt: null,
  payload: { title: '收到点赞' },
  createdAt: '2026-12-24T12:00:00Z',
}))

export default {
  TabGuestScreen: sampleOf(() => import('@/features/account/TabGuestScreen.vue'), {
    route: 'pages/social/messages',
    // It brings its own.
    shell: { insetTop: 'immersive' },
    states: { guest: { tab: 'message', subtitle: '登录后查看消息与会话' } },
  }),
  MessagesHubScreen: sampleOf(() => import('@/features/social/hub/MessagesHubScreen.vue'), {
    route: 'pages/social/messages',
    shell: { tab: 'message', bodyMode: 'overlay' },
    states: {
      samples: { visualSeed: true, now: NOW },
      full: { ...hub, friends, conversations, notifications },
      loading: { now: NOW },
      failed: { ...hub, phase: 'error', friendsLoaded: false, friendsError: '朋友列表读取失败' },
      empty: { ...hub, phase: 'empty' },
    },
  }),
}
