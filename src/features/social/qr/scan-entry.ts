import { fetchCode } from '@/platform/late-code'
import { showToast } from '@/platform/messages'

/**
 * What a scan button opens. The tabs hold one each, so everything else comes with the first press. It outlives a hidden page:
 * the scanner covers the app.
 */
export function createQrScanEntry(fallbackPath = '/pages/me/mine-home') {
  let isAlive = true
  let isBusy = false

  return {
    async open(): Promise<void> {
      if (!isAlive || isBusy) return
      isBusy = true
      try {
        const { scanForPerson } = await fetchCode(() => import('./scan-for-person'))
        await scanForPerson(fallbackPath, () => isAlive)
      } catch {
        if (isAlive) showToast({ text: '扫码暂不可用，请重试' })
      } finally {
        isBusy = false
      }
    },
    dispose: () => void (isAlive = false),
  }
}
