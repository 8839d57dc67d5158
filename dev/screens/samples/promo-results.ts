/*
 * Builds props for previewing the finished promo, share and creation-list screens, with each entry
 * pairing a lazily imported component with a route and a set of named states. Base objects hold
 * the props of an ordinary screen, and states spread one of them before changing a few fields, so
 * the order of the spreads decides which value wins. The share-center states go through one
 * function instead, because their publication flag, delete permission and actions all have to
 * follow the review status.
 */
import type { PromoReviewStatus } from '@/features/create/works/promo-states'
import { emptyPromoCreations } from '@/features/promo/creations/creations-state'
import { promoVideoActions } from '@/features/promo/creations/list/promo-video-actions'
import { sampleOf } from '../screen-sample'
import { LONG_NAME, LONG_TITLE, sampleDrama, sampleStory } from '../sample-works'

/**
 * The loading and failed states both clear assetUrl and showSuccess together, so neither announces
 * success without a film. They then differ in one field: loading sets its flag, while failed
 * carries a message.
 */
const done = {
  context: {
    headline: '宣发视频结果',
    qualityLabel: '以服务端生成结果为准',
    costLabel: '以服务端账本为准',
    durationLabel: '1 分 28 秒',
    styleLabel: '以作品参数为准',
  },
  starringMode: 'ai',
  title: LONG_TITLE,
  assetUrl: 'https://media.tavlo.test/films/rain.mp4',
  posterUrl: sampleDrama.coverUrl ?? '',
  showSuccess: true,
} as const
/**
 * The loading and failed share states do not spread this base. They pass only an empty title and
 * cover label, plus a message on failure, so loaded, canPublish and canSave are absent there
 * rather than false.
 */
const share = {
  title: LONG_TITLE,
  loaded: true,
  canPublish: true,
  canSave: true,
  coverLabel: '原封面',
  originalCover: true,
  coverUrl: sampleDrama.coverUrl,
} as const

/**
 * These inputs to the action list are the same for each review status, so they stay outside
 * centerOf, which adds the status, the published flag and the release id.
 */
const video = { vodState: 'ready', finalCutState: 'confirmed', finalCutMediaId: 'cut' } as const
/**
 * One status drives three results. 'published' sets published to true both here and in the input
 * to promoVideoActions, 'rejected' sets canDeletePromo, and 'unknown' leaves both flags false. The
 * actions are computed during this call, so a field spread over the result later changes that
 * field alone and does not recompute them.
 */
const centerOf = (reviewStatus: PromoReviewStatus) => ({
  title: LONG_TITLE,
  coverUrl: sampleDrama.coverUrl ?? '',
  ownerDisplayName: LONG_NAME,
  originalStory: { state: 'ready', card: sampleStory, chapterCount: 26 } as const,
  published: reviewStatus === 'published',
  reviewStatus,
  hydrating: false,
  hydrateFailed: false,
  missingAsset: false,
  canDeletePromo: reviewStatus === 'rejected',
  deletePending: false,
  deletionFailure: '',
  vodState: 'ready' as const,
  assetUrl: done.assetUrl,
  actions: promoVideoActions({
    ...video,
    reviewStatus,
    published: reviewStatus === 'published',
    releaseId: sampleDrama.releaseId,
  }),
  sharePending: false,
  statusMessage: '',
})
/**
 * Adds the reason text to the rejected result, which already has canDeletePromo true. The deleting
 * and deletion-failed states build on it for that permission.
 */
const rejected = { ...centerOf('rejected'), reviewReason: '封面上有其他平台的标志，请更换后重新提交。' }

const nothing = emptyPromoCreations('linwan')
/**
 * Marks a list as read but empty. It serves as the asset list and as the base for the production
 * list, which is how the empty state differs from one that is still loading.
 */
const read = { ...nothing.assets, items: [], loaded: true }
/**
 * Holds what the production rows share. Rows must add their own id, title and status label.
 */
const production = {
  ownerUserId: 'linwan',
  workId: 'work',
  versionId: 'version',
  state: 'accepted',
  description: '',
  canContinue: true,
  createdAt: null,
} as const
/**
 * The ids double as keys of productionCoverSources in the full state, so renaming one means
 * renaming its key there. The second row has an empty cover source and is the one that carries
 * progress.
 */
const productions = [
  { ...production, id: 'a', title: LONG_TITLE, statusLabel: '素材已确认' },
  {
    ...production,
    id: 'b',
    title: '灯塔',
    statusLabel: '正在生成',
    needsProgress: true,
    progress: { stage: 'generating' },
  },
] as const

/**
 * Components are passed as import functions, so a screen's module loads only when its function is
 * called. The state objects, by contrast, are built as soon as this module is evaluated.
 */
export default {
  StoryPromoList: sampleOf(() => import('@/features/promo/creations/list/StoryPromoList.vue'), {
    route: 'pages/create/my-stories',
    shell: { bodyMode: 'reserved', style: { padding: '0 16px' } },
    states: {
      full: {
        state: { ...nothing, assets: read, productions: { ...read, items: productions } },
        authorLabel: LONG_NAME,
        productionCoverSources: { a: sampleDrama.coverUrl ?? '', b: '' },
      },
      loading: { state: { ...nothing, assets: { ...nothing.assets, loading: true } } },
      failed: { state: { ...nothing, assets: { ...nothing.assets, error: '宣发视频列表暂不可用，请重试' } } },
      empty: { state: { ...nothing, assets: read, productions: { ...read, items: [] } } },
    },
  }),
  TrailerDoneScreen: sampleOf(() => import('@/features/promo/results/finished/TrailerDoneScreen.vue'), {
    route: 'pages/trailer/trailer-done',
    states: {
      full: done,
      loading: { ...done, assetUrl: null, showSuccess: false, loading: true },
      failed: {
        ...done,
        assetUrl: null,
        showSuccess: false,
        statusMessage: '原制作的成片暂不可播放，请返回重新检查',
      },
    },
  }),
  TrailerShareScreen: sampleOf(() => import('@/features/promo/results/publish/TrailerShareScreen.vue'), {
    route: 'pages/trailer/trailer-share',
    states: {
      full: { ...share, problem: '作品名称需为 2 至 14 个字，请先修改故事名称' },
      reviewing: { ...share, reviewing: true, reviewStatusLabel: '审核中' },
      submitting: { ...share, submitting: true },
      loading: { title: '', coverLabel: '' },
      failed: { title: '', coverLabel: '', statusMessage: '发布信息读取失败，请返回后重试' },
      empty: { ...share, coverUrl: null, coverLabel: '', canPublish: false },
    },
  }),
  PromoShareCenterScreen: sampleOf(() => import('@/features/promo/results/share-center/PromoShareCenterScreen.vue'), {
    route: 'pages/trailer/promo-share-center',
    states: {
      full: centerOf('published'),
      rejected: { ...rejected, vodState: 'transcoding' },
      deleting: { ...rejected, deletePending: true },
      'deletion failed': { ...rejected, deletionFailure: '网络异常，删除失败，请重试' },
      loading: { ...centerOf('unknown'), hydrating: true },
      failed: { ...centerOf('unknown'), hydrateFailed: true },
      empty: { ...centerOf('unknown'), hydrateFailed: true, missingAsset: true },
    },
  }),
}
