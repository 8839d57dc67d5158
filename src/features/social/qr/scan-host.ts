import { confirmPermissionNotice, promptPermissionSettings } from '@/components/permission/permission-prompts'
import { scanWithSystemScanner } from '@/platform/code-scanner'
import { presentPermissionNotice } from '@/platform/permission-notice'
import {
  isIosApp,
  isPermissionGranted,
  openPermissionSettings,
  readIosPermissionStatus,
  requestPermission,
  type PermissionAnswer,
} from '@/platform/permissions'
import { isHarmonyOsApp, readSystemInfo } from '@/platform/system-info'

/** "unknown": the system hasn't asked yet, or doesn't say. "cancelled": the app's own notice was declined. */
export type CameraPermissionStatus = Exclude<PermissionAnswer, 'denied'> | 'denied' | 'restricted' | 'cancelled'

export type Scope = () => boolean

/** Where codes are scanned. HarmonyOS asks for the camera by itself; a browser has no scanner. */
export type ScanHost =
  | { host: 'h5' }
  | { host: 'system'; scan(): Promise<string> }
  | {
      host: 'native'
      scan(): Promise<string>
      probePermission(): CameraPermissionStatus
      requestPermission(isCurrent: Scope): Promise<CameraPermissionStatus>
      /** iOS: after an earlier refusal it leads to the settings. */
      guideBlockedPermission?(status: 'denied' | 'restricted', isCurrent: Scope): Promise<void>
      /** False: they could not be opened. iOS answers before the user is back. */
      openSettings(): Promise<'back' | 'recheck-on-scan' | false>
    }

export function chooseScanHost(): ScanHost {
  if (!__PHONE__) return { host: 'h5' }
  return isHarmonyOsApp(readSystemInfo()) ? { host: 'system', scan: scanWithSystemScanner } : createNativeScanHost()
}

export function createNativeScanHost(): ScanHost {
  const isIos = isIosApp()
  return {
    host: 'native',
    scan: scanWithSystemScanner,
    probePermission: probeCameraPermission,
    requestPermission: requestCamera,
    guideBlockedPermission: isIos
      ? (status, isCurrent) => promptPermissionSettings(status, 'camera-scan', isCurrent)
      : undefined,
    async openSettings() {
      if (!(await openPermissionSettings())) return false
      return isIos ? 'recheck-on-scan' : 'back'
    },
  }
}

/** Without asking. On Android only a new question tells whether a refusal was for good. */
export function probeCameraPermission(): CameraPermissionStatus {
  if (!isIosApp()) return isPermissionGranted('camera') ? 'granted' : 'unknown'
  const status = readIosPermissionStatus('camera')
  return status === 'authorized' ? 'granted' : (status ?? 'unknown')
}

async function requestCamera(isCurrent: Scope): Promise<CameraPermissionStatus> {
  if (!isCurrent() || !(await confirmPermissionNotice('camera-scan')) || !isCurrent()) return 'cancelled'
  const answer = await requestPermission('camera')
  if (!isCurrent()) return 'cancelled'
  // iOS has just asked.
  return answer === 'denied' && isIosApp() ? 'denied-present' : answer
}

/** True once somebody has read it. */
export function showUseAppScanNotice(): Promise<boolean> {
  return new Promise((resolve) => {
    presentPermissionNotice({
      title: '扫一扫',
      content: '请在Tavlo App 中使用扫一扫',
      showCancel: false,
      confirmText: '知道了',
      success: () => resolve(true),
      fail: () => resolve(false),
    })
  })
}
