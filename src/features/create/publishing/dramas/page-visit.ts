import { captureSessionCurrency, subscribeSessionChanges } from '@/features/account/session-currency'
import { onHide, onShow, onUnload } from '@/platform/page-host'
import { onScopeDispose } from 'vue'

export interface PageVisit {
  /** Call it before you wait. The result tells whether the same person still looks at the same page. */
  capture(): () => boolean
}

/** `sessionChanged`: somebody else is signed in now, or nobody. Call it in the page's setup. */
export function usePageVisit(sessionChanged: () => void): PageVisit {
  let visit = 0
  let isShown = false
  let isSameSession = captureSessionCurrency()

  function leave(): void {
    isShown = false
    visit += 1
  }
  onShow(() => void (isShown = true))
  onHide(leave)
  onUnload(leave)
  onScopeDispose(
    subscribeSessionChanges(() => {
      if (isSameSession()) return
      isSameSession = captureSessionCurrency()
      sessionChanged()
    }),
  )

  return {
    capture() {
      const [own, isOwnSession] = [visit, captureSessionCurrency()]
      return () => isShown && visit === own && isOwnSession()
    },
  }
}
