import { onBeforeUpdate, onUpdated } from 'vue'

function scrollerOf(element: Element | null): HTMLElement | null {
  const parent = element?.parentElement ?? null
  return !parent || parent.scrollTop > 0 ? parent : scrollerOf(parent)
}

/**
 * What comes or goes further up doesn't move what somebody looks at. Browsers see to that only now and then, and WebKit never
 * does. Call it in the setup of the component that changes. `findScroller` is for a list that may stand at its very top.
 */
export function useSteadyPlace(
  anchor: () => Element | null,
  findScroller = (): HTMLElement | null => scrollerOf(anchor()),
): void {
  const placeOf = (): number => anchor()?.getBoundingClientRect().top ?? 0
  let before = 0
  onBeforeUpdate(() => void (before = placeOf()))
  onUpdated(() => {
    const scroller = findScroller()
    if (!scroller || !before || !anchor()?.isConnected) return
    // Else a browser that does see to it would move the page once more.
    scroller.style.overflowAnchor = 'none'
    scroller.scrollTop += placeOf() - before
  })
}
