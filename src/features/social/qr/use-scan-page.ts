/*
 * Runs a scan from a page and keeps its progress in one `state`, from which the message and flags
 * are computed. A captured code is resolved to a person, who is stashed for the result page before
 * that page opens. Whoever started the scan must still be signed in at that point, or the page
 * goes back to idle.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { openPage } from '@/platform/page-host'
import { chooseScanHost } from './scan-host'
import { IDLE_SCAN, recoverCameraSettings, resolveScannedQr, runQrScan, type QrScanState } from './scan-steps'
import { stashScannedUser } from './scanned-user'

/** A page around the scanner, which tells in place what became of each scan. */
export function useScanPage() {
  const host = chooseScanHost()
  const state = shallowRef<QrScanState>(IDLE_SCAN)
  let isAlive = true
  let isBusy = false
  onScopeDispose(() => void (isAlive = false))

  const tell = (phase: QrScanState['phase'], message: string): void =>
    void (state.value = { phase, message, retryable: false })

  async function scan(): Promise<void> {
    if (isBusy) return
    isBusy = true
    const actorId = getConsumerLoginIdentity()?.userId
    // With nobody signed in, both sides are undefined and this is true, which is why `actorId` is
    // tested separately before anybody is handed on.
    const isCurrent = (): boolean => isAlive && getConsumerLoginIdentity()?.userId === actorId
    if (host.host === 'system') tell('scanning', '正在打开系统扫码')
    else tell('requesting-permission', '正在打开相机扫码')
    try {
      const result = await runQrScan(host, isCurrent)
      if (result.phase !== 'captured') return void (state.value = result)
      tell('submitting', '正在确认扫码结果')
      const resolved = await resolveScannedQr(result)
      // Comes before the look at `resolved`, so that a failure from one person's scan isn't shown
      // to the next.
      if (!actorId || !isCurrent()) return void (state.value = IDLE_SCAN)
      if (!resolved.scannedUser) return void (state.value = resolved)
      stashScannedUser(actorId, resolved.scannedUser)
      // Idle before leaving, so that the page doesn't still say it is submitting when the user
      // comes back.
      state.value = IDLE_SCAN
      await openPage('/pages/social/scan-user-result')
    } finally {
      // Runs after the early returns and after a throw too; otherwise one failed scan would block
      // all later ones.
      isBusy = false
    }
  }

  return {
    host: host.host,
    message: computed(() => state.value.message),
    needsSettings: computed(() => state.value.phase === 'needs-settings'),
    isScanning: computed(() => ['requesting-permission', 'scanning', 'submitting'].includes(state.value.phase)),
    scan,
    async openSettings(): Promise<void> {
      const outcome = await recoverCameraSettings(host)
      // Only an idle outcome gets the new message, which asks for another press, as no scan is
      // started here. Other outcomes, such as a camera still denied, are shown as they come.
      state.value =
        outcome.phase === 'idle' ? { ...outcome, message: '权限已重新检查，请主动点击“扫一扫”再次扫描' } : outcome
    },
  }
}
