import { NOTIFICATION_KINDS } from '@/features/settings/notifications/notification-preferences'
import type { NotificationSwitches } from '@/features/settings/notifications/notification-switches'
import { sampleOf } from '../screen-sample'

const items = NOTIFICATION_KINDS.map((kind, index) => ({ kind, subscribed: index % 3 !== 1 }))
const data = { items, enabled: true }
const switches: NotificationSwitches = { data, status: 'ready', message: '', saving: null }
const states = {
  full: { switches },
  off: { switches: { ...switches, data: { items, enabled: false } } },
  saving: { switches: { ...switches, status: 'saving', saving: 'interaction' } as const },
  loading: { switches: { ...switches, data: null, status: 'loading' } as const },
  failed: { switches: { ...switches, data: null, status: 'error', message: '通知偏好读取失败，请稍后重试' } as const },
  unsure: { switches: { ...switches, status: 'error', message: '保存结果暂未确认，请重新读取后再操作。' } as const },
}

const closure = { submitting: false, cleanupPending: false, error: '', coolingOffEndsText: '', blockedReason: '' }
const request = { phoneMasked: '138****0001', code: '', challengeReady: false, sending: false, submitting: false }
const waiting = { ...request, code: '302918', challengeReady: true, cooldown: 42 }

export default {
  AccountClosureScreen: sampleOf(() => import('@/features/settings/closure/AccountClosureScreen.vue'), {
    route: 'pages/me/account-closure',
    states: {
      full: { ...closure, view: 'confirm' },
      loading: { ...closure, view: 'confirm', loading: true },
      failed: { ...closure, view: 'confirm', error: '注销状态获取失败，请重试' },
      cooling: { ...closure, view: 'cooling', coolingOffEndsText: '2026-12-31 09:05' },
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
