import { shallowRef, watch } from 'vue'
import { onHide, onShow } from '@/platform/page-host'

const READ_MS = 900

/** For the setup of a walked page: somebody reads a line that has stood for a moment, with nothing over it. */
export function readLine(line: () => string, tell: (line: string) => void): void {
  const isShown = shallowRef(false)
  onShow(() => void (isShown.value = true))
  onHide(() => void (isShown.value = false))
  watch(
    () => (isShown.value ? line() : ''),
    (shown, _before, onCleanup) => {
      const timer = shown ? setTimeout(tell, READ_MS, shown) : undefined
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
}
