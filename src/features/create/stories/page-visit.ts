import { captureSessionCurrency } from '@/features/account/session-currency'
import { onHide, onUnload } from '@/platform/page-host'

/**
 * One stay on a page, which ends when the page is hidden or its work begins anew. `capture` tells whether an answer still
 * belongs to it, and to the same session.
 */
export function usePageVisit() {
  let visit = 0
  const end = (): void => void (visit += 1)
  onHide(end)
  onUnload(end)

  function capture(): () => boolean {
    const own = visit
    const isSameSession = captureSessionCurrency()
    return () => own === visit && isSameSession()
  }
  return {
    capture,
    begin(): () => boolean {
      end()
      return capture()
    },
  }
}
