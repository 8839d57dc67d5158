import { captureSessionCurrency } from '@/features/account/session-currency'
import { onHide, onShow, onUnload, redirectPage, usePage, type NavigationOutcome } from '@/platform/page-host'

export type EditorVisit = ReturnType<typeof useEditorVisit>

export function useEditorVisit() {
  const page = usePage()
  let isShown = false
  let visits = 0

  const end = (): void => void (isShown = false)
  onShow(() => {
    isShown = true
    visits += 1
  })
  onHide(end)
  onUnload(end)

  return {
    isShown: () => isShown,
    /** Opens a page in place of the editor. */
    leadOn: (path: string, query: Record<string, string>): Promise<NavigationOutcome> =>
      redirectPage(page, path, query),
    /** Call it before waiting. The result tells whether the page has been in front ever since, for the same person. */
    capture(): () => boolean {
      const own = visits
      const isSamePerson = captureSessionCurrency()
      return () => isShown && own === visits && isSamePerson()
    },
  }
}
