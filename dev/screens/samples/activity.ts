/*
 * Builds the states of the collection, history and comment centres from a few shared pieces. List
 * statuses derive from one another by spreading, cards come from one builder plus one unavailable
 * card, and each screen's states pair a status with the rows that suit it. The spreads are shallow
 * and the same objects serve several states, so a change to one piece shows in each state built on
 * it.
 */
import type { ActivityCard } from '@/features/me/activity/centers/activity-card'
import type { CommentCard } from '@/features/me/activity/centers/comment-cards'
import { MEDIA_ORIGIN } from '../../media-places'
import { LONG_TITLE } from '../sample-works'
import { sampleOf } from '../screen-sample'

const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const
/**
 * Base of a chain: ended switches off loading more, and loading and failed build on ended, so
 * neither of them offers another page. The tab is 'all' unless a state overrides it after the
 * spread.
 */
const ready = { tab: 'all', phase: 'ready', statusMessage: '', canLoadMore: true, isLoadingMore: false } as const
const ended = { ...ready, canLoadMore: false } as const
const loading = { ...ended, phase: 'loading' } as const
const failed = { ...ended, phase: 'error', statusMessage: '加载失败，请重试' } as const

const cover = { coverUrl: `${MEDIA_ORIGIN}/stills/rain-cover-1.jpg`, coverMediaId: null }
/**
 * The id doubles as the releaseId, and the card is always available with the shared cover. Cards
 * that cannot be opened come from gone instead.
 */
const work = (id: string, title: string, subtitle: string, kind: 'novel' | 'drama'): ActivityCard => ({
  id,
  releaseId: id,
  title,
  subtitle,
  kind,
  available: true,
  ...cover,
})
/**
 * A work that can no longer be opened: kind and both cover fields are null, so a screen must draw
 * it without them.
 */
const gone: ActivityCard = {
  id: 'gone',
  releaseId: 'gone',
  title: '内容暂不可用',
  subtitle: '该内容已不可访问',
  kind: null,
  available: false,
  coverUrl: null,
  coverMediaId: null,
}
const works = [
  work('w1', LONG_TITLE, '视频 · 已收藏', 'drama'),
  work('w2', '第七把钥匙', '故事 · 已收藏', 'novel'),
  gone,
]
const authors = [{ id: 'a1', name: '林晚', subtitle: '写雨，也写伞' }]

/**
 * The same cards with a kindLabel added. For gone the kind is null, so its label has to be the
 * neutral one.
 */
const rows = [
  { ...work('h1', LONG_TITLE, '进度 1 分 15 秒', 'drama'), kindLabel: '视频' },
  { ...work('h2', '第七把钥匙', '进度 第 12 章', 'novel'), kindLabel: '故事' },
  { ...gone, kindLabel: '内容' },
]
/**
 * Newest day first. The second day reuses the first row, so h1 stands under both days and row ids
 * are unique only within a day. The count labels are plain text and must be kept in step with
 * items by hand.
 */
const days = [
  { id: '2', label: '今天', countLabel: '已加载 3 条', items: rows },
  { id: '1', label: '2026年12月9日', countLabel: '已加载 1 条', items: rows.slice(0, 1) },
]
const history = { days, noticeMessage: '' }

const said: CommentCard = {
  id: 'c1',
  releaseId: 'w1',
  resourceKind: 'drama',
  available: true,
  context: '剧评',
  actionLabel: '查看剧评详情',
  body: '最后那个回头，我等了整整一个冬天。',
  workTitle: LONG_TITLE,
  dateLabel: '2026-12-20 04:05',
  target: 'reviews',
}
/**
 * Keeps the releaseId and date of said but replaces the texts and sets resourceKind to null, as a
 * comment whose work is out of reach.
 */
const hidden: CommentCard = {
  ...said,
  id: 'c2',
  resourceKind: null,
  available: false,
  context: '我的回复',
  target: 'player',
  body: '该评论已不可见',
  workTitle: '内容暂不可用',
  actionLabel: '内容暂不可用',
}
/**
 * The total is larger than the two items held here, which fits a list with more pages to load.
 */
const comments = { items: [said, hidden], total: 36 }
/**
 * Spread after a status so that its tab replaces 'all'. Put before it, the status would win.
 */
const reviews = { tab: 'review' } as const

/**
 * In the broken states a failure message stands beside rows that are already loaded, while in the
 * failed states there are no rows. An unread comment total is null, whereas 0 means it was read
 * and nothing was found.
 */
export default {
  CollectionCenterScreen: sampleOf(() => import('@/features/me/activity/centers/CollectionCenterScreen.vue'), {
    route: 'pages/me/collection-center',
    shell,
    states: {
      ready: { list: ready, works, authors },
      broken: { list: { ...ready, statusMessage: '加载失败，请重试' }, works },
      loading: { list: loading, works: [] },
      failed: { list: { ...failed, tab: 'novel' }, works: [] },
      empty: { list: { ...ended, tab: 'drama' }, works: [] },
    },
  }),
  HistoryCenterScreen: sampleOf(() => import('@/features/me/activity/centers/HistoryCenterScreen.vue'), {
    route: 'pages/me/history-center',
    shell,
    states: {
      ready: { ...history, list: ready },
      loading: { ...history, list: loading, days: [] },
      failed: { ...history, list: failed, days: [] },
      cleared: { list: ended, days: [], noticeMessage: '已清空 61 条记录' },
    },
  }),
  MyCommentsScreen: sampleOf(() => import('@/features/me/activity/centers/MyCommentsScreen.vue'), {
    route: 'pages/me/my-comments',
    shell,
    states: {
      ready: { ...comments, list: { ...ready, ...reviews } },
      broken: { ...comments, list: { ...ready, ...reviews, statusMessage: '评论加载结果未知，请重试' } },
      loading: { list: { ...loading, ...reviews }, items: [], total: null },
      failed: { list: { ...failed, ...reviews }, items: [], total: null },
      empty: { list: { ...ended, tab: 'comment' }, items: [], total: 0 },
    },
  }),
}
