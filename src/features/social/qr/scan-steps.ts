/*
 * Holds the steps of a scan as functions that return a `QrScanState` and show no toasts
 * themselves. `runQrScan` gets the camera, scans and yields "captured" with the raw text;
 * `resolveScannedQr` takes that state and yields "confirmed" with the person. "needs-settings"
 * leads to `recoverCameraSettings` instead, whose "idle" means that a new scan can start. Errors
 * thrown on the way to a scan or by the server become states, so a caller can go by `phase`.
 */
import { fetchCode } from '@/platform/late-code'
import type { QrAnswer, QrProfile } from './profile-qr-api'
import { parseFriendQr, parseProfileQr } from './qr-payload'
import type { ScanHost, Scope } from './scan-host'

export type QrScanPhase =
  | 'idle'
  | 'requesting-permission'
  | 'scanning'
  | 'submitting'
  | 'captured'
  | 'confirmed'
  | 'cancelled'
  | 'h5-fallback'
  | 'needs-settings'
  | 'settings-opened'
  | 'unknown'
  | 'invalid'
  | 'expired'
  | 'replayed'
  | 'rejected'

/** How far a scan is. */
export interface QrScanState {
  phase: QrScanPhase
  /** What was read; only as long as nobody knows whose it is. */
  rawPayload?: string
  intent?: 'profile_qr_view' | 'friend_qr_scan'
  revision?: string
  /**
   * Set together with "confirmed", when the raw text is no longer carried along.
   */
  scannedUser?: QrProfile
  message?: string
  retryable: boolean
}

export const IDLE_SCAN: QrScanState = { phase: 'idle', retryable: false }

/**
 * Leaves `message` out when there is none, so that a caller's `??` falls through to its own text.
 */
const told = (phase: QrScanPhase, message?: string, retryable = true): QrScanState => ({
  phase,
  retryable,
  ...(message && { message }),
})
export const needsCameraSettings = (message: string): QrScanState => told('needs-settings', message)
const LEFT = told('cancelled', '扫码已取消')

/** One press: the way to the camera, and one scan. `isCurrent`: whether the same person still waits. */
export async function runQrScan(host: ScanHost, isCurrent: Scope = () => true): Promise<QrScanState> {
  if (!isCurrent()) return LEFT
  if (host.host === 'h5') {
    return told('h5-fallback', '当前 H5 不调用原生相机，请在Tavlo App 中使用扫一扫', false)
  }
  try {
    const refusal = host.host === 'native' ? await openCamera(host, isCurrent) : null
    if (refusal) return refusal
    const text = await host.scan()
    // A text that was read after the user left or changed is thrown away unread.
    return isCurrent() ? capture(text) : LEFT
  } catch (error) {
    // The scanner gives a string or throws, so a cancelled scan is known by the wording of its
    // error.
    if (error instanceof Error && /cancel/i.test(error.message)) return told('cancelled', '扫码已取消，可重新扫描')
    return told('unknown', host.host === 'system' ? '系统扫码暂不可用，请重试' : '相机调用中断，请重试')
  }
}

/** Null: it may be used. */
async function openCamera(host: ScanHost & { host: 'native' }, isCurrent: Scope): Promise<QrScanState | null> {
  let status = host.probePermission()
  // Asks only where the answer is open. On Android that includes an earlier refusal: the probe
  // says "unknown", the question then says "denied", and the last line leads to the settings.
  if (status === 'unknown') status = await host.requestPermission(isCurrent)
  // Comes before the look at `status`, since even a granted camera must not open for somebody who
  // has left.
  if (!isCurrent()) return LEFT
  if (status === 'granted') return null
  // The user has said no just now, so no settings are offered.
  if (status === 'cancelled' || status === 'denied-present') {
    return told('cancelled', '本次未开启相机，可在需要时重新扫码')
  }
  if (host.guideBlockedPermission && (status === 'denied' || status === 'restricted')) {
    await host.guideBlockedPermission(status, isCurrent)
    // Has no message because the guide has already spoken; callers pass over "cancelled" in
    // silence.
    return told('cancelled', undefined, false)
  }
  if (status === 'restricted') return told('unknown', '相机受设备限制，请检查屏幕使用时间或联系设备管理员')
  if (status === 'unknown') return told('unknown', '暂时无法请求相机权限，请重试')
  return needsCameraSettings('相机权限被拒绝，请在设置中开启后重试')
}

/**
 * Older friend codes are captured as well. They fail later, in `resolveScannedQr`, where the user
 * is told to ask for a new card rather than that the code is malformed.
 */
function capture(rawPayload: string): QrScanState {
  const profile = parseProfileQr(rawPayload)
  if (profile) {
    return { phase: 'captured', rawPayload, intent: profile.intent, revision: profile.revision, retryable: false }
  }
  const friend = parseFriendQr(rawPayload)
  if (!friend.ok) return told(friend.reasonCode, friend.message, friend.reasonCode === 'invalid')
  return { phase: 'captured', rawPayload, intent: friend.intent, revision: friend.revision, retryable: false }
}

/**
 * Kinds of refusal that are not listed become "unknown".
 */
const PHASES: Readonly<Record<string, QrScanPhase>> = {
  replayed: 'replayed',
  expired: 'expired',
  invalid: 'rejected',
  self: 'rejected',
  blocked: 'rejected',
  privacy: 'rejected',
  duplicate: 'rejected',
}

/** Asks the server whose code it is. An older card no longer tells. */
export async function resolveScannedQr(
  { phase, rawPayload, intent, revision }: QrScanState,
  resolver: (code: string) => Promise<QrAnswer<QrProfile>> = askServer,
): Promise<QrScanState> {
  // The text is parsed again and compared with the state's own fields, so a state whose parts
  // don't belong together never reaches the server.
  const profile = parseProfileQr(rawPayload ?? '')
  if (phase !== 'captured' || !profile || profile.revision !== revision || profile.intent !== intent) {
    return told('invalid', '请对方重新打开“我的二维码”，展示新版个人名片码')
  }
  try {
    const result = await resolver(revision)
    if (!result.ok) return told(PHASES[result.kind] ?? 'unknown', result.message, result.retryable)
    const { data } = result
    // An answer without an id names nobody, and trying again is not offered.
    if (!data.userId) return told('invalid', '扫码资料未确认', false)
    return { phase: 'confirmed', intent, scannedUser: data, retryable: false }
  } catch {
    return told('unknown', '读取扫码资料失败，请重试')
  }
}

async function askServer(code: string): Promise<QrAnswer<QrProfile>> {
  // The API code is loaded on first use. If that fails, the `catch` above reports it like a failed
  // request, which may be retried.
  const { resolveProfileQr } = await fetchCode(() => import('./profile-qr-api'))
  return resolveProfileQr(code)
}

/** Leads to the phone's settings, and looks at once whether it has helped. */
export async function recoverCameraSettings(host: ScanHost): Promise<QrScanState> {
  if (host.host === 'system') return IDLE_SCAN
  if (host.host === 'h5') return told('h5-fallback', 'H5 没有原生设置恢复流程', false)
  const outcome = await host.openSettings()
  if (!outcome) return needsCameraSettings('无法打开系统设置，请手动开启相机权限')
  if (outcome === 'recheck-on-scan') return told('settings-opened', '返回后请再次点击扫一扫', false)
  // Compared with "granted" alone, because on Android the probe reports a missing permission as
  // "unknown", not as "denied".
  return host.probePermission() === 'granted' ? IDLE_SCAN : needsCameraSettings('相机权限仍未开启')
}
