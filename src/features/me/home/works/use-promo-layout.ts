import { nextTick, onMounted, shallowRef, watch, type Ref } from 'vue'
import type { MineScroll } from '../use-mine-scroll'
import type { RowLayout } from './visible-rows'

/** Where the cards of a list stand that differ in height; nothing as long as the list isn't seen. */
export function usePromoLayout(options: {
  list: Readonly<Ref<HTMLElement | null>>
  /** What stands in the list; missing while the list isn't shown. */
  works: () => readonly unknown[] | undefined
  scroll: MineScroll
}): Readonly<Ref<RowLayout | undefined>> {
  const { list, works, scroll } = options
  const layout = shallowRef<RowLayout>()

  function measure(): void {
    layout.value = works()?.length && list.value ? measureRows(list.value, scroll.placeOf(list.value)) : undefined
  }

  watch([works, scroll.layoutCount], () => nextTick(measure))
  onMounted(measure)
  return layout
}

function measureRows(list: HTMLElement, contentTop: number | undefined): RowLayout | undefined {
  const { top: listTop } = list.getBoundingClientRect()
  const rows = [...list.children].map((card) => {
    const { top, height } = card.getBoundingClientRect()
    return { top: top - listTop, height }
  })
  // A hidden page has no heights. It is laid out again when it is shown.
  return contentTop !== undefined && rows.every(({ height }) => height > 0) ? { contentTop, rows } : undefined
}
