/*
 * Keeps a short row of claps that ends by itself 1200 ms after the last one.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'

const APPLAUSE_BURST_LIMIT = 6
const APPLAUSE_MS = 1200

/** The viewer's own claps: hands that rise, and how many there were in a row. */
export function useApplause() {
  const bursts = shallowRef<readonly number[]>([])
  const count = ref(0)
  // Goes on counting after a clear, so no two hands share a number.
  let lastBurst = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function clear(): void {
    clearTimeout(timer)
    bursts.value = []
    count.value = 0
  }

  onScopeDispose(clear)
  return {
    bursts,
    count,
    clap(): void {
      lastBurst += 1
      // The last five and the new one make six at most.
      bursts.value = [...bursts.value.slice(1 - APPLAUSE_BURST_LIMIT), lastBurst]
      count.value += 1
      clearTimeout(timer)
      timer = setTimeout(clear, APPLAUSE_MS)
    },
    remove: (burst: number) => void (bursts.value = bursts.value.filter((one) => one !== burst)),
    clear,
  }
}
