/*
 * Fills three notification screens: the inbox, the list of message rows and the detail page.
 * `notice` and `row` complete partial records, `inbox`, `list` and `detail` are the normal props
 * of each screen, and the states spread those and change what differs. All three screens share one
 * shell setting.
 */
import type { NotificationInboxRow } from '@/features/social/notifications/notification-inbox-row'
import type { MessageRow } from '@/features/social/notifications/message-row'
import { sampleOf } from '../screen-sample'

const LONG = '你的故事《一个名字长得没有人能一口气念完的夏天》已经写完，共三十六章，点击就可以开始阅读，也可以先改书名'
/**
 * The `target` is built from the id, so notice `1` points to `notification:1`. An override of `id`
 * through `more` would not change it, since the target uses the argument.
 */
const notice = (id: string, title: string, more: Partial<NotificationInboxRow> = {}): NotificationInboxRow => ({
  id,
  title,
  detail: '上周的播放收益已经到账，可在收益中查看。',
  target: `notification:${id}`,
  kind: 'earnings',
  category: '收益消息',
  time: '09:05',
  group: '今天',
  unread: false,
  ...more,
})
/**
 * Covers each layout case once: unread, very long text in title and detail, a different day group,
 * and a notice whose time and group are empty.
 */
const notices = [
  notice('1', '收益已入账', { unread: true }),
  notice('2', LONG, { kind: 'creation', category: '创作消息', detail: LONG, unread: true }),
  notice('3', '客服回复了你', { kind: 'support', category: '服务消息', time: '昨天 21:30', group: '昨天' }),
  notice('4', '欢迎来到 Tavlo', { kind: 'system', category: '系统消息', time: '', group: '' }),
]
const inbox = { title: '系统消息', rows: notices, loading: false, refreshing: false, error: '', sessionExpired: false }

const row = (id: string, title: string, more: Partial<MessageRow> = {}): MessageRow => ({
  id,
  title,
  avatar: '互',
  detail: '陈默：雨声配得太好了',
  action: '查看',
  target: 'user-profile',
  time: '12/24 09:05',
  unreadCount: 0,
  ...more,
})
/**
 * The unread counts 1, 120 and 0 cover a single digit, a three-digit number and no unread
 * messages; the largest count sits on the row with the longest text.
 */
const rows = [
  row('1', '收到评论', { unreadCount: 1 }),
  row('2', LONG, { detail: LONG, unreadCount: 120 }),
  row('3', '收到点赞'),
]
const list = {
  title: '互动通知',
  icon: 'message' as const,
  rows,
  canRefresh: true,
  refreshing: false,
  loading: false,
  error: '',
}
const intro = '与你相关的互动通知会汇总在这里。'
/**
 * Inherits the rows and flags of `list`, so changing those also changes the stranger states.
 * `intro` is not part of `list` and is therefore absent here.
 */
const strangers = {
  ...list,
  title: '陌生人私信',
  appearance: 'strangers' as const,
  leadsToPrivacy: true,
  tip: '仅展示未建立好友关系的私信请求。',
}

/**
 * `as const` on `primary` and `secondary` keeps each a fixed pair of label and action. Without it
 * they would widen to arrays of strings and lose their length and literal values.
 */
const detail = {
  title: '通知详情',
  badge: '收益消息',
  heading: '收益已入账',
  loading: false,
  description: '上周的播放收益已经到账，可在收益中查看。',
  facts: [
    { label: '消息类型', value: '收益消息' },
    { label: '关联内容', value: '可查看' },
  ],
  primary: ['查看详情', 'notification'] as const,
  secondary: ['返回消息', 'none'] as const,
}
const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const

/**
 * `failed` and `old` carry the same error; `old` keeps its rows, which shows a failed refresh over
 * earlier content. On the detail page, `primary: undefined` removes the button pair that the
 * spread would bring in, and `missing` separates a notice that is not there (`empty`) from one
 * that could not be loaded (`error`).
 */
export default {
  NotificationInboxScreen: sampleOf(() => import('@/features/social/notifications/NotificationInboxScreen.vue'), {
    route: 'pages/social/message-audit-list',
    shell,
    states: {
      ready: inbox,
      loading: { ...inbox, rows: [], loading: true },
      failed: { ...inbox, rows: [], error: '通知加载结果未知，请重试' },
      old: { ...inbox, error: '通知加载结果未知，请重试' },
      empty: { ...inbox, rows: [] },
      expired: { ...inbox, sessionExpired: true },
    },
  }),
  MessageRowsScreen: sampleOf(() => import('@/features/social/notifications/MessageRowsScreen.vue'), {
    route: 'pages/social/message-following-updates',
    shell,
    states: {
      ready: { ...list, intro },
      loading: { ...list, rows: [], loading: true },
      failed: { ...list, rows: [], error: '通知加载结果未知，请重试' },
      old: { ...list, error: '通知加载结果未知，请重试' },
      empty: { ...list, rows: [] },
      strangers,
      'no strangers': { ...strangers, rows: [] },
      'strangers failed': { ...strangers, rows: [], error: '消息暂不可用，请重试' },
    },
  }),
  MessageDetailScreen: sampleOf(() => import('@/features/social/notifications/MessageDetailScreen.vue'), {
    route: 'pages/social/message-system-detail',
    shell,
    states: {
      ready: detail,
      loading: { ...detail, facts: [], primary: undefined, loading: true },
      long: { ...detail, heading: LONG, description: LONG, trouble: '该通知入口已经处理' },
      missing: {
        ...detail,
        badge: '通知',
        heading: '通知详情未就绪',
        facts: [],
        primary: undefined,
        description: '通知不属于当前会话或已失效',
        missing: 'empty',
      },
      failed: {
        ...detail,
        heading: '通知详情未就绪',
        facts: [],
        primary: undefined,
        description: '通知加载结果未知，请重试',
        missing: 'error',
      },
    },
  }),
}
