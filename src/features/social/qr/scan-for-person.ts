/*
 * Runs a whole scan for a person: choose the host, require a login, scan, ask whose code it is,
 * and open the result page. The steps return states, and this code turns them into toasts, notices
 * and pages. The user who pressed is remembered at the start, and a result is dropped if somebody
 * else is signed in by the time it arrives.
 */
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { hasConsumerSession, navigateToLogin } from '@/features/account/session-guard'
import { showToast, showToastText } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import { presentPermissionNotice } from '@/platform/permission-notice'
import { chooseScanHost, showUseAppScanNotice, type ScanHost, type Scope } from './scan-host'
import { recoverCameraSettings, resolveScannedQr, runQrScan } from './scan-steps'
import { stashScannedUser } from './scanned-user'

const LONGEST_WAIT_MS = 60_000

/** From the press to the person's card. What was cancelled is over without a word. */
export async function scanForPerson(fallbackPath: string, isAlive: Scope): Promise<void> {
  const host = chooseScanHost()
  if (host.host === 'h5') return void (await showUseAppScanNotice())
  if (!hasConsumerSession()) return navigateToLogin(fallbackPath, { gate: true })
  const actorId = getConsumerLoginIdentity()?.userId
  const isCurrent: Scope = () => isAlive() && getConsumerLoginIdentity()?.userId === actorId

  const scan = await runQrScan(host, isCurrent)
  if (!isAlive() || scan.phase === 'cancelled') return
  if (scan.phase === 'needs-settings') return offerSettings(host, isAlive, scan.message)
  if (scan.phase !== 'captured') return showToastText(scan.message ?? '扫码未完成，请重试')

  const stopWaiting = showToast({ text: '正在确认扫码结果', icon: 'loading', durationMs: LONGEST_WAIT_MS })
  // `finally` takes the loading toast away before a message of the result is shown.
  const { scannedUser, message } = await resolveScannedQr(scan).finally(stopWaiting)
  // `actorId` is tested by itself because `isCurrent` also holds when there was no identity before
  // and is none now.
  if (!actorId || !isCurrent()) return
  if (!scannedUser) return showToastText(message ?? '扫码结果未确认，请重试')
  // Stored before the page opens, so that the page finds it, and under the scanning user, so that
  // another account doesn't see it.
  stashScannedUser(actorId, scannedUser)
  const outcome = await openPage('/pages/social/scan-user-result')
  if (!outcome.ok && outcome.reason === 'failed') showToastText('扫码暂不可用，请重试')
}

async function offerSettings(host: ScanHost, isAlive: Scope, content = '请在系统设置中开启相机权限'): Promise<void> {
  const wantsSettings = await new Promise<boolean>((resolve) => {
    presentPermissionNotice({
      title: '相机权限未开启',
      content,
      confirmText: '打开设置',
      cancelText: '取消',
      success: resolve,
      // Counts as a no; without it the promise could stay open.
      fail: () => resolve(false),
    })
  })
  if (!wantsSettings || !isAlive()) return
  const { phase, message } = await recoverCameraSettings(host)
  // With "settings-opened" the user is still away in the settings, so nothing is said. "idle"
  // means the camera may be used, but the scan waits for a new press.
  if (!isAlive() || phase === 'settings-opened') return
  showToastText(phase === 'idle' ? '权限已开启，请再次点击扫一扫' : (message ?? '请开启相机权限后重试'))
}
