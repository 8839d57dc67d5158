/*
 * Supplies the states of the screens where works are found, read about and shared: drama, novel
 * and promo details, reviews, credits, search and the share page. Each group starts from one
 * complete object, and the other states spread it and override what failed, is missing or is still
 * loading. The sample story, drama and reviews recur throughout, so the screens show the same
 * works. States named 'half read' hold content together with a failure, where failed has the
 * failure alone.
 */
import type { ReleaseConsumption } from '@/features/consume/content/release-consumption'
import type { SearchTabState } from '@/features/consume/search/search-store'
import { sampleOf } from '../screen-sample'
import { LONG_NAME, sampleDrama, sampleReviews, sampleStatistics, sampleStory } from '../sample-works'

const FAILED = '网络不稳定，请稍后重试'
/**
 * Its chapterCount repeats that of story below, as both describe the same sample story; keep the
 * two equal.
 */
const original = { state: 'ready', card: sampleStory, chapterCount: 26 } as const
/**
 * Shared by the drama page and the share page. A null shareCount is a count that is not known,
 * which is not the same as 0.
 */
const counts = { playCount: 128_000, likeCount: 9800, workCommentCount: 236, favoriteCount: 1200, shareCount: null }

/**
 * The commentCount of 36 equals the total of the reviews sample, while workCommentCount, spread in
 * from counts, is 236. The two are separate fields, so the spread at the end does not overwrite
 * the first.
 */
const drama = {
  card: sampleDrama,
  canPlay: true,
  originalStory: original,
  publishedYear: 2026,
  episodeCount: 24,
  commentCount: 36,
  reviews: sampleReviews,
  reviewStats: sampleStatistics,
  reviewsLoaded: true,
  ...counts,
}
const story = { card: sampleStory, availability: 'available', wordCount: 103_200, chapterCount: 26 }
/**
 * The phase is the literal 'ready' here, and the states replace it after the spread. Where the
 * card is null, the phase tells loading, failed and empty apart.
 */
const promo = {
  phase: 'ready',
  card: sampleStory,
  loading: false,
  canPlay: true,
  message: '',
  playbackMessage: '',
} as const

/**
 * A list already read, with the reader's own review kept apart from the others. The list, the own
 * review and the focused review each have their own message, so the 'half read' state can fail all
 * three while the list stays in view.
 */
const reviews = {
  reviews: sampleReviews,
  stats: sampleStatistics,
  total: 36,
  loading: false,
  initialized: true,
  message: null,
  canLoadMore: true,
  myReview: {
    commentId: 'mine',
    releaseId: 'sample-drama',
    body: '看了三遍，每一遍都在同一个地方停下来。',
    rating: 4,
    createdAt: '2026-12-24T01:00:00Z',
    authorAvatarUrl: null,
  },
  myReviewMessage: null,
  myReviewLoading: false,
  focusMessage: '',
  focusRetryable: false,
  focusLoading: false,
}
/**
 * Nothing read yet: initialized is false and the total is null, not 0. The empty state sets
 * initialized back to true, which is how a finished read without reviews differs from one that has
 * not finished, and it also turns canLoadMore off.
 */
const noReviews = { ...reviews, initialized: false, reviews: [], stats: null, total: null, myReview: null }

/**
 * The drama stands here twice, so each card gets a releaseId from its place, found-0 to found-2,
 * to keep them distinct. The third has no cover, to show what is drawn in its place.
 */
const works = [sampleStory, sampleDrama, { ...sampleDrama, coverUrl: null, title: '灯塔' }].map((card, place) => ({
  ...card,
  releaseId: `found-${place}`,
}))
/**
 * The place also picks the bio: 0 is falsy and gets the long text, 1 gets an empty one. So the
 * long name comes with a long bio, and the short name with none.
 */
const people = [LONG_NAME, '林晚'].map((displayName, place) => ({
  userId: `u${place}`,
  publicUserId: `1000${place}`,
  displayName,
  bio: place ? '' : '写信的人，也收信。住在一条很长很长的街上，街的尽头是海，海的那边还是街',
  tags: [],
  avatarUrl: null,
}))
/**
 * Wraps a partial store in the defaults of a finished search without results; the given fields are
 * spread last and win. For example, { phase: 'error' } alone keeps items empty and gives the
 * failed state, while adding items: works gives 'half read'. The query also fills typed, so the
 * text in the box matches the term searched for; idle passes an empty one.
 */
const search = (store: Partial<SearchTabState>, query = '书店', activeTab: 'story' | 'user' = 'story') => ({
  activeTab,
  term: { query, tag: null, typed: query },
  store: { items: [], nextCursor: null, phase: 'ready' as const, error: null, requestGeneration: 1, ...store },
})

/**
 * Here the reviews are nested as items, statistics and isLoaded, unlike the flat fields of the
 * drama page, so the two samples cannot be swapped.
 */
const shared = {
  phase: 'ready',
  playbackLoading: false,
  playbackMessage: '',
  canPlay: true,
  reviews: { items: sampleReviews, statistics: sampleStatistics, isLoaded: true },
  reviewsLoading: false,
  reviewsMessage: '',
} as const
/**
 * The type leaves out the card, so each state has to add its own. The commentCount is taken from
 * workCommentCount, which makes both 236 here, unlike on the drama page.
 */
const access: Omit<ReleaseConsumption, 'card'> = {
  capability: { kind: 'drama', state: 'ready', reasonCode: null, componentIds: ['e1'], episodeCount: 24 },
  originalStory: original,
  publishedAt: '2026-03-01T08:00:00Z',
  commentCount: counts.workCommentCount,
  ...counts,
}

/**
 * SharePageScreen changes its content by the card alone: the promo state is the sample story with
 * its contentKind replaced. In SearchScreen the people states must pass 'user' as the tab, because
 * the helper falls back to 'story'.
 */
export default {
  DramaDetailScreen: sampleOf(() => import('@/features/consume/drama-detail/DramaDetailScreen.vue'), {
    route: 'pages/consume/drama-detail',
    shell: { insetTop: 'immersive' },
    states: {
      full: drama,
      'half read': { ...drama, message: FAILED, originalStory: { state: 'error' }, canPlay: false },
      loading: { card: null, phase: 'loading', loading: true },
      failed: { card: null, phase: 'error', message: FAILED },
      empty: { card: null, phase: 'empty' },
    },
  }),
  // It takes its colours from the drama's page, over which it lies.
  DramaVideoSwitchScreen: sampleOf(() => import('@/features/consume/drama-detail/DramaDetailScreen.vue'), {
    route: 'pages/consume/drama-detail',
    shell: { insetTop: 'immersive' },
    states: {
      full: { ...drama, authorVideosVisible: true, authorVideos: [sampleDrama, ...works] },
      failed: { ...drama, authorVideosVisible: true, authorVideos: [sampleDrama], authorVideosMessage: FAILED },
    },
  }),
  NovelDetailScreen: sampleOf(() => import('@/features/consume/novel-detail/NovelDetailScreen.vue'), {
    route: 'pages/consume/novel-detail',
    states: {
      full: story,
      own: { ...story, creatorActions: true, canOpenPromo: true, canCreateDrama: true, creatorEdition: 'family' },
      'half read': { ...story, creatorActions: true, detailMessage: FAILED, productionCheckError: true },
      loading: { card: null, availability: 'empty', phase: 'loading' },
      failed: { card: null, availability: 'empty', phase: 'error', detailMessage: FAILED },
      empty: { card: null, availability: 'unavailable' },
    },
  }),
  PromoVideoDetailScreen: sampleOf(() => import('@/features/consume/promo-detail/PromoVideoDetailScreen.vue'), {
    route: 'pages/consume/promo-video-detail',
    states: {
      full: { ...promo, originalStory: original },
      'half read': { ...promo, originalStory: { state: 'error' }, canPlay: false, playbackMessage: FAILED },
      loading: { ...promo, card: null, phase: 'loading' },
      failed: { ...promo, card: null, phase: 'error', message: FAILED },
      empty: { ...promo, card: null, phase: 'empty', message: '作品可能已下架或仅对部分用户开放' },
    },
  }),
  ReviewsListScreen: sampleOf(() => import('@/features/consume/reviews/ReviewsListScreen.vue'), {
    route: 'pages/consume/reviews-list',
    states: {
      full: reviews,
      'half read': {
        ...reviews,
        message: FAILED,
        myReviewMessage: '我的剧评暂时无法加载',
        focusMessage: '这条剧评已不可见',
      },
      loading: { ...noReviews, loading: true },
      failed: { ...noReviews, message: FAILED },
      empty: { ...noReviews, initialized: true, canLoadMore: false },
    },
  }),
  CreatorListScreen: sampleOf(() => import('@/features/consume/credits/CreatorListScreen.vue'), {
    route: 'pages/consume/creator-list',
    states: {
      full: {
        creators: [{ name: LONG_NAME, role: '作者', userId: 'u1', avatarUrl: null }],
        loading: false,
        message: '',
        retryable: false,
      },
      loading: { creators: [], loading: true, message: '', retryable: false },
      failed: { creators: [], loading: false, message: '主创资料暂不可用', retryable: true },
      empty: { creators: [], loading: false, message: '', retryable: false },
    },
  }),
  CastListScreen: sampleOf(() => import('@/features/consume/credits/CastListScreen.vue'), {
    route: 'pages/consume/cast-list',
    states: {
      full: {
        cast: [
          { name: LONG_NAME, role: '摆渡人' },
          { name: '阿诺', role: '孙女' },
        ],
      },
      empty: {},
    },
  }),
  SearchScreen: sampleOf(() => import('@/features/consume/search/SearchScreen.vue'), {
    route: 'pages/consume/search',
    states: {
      full: search({ items: works, nextCursor: 'c' }),
      people: search({ items: people }, '书店', 'user'),
      'half read': search({ items: works, phase: 'error' }),
      idle: search({ phase: 'idle' }, ''),
      loading: search({ phase: 'loading' }),
      'people loading': search({ phase: 'loading' }, '书店', 'user'),
      failed: search({ phase: 'error' }),
      empty: search({ phase: 'empty' }),
    },
  }),
  SharePageScreen: sampleOf(() => import('@/features/consume/share-page/SharePageScreen.vue'), {
    route: 'pages/h5/share-page',
    states: {
      story: { ...shared, access: { ...access, card: sampleStory } },
      drama: { ...shared, access: { ...access, card: sampleDrama } },
      promo: { ...shared, access: { ...access, card: { ...sampleStory, contentKind: 'promo_video' } } },
      loading: { ...shared, access: null, phase: 'loading' },
      failed: { ...shared, access: null, phase: 'error' },
    },
  }),
}
