import { captureSessionCurrency } from '@/features/account/session-currency'
import { onHide, onShow, onUnload } from '@/platform/page-host'

export type EditorVisit = ReturnType<typeof useEditorVisit>

/**
 * Tells whether a late answer still concerns the page: it is in front, and has been since the question was asked. The
 * phone's own picker covers the page as well. What is picked there was asked for here.
 */
export function useEditorVisit(isPicking: () => boolean) {
  let isShown = false
  let epoch = 0

  onShow(() => void (isShown = true))
  onHide(() => {
    isShown = false
    if (!isPicking()) epoch += 1
  })
  onUnload(() => {
    isShown = false
    epoch += 1
  })

  return {
    capture(): () => boolean {
      const own = epoch
      const isSamePerson = captureSessionCurrency()
      return () => isShown && own === epoch && isSamePerson()
    },
    isShown: () => isShown,
  }
}
