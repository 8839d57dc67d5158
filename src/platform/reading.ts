import { watch } from 'vue'
import { isPageCovered } from './layers'
import { isModalOpen } from './messages'
import { isPageShown, tryUsePage } from './page-host'

/** So long it takes to read a line. */
const READ_MS = 1000

/**
 * Hears that something was read: `drawn` has named it for a second, with its page on top and nothing over it. That it stands in
 * the state doesn't mean that anybody has seen it. `drawn` gives '' while there is nothing to read.
 */
export function useReading(drawn: () => string, read: (name: string) => void): void {
  const page = tryUsePage()
  if (!page) return
  const inSight = (): string => (isPageShown(page) && !isPageCovered(page) && !isModalOpen() ? drawn() : '')
  watch(
    inSight,
    (name, _before, onCleanup) => {
      if (!name) return
      const timer = setTimeout(read, READ_MS, name)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
}
