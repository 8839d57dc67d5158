import { onScopeDispose } from 'vue'
import { captureSessionCurrency, subscribeSessionChanges } from './session-currency'
import { isDocumentHidden } from '@/platform/app-visibility'
import { isModalOpen } from '@/platform/messages'
import { onHide, onUnload } from '@/platform/page-host'

export interface PageVisit {
  /** Call it before you wait. The result tells whether the same person is still on the same visit. */
  capture(): () => boolean
}

/**
 * One stay on a page, which ends when the page is hidden or its work begins anew. `sessionChanged` hears that somebody else
 * is signed in now, or nobody. While `isCovered` says so, the page is only covered by another app, and the stay goes on. So it does
 * for whoever leaves the app while they are asked something: the question is still there when they are back.
 */
export function usePageVisit(sessionChanged?: () => void, isCovered = (): boolean => false) {
  let visit = 0
  const end = (): void => void (visit += 1)
  onHide(() => {
    const isAsked = isDocumentHidden() && isModalOpen()
    if (!isCovered() && !isAsked) end()
  })
  onUnload(end)
  if (sessionChanged) watchSession(sessionChanged)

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

function watchSession(changed: () => void): void {
  let isSame = captureSessionCurrency()
  const stop = subscribeSessionChanges(() => {
    if (isSame()) return
    isSame = captureSessionCurrency()
    changed()
  })
  onScopeDispose(stop)
}
