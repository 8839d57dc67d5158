/*
 * Keeps one record of the notification switches for all pages and changes it through the server
 * calls. Each save gets the preferences as known and returns them whole, with only the confirmed
 * switch replaced, or hands on the failure as it came.
 */
import type { NotificationKind } from '@/features/social/inbox/notification-kinds'
import { createSavedRecord, type SavedRecordState } from '../saved-record'
import {
  fetchNotificationPreferences,
  saveNotificationMaster,
  saveNotificationPreference,
  type NotificationPreferences,
} from './notification-preferences'

export type NotificationSwitches = SavedRecordState<NotificationPreferences, NotificationKind | 'master'>

/**
 * Made once, when the module loads. Inside the function each page would have a record of its own.
 */
const record = createSavedRecord<NotificationPreferences, NotificationKind | 'master'>({
  name: '通知设置',
  read: fetchNotificationPreferences,
})

/** The switches of the signed-in person. All pages show the same ones. */
export function useNotificationSwitches() {
  // Comes before the state is handed out, so that a page opened after a change of account doesn't
  // start with the former person's switches.
  record.forgetOthers()
  return {
    switches: record.state,
    load: record.load,
    save: (kind: NotificationKind, subscribed: boolean): Promise<void> =>
      record.save(kind, async ({ items, enabled }) => {
        const saved = await saveNotificationPreference({ kind, subscribed })
        if (!saved.ok) return saved
        return { ok: true, data: { items: items.map((one) => (one.kind === kind ? saved.data : one)), enabled } }
      }),
    saveMaster: (enabled: boolean): Promise<void> =>
      record.save('master', async ({ items }) => {
        const saved = await saveNotificationMaster(enabled)
        return saved.ok ? { ok: true, data: { items, enabled } } : saved
      }),
  }
}
