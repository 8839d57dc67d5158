import { shallowRef } from 'vue'

export type FlowPictures = ReturnType<typeof createPictures>

/** The pictures that are looked at in full. */
export function createPictures() {
  const pictures = shallowRef<{ urls: readonly string[]; current?: string }>()
  return {
    pictures,
    open: (urls: readonly string[], current?: string): void =>
      void (pictures.value = { urls, ...(current && { current }) }),
    close: (): void => void (pictures.value = undefined),
  }
}
