/*
 * Reads and saves which kinds of notification somebody gets, together with one master switch.
 * Replies are decoded by schema, and a call that throws or a reply that doesn't fit becomes a
 * failed result with a message, so callers look at `ok` and needn't catch. A save counts as done
 * only when the server echoes the very values that were sent.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { NOTIFICATION_KIND_NAMES } from '@/features/social/inbox/notification-kinds'
import { decodeOrNull } from '@/lib/decode'
import type { Result } from '@/lib/result'

const preferenceSchema = v.object({ kind: v.picklist(NOTIFICATION_KIND_NAMES), subscribed: v.boolean() })
export type NotificationPreference = Readonly<v.InferOutput<typeof preferenceSchema>>

/**
 * Each known kind must come exactly once: the picklist refuses strange kinds, the length refuses
 * too few or too many, and the set refuses doubles. With three kinds, a reply that has one of them
 * twice has the right length, but its set holds 2, not 3.
 */
const preferencesSchema = v.pipe(
  v.object({
    items: v.pipe(v.array(preferenceSchema), v.length(NOTIFICATION_KIND_NAMES.length)),
    /** Some services have no switch for all of them. */
    enabled: v.optional(v.boolean()),
  }),
  v.check(({ items }) => new Set(items.map(({ kind }) => kind)).size === items.length),
)

export interface NotificationPreferences {
  items: readonly NotificationPreference[]
  enabled?: boolean
}

const PATH = '/api/v1/notifications/preferences'
type Outcome<Data> = Result<Data, 'failed'>
const failed = (message: string) => ({ ok: false, kind: 'failed', message }) as const

async function put(path: string, body: object): Promise<unknown> {
  return (await getConsumerApiClient().request(path, { method: 'PUT', body: JSON.stringify(body) })).data
}

export async function fetchNotificationPreferences(): Promise<Outcome<NotificationPreferences>> {
  try {
    const preferences = decodeOrNull(preferencesSchema, (await getConsumerApiClient().request(PATH)).data)
    if (!preferences) return failed('通知偏好返回格式异常，请稍后重试')
    const { items, enabled } = preferences
    // The order is that of NOTIFICATION_KIND_NAMES, however the server sorts them. The schema has
    // made sure that each kind is found, so `?? []` drops nothing here.
    const inOrder = NOTIFICATION_KIND_NAMES.flatMap((kind) => items.find((one) => one.kind === kind) ?? [])
    // Without a master switch the key is left out, so that "has none" isn't taken for "is off".
    return { ok: true, data: { items: inOrder, ...(enabled !== undefined && { enabled }) } }
  } catch {
    return failed('通知偏好读取失败，请稍后重试')
  }
}

/** What the server doesn't echo as it was wished may be either way. */
export async function saveNotificationPreference(
  wish: NotificationPreference,
): Promise<Outcome<NotificationPreference>> {
  try {
    const { kind, subscribed } = wish
    const echo = decodeOrNull(preferenceSchema, await put(PATH, { kind, subscribed }))
    // An unreadable echo is null, and its `kind` then equals no kind, so it fails here as well.
    return echo?.kind === kind && echo.subscribed === subscribed
      ? { ok: true, data: echo }
      : failed('通知偏好保存结果异常，请稍后重试')
  } catch {
    return failed('通知偏好保存失败，请稍后重试')
  }
}

export async function saveNotificationMaster(enabled: boolean): Promise<Outcome<boolean>> {
  try {
    const echo = decodeOrNull(v.object({ enabled: v.boolean() }), await put(`${PATH}/master`, { enabled }))
    return echo?.enabled === enabled ? { ok: true, data: enabled } : failed('通知总开关保存结果异常，请重新读取')
  } catch {
    return failed('保存结果暂未确认，请重新读取后再操作。')
  }
}
