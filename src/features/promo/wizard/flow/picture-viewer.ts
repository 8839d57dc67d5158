/*
 * Holds the pictures on view as one value that is replaced whole, with undefined for none.
 */
import { shallowRef } from 'vue'

export type FlowPictures = ReturnType<typeof createPictures>

/** The pictures that are looked at in full. */
export function createPictures() {
  const shown = shallowRef<{ urls: readonly string[]; current?: string }>()
  return {
    shown,
    // An empty current is left out, as if none was given.
    open: (urls: readonly string[], current?: string): void =>
      void (shown.value = { urls, ...(current && { current }) }),
    close: (): void => void (shown.value = undefined),
  }
}
