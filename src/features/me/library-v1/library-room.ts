import { readonly, shallowRef } from 'vue'
import { whileSame } from '@/lib/while-same'
import type { AssetLibraryPort } from './asset-library-port'

export type LibraryView = 'list' | 'form' | 'detail'
export type LibraryRoom = ReturnType<typeof createLibraryRoom>

/** What the parts of the library share: which view is on, whether a write is under way, and what late answers still mean. */
export function createLibraryRoom(port: AssetLibraryPort) {
  const view = shallowRef<LibraryView>('list')
  const isBusy = shallowRef(false)
  /** False while the page is hidden, and for ever once it is gone. */
  const isActive = shallowRef(true)
  let visit = 0

  return {
    port,
    view: readonly(view),
    isBusy: readonly(isBusy),
    isActive: readonly(isActive),
    setActive: (isSeen: boolean): void => void (isActive.value = isSeen),
    /** Call it before waiting. The result tells whether the same view is still on, and was never left. */
    capture: () => whileSame(() => visit),
    /** Answers to the view before no longer count. */
    enter(next: LibraryView): void {
      visit += 1
      view.value = next
    },
    /** One write at a time. */
    async during(write: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
      if (isBusy.value) return
      isBusy.value = true
      try {
        await write(whileSame(() => visit))
      } finally {
        isBusy.value = false
      }
    },
  }
}
