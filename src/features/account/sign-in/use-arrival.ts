import { onScopeDispose } from 'vue'
import { onHide, onShow, openPage } from '@/platform/page-host'

/** Leads on from a page that also opens documents. While a document is being read, the way on waits for the return. */
export function useArrival() {
  let isVisible = true
  let isOpeningDocument = false
  let waiting: (() => Promise<void>) | undefined

  async function goOn(): Promise<void> {
    if (!isVisible || isOpeningDocument) return
    const navigate = waiting
    waiting = undefined
    await navigate?.()
  }

  onShow(() => {
    isVisible = true
    isOpeningDocument = false
    void goOn()
  })
  onHide(() => {
    isVisible = false
    isOpeningDocument = false
  })
  onScopeDispose(() => (waiting = undefined))

  return {
    async openDocument(route: string): Promise<void> {
      if (isOpeningDocument) return
      isOpeningDocument = true
      if ((await openPage(route)).ok) return
      isOpeningDocument = false
      await goOn()
    },

    /** Runs at once when the page is seen, else when it is shown again. */
    goOnWith(navigate: () => Promise<void>): Promise<void> {
      waiting = navigate
      return goOn()
    },
  }
}
