/*
 * Builds fixed props for the interaction inbox screen and registers one set per state with
 * `sampleOf`. Small factories turn a few overrides into full items, two item lists fill the `feed`
 * and `followers` pages, and `ready` joins those pages with a fixed clock and inert actions. Each
 * other state spreads `ready` and replaces just the part it shows, so a change to `ready` reaches
 * all of them.
 */
import type { InteractionItem } from '@/features/social/interactions/interaction-records'
import type { InteractionActions } from '@/features/social/interactions/use-interaction-inbox'
import { sampleOf } from '../screen-sample'

/**
 * A fixed clock keeps relative times stable between runs: the default `createdAt` of 12:05 is 1
 * hour 55 minutes before this 14:00.
 */
const NOW = Date.parse('2026-12-24T14:00:00Z')
const person = (userId: string, displayName: string, more: Partial<NonNullable<InteractionItem['actor']>> = {}) => ({
  userId,
  displayName,
  avatarUrl: null,
  relationship: null,
  followsViewer: false,
  ...more,
})
/**
 * The title doubles as `releaseId`, so two works with the same title also share an id.
 */
const work = (title: string, kind: 'drama' | 'novel' = 'drama') => ({
  releaseId: title,
  kind,
  title,
  coverUrl: null,
  coverMediaId: null,
})
/**
 * `more` is spread last and wins over the defaults. Items are read by default, so an unread one
 * has to pass `readAt: null` explicitly.
 */
const interaction = (id: string, more: Partial<InteractionItem>): InteractionItem => ({
  notificationId: id,
  cursor: 1,
  action: 'like',
  title: '收到点赞',
  body: '陈默赞了你的作品',
  canOpenDetail: true,
  createdAt: '2026-12-24T12:05:00Z',
  readAt: '2026-12-24T12:30:00Z',
  comment: null,
  actor: person('chenmo', '陈默', { relationship: 'mutual' }),
  content: work('雨夜来信'),
  ...more,
})
const LONG = '一个名字长得没有人能一口气念完的人👩‍🚀和她的朋友们'
/**
 * Order matters here: the `replying` state picks its target by position, `feed[1]`, which is the
 * item carrying a comment. Item 5 covers the sparse case, with no actor, no content and no detail
 * to open.
 */
const feed = [
  interaction('1', { readAt: null }),
  interaction('2', {
    action: 'comment',
    actor: person('long', LONG, { followsViewer: true }),
    readAt: null,
    comment: {
      commentId: 'c',
      kind: 'basic',
      body: '最后一句台词封神，我妈说比电视台的好看，她昨天一口气看到凌晨三点，今天又从头来过。',
    },
  }),
  interaction('3', { action: 'favorite', content: work(LONG, 'novel') }),
  interaction('4', { action: 'flower' }),
  interaction('5', { action: 'unknown', actor: null, content: null, canOpenDetail: false, readAt: null }),
]
const followers = [
  interaction('6', {
    action: 'follow',
    content: null,
    actor: person('suye', '苏野', { followsViewer: true }),
    readAt: null,
  }),
  interaction('7', { action: 'follow', content: null, actor: person('long', LONG) }),
]

const nothing = { items: [], loading: false, more: null, error: '' }
const pages = { feed: { ...nothing, items: feed, more: 'more' as const }, followers: { ...nothing, items: followers } }
const ignore = (): void => {}
const actions: InteractionActions = {
  openProfile: ignore,
  openWork: ignore,
  openComment: ignore,
  openDetail: ignore,
  reply: ignore,
  message: ignore,
  markRead: ignore,
}
const ready = {
  tab: 'feed' as const,
  pages,
  sessionExpired: false,
  now: NOW,
  actions,
  replyTarget: null,
  draft: '',
  sending: false,
  messaging: false,
}

/**
 * `failed` has an error and no items, while `more failed` keeps the loaded feed beside the error.
 * States that swap the feed leave the followers page filled.
 */
export default {
  InteractionInboxScreen: sampleOf(() => import('@/features/social/interactions/InteractionInboxScreen.vue'), {
    route: 'pages/social/message-reactions',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      ready,
      followers: { ...ready, tab: 'followers' },
      loading: { ...ready, pages: { ...pages, feed: { ...nothing, loading: true } } },
      failed: { ...ready, pages: { ...pages, feed: { ...nothing, error: '互动消息暂时无法加载，请稍后重试' } } },
      'more failed': {
        ...ready,
        pages: { ...pages, feed: { ...pages.feed, error: '互动消息暂时无法加载，请稍后重试' } },
      },
      empty: { ...ready, pages: { ...pages, feed: nothing } },
      expired: { ...ready, sessionExpired: true },
      replying: { ...ready, replyTarget: feed[1] ?? null, draft: '谢谢阿姨' },
    },
  }),
}
