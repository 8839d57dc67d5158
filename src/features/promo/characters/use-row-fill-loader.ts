import { nextTick, onMounted, watch, type Ref } from 'vue'

/** How near its end a row asks for more. */
export const ROW_END_PX = 80

interface RowFill {
  canLoadMore(): boolean
  /** How many entries the row has. */
  length(): number
  loadMore(): void
}

/** A row that is too short to scroll asks for more by itself, until it is full. */
export function useRowFillLoader(row: Readonly<Ref<HTMLElement | null>>, { canLoadMore, length, loadMore }: RowFill) {
  let measurement = 0

  async function fill(): Promise<void> {
    const own = (measurement += 1)
    await nextTick()
    const element = row.value
    // A hidden page measures nothing.
    if (own !== measurement || !canLoadMore() || !element?.clientWidth) return
    if (element.scrollWidth <= element.clientWidth + ROW_END_PX) loadMore()
  }

  onMounted(fill)
  watch([canLoadMore, length], fill)

  return {
    /** For the row's scroll event. */
    onScroll(): void {
      const element = row.value
      if (!element || !canLoadMore()) return
      if (element.scrollLeft + element.clientWidth >= element.scrollWidth - ROW_END_PX) loadMore()
    },
  }
}
