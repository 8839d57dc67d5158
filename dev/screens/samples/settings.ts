/*
 * Gives preview props for the settings screens, covering cache, about, font size, account closure,
 * notifications and teen mode. Some samples are derived from the app's own lists and functions,
 * such as the notification kinds, font scale options and legal document check, so they follow
 * those sources. The rest are literal bases that states spread and adjust. Both notification
 * screens share one set of states, so an edit there affects the two together.
 */
import { checkLegalDocument } from '@/features/legal/legal-document'
import type { NotificationSwitches } from '@/features/settings/notifications/notification-switches'
import { NOTIFICATION_KIND_NAMES } from '@/features/social/inbox/notification-kinds'
import { FONT_SCALE_OPTIONS } from '@/platform/font-scale'
import { sampleOf } from '../screen-sample'

/**
 * Mixes on and off switches by position: the remainder 1 is off, so indexes 0, 2 and 3 are
 * subscribed while 1 and 4 are not. New kinds get a switch without any change here.
 */
const items = NOTIFICATION_KIND_NAMES.map((kind, index) => ({ kind, subscribed: index % 3 !== 1 }))
const data = { items, enabled: true }
/**
 * The annotation checks this base against the real type, and the states below spread it. data
 * holds the switches and is null until they have been read.
 */
const switches: NotificationSwitches = { data, status: 'ready', message: '', saving: null }
/**
 * failed and unsure both have status 'error', but failed has null data while unsure keeps the
 * switches it had, since there only the outcome of a save is unknown. The off state turns off
 * enabled and leaves the individual subscriptions as they were. The const assertions keep the
 * status values literal.
 */
const states = {
  full: { switches },
  off: { switches: { ...switches, data: { items, enabled: false } } },
  saving: { switches: { ...switches, status: 'saving', saving: 'interaction' } as const },
  loading: { switches: { ...switches, data: null, status: 'loading' } as const },
  failed: { switches: { ...switches, data: null, status: 'error', message: '通知偏好读取失败，请稍后重试' } as const },
  unsure: { switches: { ...switches, status: 'error', message: '保存结果暂未确认，请重新读取后再操作。' } as const },
}

/**
 * The closure states choose their stage through view, which this base omits, so each must set it.
 * Texts such as the cooling-off end and the blocked reason stay empty outside their own stage.
 */
const closure = { submitting: false, cleanupPending: false, error: '', coolingOffEndsText: '', blockedReason: '' }
/**
 * Has no cooldown or error, so the states add them: the full state sets cooldown to 0, while those
 * based on waiting inherit 42.
 */
const request = { phoneMasked: '138****0001', code: '', challengeReady: false, sending: false, submitting: false }
/**
 * Overrides the empty code and challengeReady together, since the code is filled in only after a
 * challenge exists.
 */
const waiting = { ...request, code: '302918', challengeReady: true, cooldown: 42 }

/**
 * The loading state replaces just the cache, push and feedback labels. The font and version labels
 * stay as they are.
 */
const settings = {
  cacheLabel: '12.4 MB',
  fontLabel: '标准',
  pushLabel: '部分开启',
  feedbackLabel: '3 条处理中',
  loggingOut: false,
  versionLabel: 'v1.0.0(139)',
  storyTestEnabled: false,
  minorEnabled: false,
  minorAvailable: true,
}
const about = { versionLabel: 'v1.0.0(139)' }
/**
 * The index makes the rows differ: 0, 1 and 2 give 0.4 MB, 3.4 MB and 6.4 MB.
 */
const sizes = ['图片缓存', '视频缓存', '其他缓存'].map((label, index) => ({ label, value: `${index * 3}.4 MB` }))
const cache = { clearing: false, loading: false, canClear: true, completed: false, error: '', details: sizes }
/**
 * Keeps the row labels but swaps the sizes for dashes, and blocks clearing. It must be spread
 * after cache, whose details and canClear it replaces; loading and failed both do so.
 */
const unread = { details: sizes.map(({ label }) => ({ label, value: '—' })), canClear: false }

/**
 * checkLegalDocument runs when this module is evaluated, for both the full and latest about
 * states. The empty one uses a fixed unavailable result, so it looks the same whatever documents
 * exist. For teen mode, isOn null means the setting is not known: with busy it is loading, without
 * it the read has failed.
 */
export default {
  SettingsScreen: sampleOf(() => import('@/features/settings/home/SettingsScreen.vue'), {
    route: 'pages/me/settings',
    states: {
      full: settings,
      tester: { ...settings, storyTestEnabled: true },
      minor: { ...settings, minorEnabled: true },
      loading: { ...settings, cacheLabel: '读取中…', pushLabel: '', feedbackLabel: '' },
    },
  }),
  SettingsClearCacheScreen: sampleOf(() => import('@/features/settings/cache/SettingsClearCacheScreen.vue'), {
    route: 'pages/me/settings-clear-cache',
    states: {
      full: { ...cache, cacheLabel: '12.4 MB' },
      clearing: { ...cache, cacheLabel: '12.4 MB', clearing: true },
      empty: { ...cache, cacheLabel: '0 B', canClear: false, completed: true },
      loading: { ...cache, ...unread, cacheLabel: '读取中…', loading: true },
      failed: { ...cache, ...unread, cacheLabel: '暂无法读取', error: '暂时无法读取缓存，请稍后重试' },
    },
  }),
  SettingsAboutScreen: sampleOf(() => import('@/features/settings/about/SettingsAboutScreen.vue'), {
    route: 'pages/me/settings-about',
    states: {
      full: { ...about, userAgreementState: checkLegalDocument('user_agreement'), checkUpdateStatus: 'idle' },
      latest: { ...about, userAgreementState: checkLegalDocument('user_agreement'), checkUpdateStatus: 'latest' },
      empty: {
        ...about,
        checkUpdateStatus: 'checking',
        userAgreementState: { status: 'unavailable', reasonCode: 'no_effective_document' },
      },
    },
  }),
  SettingsFontSizeScreen: sampleOf(() => import('@/features/settings/font/SettingsFontSizeScreen.vue'), {
    route: 'pages/me/settings-font-size',
    states: {
      full: { preference: FONT_SCALE_OPTIONS.standard, error: '' },
      failed: { preference: FONT_SCALE_OPTIONS.large, error: '字体大小保存失败，请稍后重试' },
    },
  }),
  AccountClosureScreen: sampleOf(() => import('@/features/settings/closure/AccountClosureScreen.vue'), {
    route: 'pages/me/account-closure',
    states: {
      full: { ...closure, view: 'confirm' },
      loading: { ...closure, view: 'confirm', loading: true },
      failed: { ...closure, view: 'confirm', unread: true, error: '注销状态获取失败，请重试' },
      cooling: { ...closure, view: 'cooling', coolingOffEndsText: '2026-12-31 09:05' },
      browser: { ...closure, view: 'cooling', coolingOffEndsText: '2026-12-31 09:05', inBrowser: true },
      processing: { ...closure, view: 'processing' },
      blocked: { ...closure, view: 'blocked', blockedReason: '还有一笔提现正在处理，到账后会继续注销。' },
      closed: { ...closure, view: 'closed', cleanupPending: true, error: '首映录音删除失败，请重试' },
      canceled: { ...closure, view: 'canceled' },
    },
  }),
  SettingsAccountDeleteScreen: sampleOf(() => import('@/features/settings/closure/SettingsAccountDeleteScreen.vue'), {
    route: 'pages/me/settings-account-delete',
    states: { full: {} },
  }),
  SettingsAccountDeleteConfirmScreen: sampleOf(
    () => import('@/features/settings/closure/SettingsAccountDeleteConfirmScreen.vue'),
    {
      route: 'pages/me/settings-account-delete-confirm',
      states: {
        full: { ...request, cooldown: 0, error: '' },
        counting: { ...waiting, error: '' },
        failed: { ...waiting, error: '验证码不正确，请重新输入' },
      },
    },
  ),
  SettingsPushScreen: sampleOf(() => import('@/features/settings/notifications/SettingsPushScreen.vue'), {
    route: 'pages/me/settings-push',
    states,
  }),
  SettingsFollowNotifyScreen: sampleOf(
    () => import('@/features/settings/notifications/SettingsFollowNotifyScreen.vue'),
    { route: 'pages/me/settings-follow-notify', states },
  ),
  SettingsTeenModeScreen: sampleOf(() => import('@/features/minor-mode/settings/SettingsTeenModeScreen.vue'), {
    route: 'pages/me/settings-teen-mode',
    states: { full: { isOn: true }, off: { isOn: false }, loading: { isOn: null, busy: true }, failed: { isOn: null } },
  }),
  SettingsTeenEnableScreen: sampleOf(() => import('@/features/minor-mode/settings/SettingsTeenEnableScreen.vue'), {
    route: 'pages/me/settings-teen-enable',
    states: { full: {}, disabling: { disabling: true } },
  }),
}
