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

export default {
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
