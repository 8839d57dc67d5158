import { shallowRef, watch } from 'vue'

/** How far the picture at an address has come. `onFail` hears of one that can't be shown. */
export function useCoverPicture(url: () => string, onFail: () => void) {
  const picture = shallowRef<'coming' | 'there' | 'failed'>('coming')
  watch(url, () => void (picture.value = 'coming'), { flush: 'sync' })
  return {
    picture,
    fail(): void {
      picture.value = 'failed'
      onFail()
    },
  }
}
