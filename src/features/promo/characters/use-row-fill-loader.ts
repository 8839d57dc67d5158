import { nextTick, onMounted, watch, type Ref } from 'vue'
import { MOST_IDLE_PAGES } from '@/components/list/read-rows'

/** A row that goes on for less than this can hardly be scrolled. */
const SHORT_PX = 80

interface RowFill {
  canLoadMore(): boolean
  /** How many entries the row has. */
  length(): number
  loadMore(): void
}

/** A row that is too short to scroll asks for more by itself, until it is full. */
export function useRowFillLoader(row: Readonly<Ref<HTMLElement | null>>, { canLoadMore, length, loadMore }: RowFill) {
  let measurement = 0
  /** For how many entries it has asked last, and how often. A server that repeats them would be asked without end. */
  let asked = { length: 0, times: 0 }

  async function fill(): Promise<void> {
    const own = (measurement += 1)
    await nextTick()
    const element = row.value
    // A hidden page measures nothing.
    if (own !== measurement || !canLoadMore() || !element?.clientWidth) return
    if (element.scrollWidth > element.clientWidth + SHORT_PX) return
    asked = { length: length(), times: asked.length === length() ? asked.times + 1 : 1 }
    if (asked.times <= MOST_IDLE_PAGES) loadMore()
  }

  onMounted(fill)
  watch([canLoadMore, length], fill)

  return {
    /** For the row's scroll event. Asks a whole width ahead: what comes is there before anybody can see its place. */
    onScroll(): void {
      const element = row.value
      if (!element || !canLoadMore()) return
      if (element.scrollLeft + 2 * element.clientWidth >= element.scrollWidth) loadMore()
    },
  }
}
