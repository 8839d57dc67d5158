import { onBeforeUpdate, onUpdated } from 'vue'

function scrollerOf(element: Element | null): Element | null {
  const parent = element?.parentElement ?? null
  return !parent || parent.scrollTop > 0 ? parent : scrollerOf(parent)
}

/**
 * What comes or goes further up doesn't move what somebody looks at. WebKit alone leaves that to the page. Call it in the
 * setup of the component that changes.
 */
export function useSteadyPlace(anchor: () => Element | null): void {
  if (CSS.supports('overflow-anchor', 'auto')) return
  const placeOf = (): number => anchor()?.getBoundingClientRect().top ?? 0
  let before = 0
  onBeforeUpdate(() => void (before = placeOf()))
  onUpdated(() => {
    const scroller = scrollerOf(anchor())
    if (scroller && before) scroller.scrollTop += placeOf() - before
  })
}
