/*
 * Keeps what a page is sharing, and drops it when the page is hidden, the visitor is forgotten or
 * the scope ends. Work that takes time calls capture first and asks isCurrent before it opens
 * anything.
 */
import { onScopeDispose, readonly, shallowRef } from 'vue'
import { useVisitor } from '@/features/account/use-visitor'
import { onHide, onShow } from '@/platform/page-host'
import type { NativeShareProps } from './native-share-types'

export type NativeSharePayload = Omit<NativeShareProps, 'visible' | 'backRequest'>

export type NativeSharing = ReturnType<typeof useNativeSharePanel>

/** Holds what a page shares. `PageSharePanel` shows it while there is a payload. */
export function useNativeSharePanel() {
  const payload = shallowRef<NativeSharePayload | null>(null)
  let generation = 0
  let isActive = true

  function leave(): void {
    // Makes every number captured so far outdated.
    generation += 1
    payload.value = null
  }

  onHide(() => {
    isActive = false
    leave()
  })
  onShow(() => void (isActive = true))
  useVisitor({ forget: leave })
  onScopeDispose(() => {
    isActive = false
    leave()
  })

  return {
    payload: readonly(payload),
    capture: () => generation,
    isCurrent: (captured: number) => isActive && captured === generation,
    open(next: NativeSharePayload): void {
      // Ignored on a hidden page, where a late answer could otherwise bring up the panel.
      if (isActive) payload.value = next
    },
    // Unlike leave, this keeps the generation, so captured numbers stay current.
    close: () => void (payload.value = null),
  }
}
