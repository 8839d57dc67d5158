import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isStrictInstant } from '@/lib/date-time'
import { decode, filled } from '@/lib/decode'
import { accountFailure, type AccountResult } from '../account-result'
import { hasConsumerSession } from '../session-guard'

/** A phone or browser on which somebody is signed in. */
export interface DeviceSession {
  sessionId: string
  deviceLabel: string
  platform: string
  lastSeenAt: string
  /** This one. */
  current: boolean
  metadataComplete: boolean
}

const PLATFORMS: ReadonlyMap<string, string> = new Map([
  ['web', '网页'],
  ['ios', 'iOS'],
  ['android', 'Android'],
  ['harmony', 'HarmonyOS'],
])

const optionalText = v.nullish(v.pipe(v.string(), v.trim()), '')
const sessionsSchema = v.array(
  v.pipe(
    v.object({
      sessionId: filled,
      lastSeenAt: v.pipe(v.string(), v.check(isStrictInstant)),
      current: v.boolean(),
      deviceLabel: optionalText,
      platform: optionalText,
    }),
    v.transform(({ deviceLabel, platform, ...session }): DeviceSession => {
      const name = PLATFORMS.get(platform ?? '')
      return {
        ...session,
        deviceLabel: deviceLabel || '未识别设备',
        platform: name ?? '设备信息未记录',
        metadataComplete: Boolean(deviceLabel && name),
      }
    }),
  ),
)

const SESSIONS = '/api/v1/auth/sessions'

/** All of them or none: somebody who looks for a stranger's phone must not miss one. */
export async function listDeviceSessions(): Promise<AccountResult<DeviceSession[]>> {
  if (!hasConsumerSession()) return accountFailure('missing_token', '请先登录')
  try {
    return { ok: true, data: decode(sessionsSchema, (await getConsumerApiClient().request(SESSIONS)).data) }
  } catch {
    return accountFailure('network', '登录设备数据无效，请刷新重试')
  }
}

export async function revokeDeviceSession(sessionId: string): Promise<AccountResult> {
  if (!sessionId.trim()) return accountFailure('network', '设备会话无效')
  try {
    await getConsumerApiClient().request(`${SESSIONS}/${encodeURIComponent(sessionId)}`, { method: 'DELETE' })
    return { ok: true, data: undefined }
  } catch (error) {
    // It is gone: the answer to an earlier try was lost, or another phone has signed it out.
    if (failureFacts(error).status === 404) return { ok: true, data: undefined }
    return accountFailure('network', '网络异常，请稍后重试')
  }
}
