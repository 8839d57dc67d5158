/*
 * Supplies preview props for the promo wizard, from the legacy entry and intro through
 * preparation, timeout, language choice and delivery to the generating screen. Small base objects
 * describe a screen at rest, and the states spread them with the fields that differ. The
 * generating screen is the exception: its states are computed by passing video states through
 * describeTrailerProgress, so its samples follow the real wording and phases.
 */
import { describeTrailerProgress } from '@/features/promo/results/generating/trailer-phase'
import { sampleOf } from '../screen-sample'
import { LONG_TITLE } from '../sample-works'

/**
 * Shared by the wizard steps that live on one page; the legacy entry and the generating screen
 * name their own routes.
 */
const WIZARD = 'pages/trailer/promo-creation'

/**
 * The loading state adds pointPolicyStatus to this base. The failed state lists its fields in full
 * because it changes both error and canReadExisting.
 */
const intro = { busy: false, error: '', canReadExisting: false }
const preparing = { title: LONG_TITLE, isRunning: false }
/**
 * The const assertion keeps action as the literal 'reload' instead of widening it to string.
 */
const retry = { action: 'reload', label: '重新加载资产', isRound: true } as const
/**
 * releasedPoints repeats the 340 written inside pointsStatus, so the two must be changed together.
 * With the 860 settled, the round comes to 1200 points.
 */
const timeout = {
  title: LONG_TITLE,
  pointsStatus: '已结算 860 积分，剩余 340 积分已退回。',
  releasedPoints: 340,
  error: '',
  isRunning: false,
}
/**
 * The waiting and requested states replace the language and also set submitDisabled. Only the
 * requested one sets languageLocked, next to videoRequested.
 */
const language = { language: 'mandarin', active: true }
/**
 * The nested delivery object is replaced whole, not merged, when a state overrides it. That is why
 * the failed state repeats asset_id 'video' while moving state to 'stored' and media_id from null
 * to 'cut'.
 */
const delivery = {
  active: false,
  title: LONG_TITLE,
  ownerId: 'linwan',
  receivingBusy: false,
  receivingError: '',
  delivery: { state: 'awaiting-content', asset_id: 'video', media_id: null },
  pointsStatus: '本轮已结算 860 积分',
} as const

/**
 * The generating states come from a list of video states, each turned into a pair of state name
 * and props. For example, 'none' is looked up as 'loading' and gets
 * describeTrailerProgress('none') with the fixed fields added after it. A new video state needs an
 * entry in both the list and the lookup, and the const assertion on the list is what lets its
 * values index the lookup with type checking.
 */
export default {
  PromoLegacyEntry: sampleOf(() => import('@/features/promo/wizard/legacy-entry/PromoLegacyEntry.vue'), {
    route: 'pages/trailer/trailer-settings',
    shell: { insetTop: 'immersive' },
    states: { loading: { failed: false }, failed: { failed: true } },
  }),
  PromoIntroScreen: sampleOf(() => import('@/features/promo/sheets/PromoIntroScreen.vue'), {
    route: WIZARD,
    states: {
      full: intro,
      loading: { ...intro, pointPolicyStatus: 'loading' },
      failed: {
        busy: false,
        error: '网络连接不稳定，请稍后再试',
        canReadExisting: true,
        pointPolicyStatus: 'failed',
      },
    },
  }),
  PromoPreparingScreen: sampleOf(() => import('@/features/promo/wizard/flow/PromoPreparingScreen.vue'), {
    route: WIZARD,
    states: {
      loading: {
        ...preparing,
        view: { title: '视频所需资产正在整理中', text: '请稍作等待', isWorking: true, button: null },
      },
      failed: {
        ...preparing,
        view: { title: '待确认图片暂未读全，请重试', text: '', isWorking: false, button: retry },
      },
      stopped: {
        ...preparing,
        view: {
          title: '资产整理暂时中断',
          text: '当前进度已保留，可以稍后重新检查',
          isWorking: false,
          button: { action: 'refresh', label: '重新检查' },
        },
      },
    },
  }),
  PromoRoundTimeoutScreen: sampleOf(() => import('@/features/promo/wizard/flow/PromoRoundTimeoutScreen.vue'), {
    route: WIZARD,
    states: {
      full: timeout,
      loading: { ...timeout, isRunning: true },
      failed: { ...timeout, error: '网络连接不稳定，请稍后再试' },
    },
  }),
  PromoLanguageScreen: sampleOf(() => import('@/features/promo/wizard/dubbing/PromoLanguageScreen.vue'), {
    route: WIZARD,
    states: {
      full: language,
      waiting: { ...language, language: 'cantonese', preparingAssets: true, submitDisabled: true },
      requested: { ...language, language: 'minnan', videoRequested: true, languageLocked: true, submitDisabled: true },
      loading: { ...language, busy: true },
    },
  }),
  PromoFinalDelivery: sampleOf(() => import('@/features/promo/wizard/delivery/PromoFinalDelivery.vue'), {
    route: WIZARD,
    states: {
      receiving: delivery,
      'receiving failed': { ...delivery, receivingError: '制作服务暂时无法连接，请稍后重试' },
      failed: { ...delivery, active: true, delivery: { state: 'stored', asset_id: 'video', media_id: 'cut' } },
    },
  }),
  TrailerGeneratingScreen: sampleOf(() => import('@/features/promo/results/generating/TrailerGeneratingScreen.vue'), {
    route: 'pages/trailer/trailer-generating',
    states: Object.fromEntries(
      (['transcoding', 'none', 'ready', 'failed'] as const).map((state) => [
        { transcoding: 'full', none: 'loading', ready: 'ready', failed: 'failed' }[state],
        { ...describeTrailerProgress(state), starringMode: 'ai', message: '', retrying: false },
      ]),
    ),
  }),
}
