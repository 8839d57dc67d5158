import { onMounted, onScopeDispose, shallowRef, type Ref } from 'vue'
import { onWindowResize, readWindowInfo } from '@/platform/system-info'

const DESIGN_WIDTH = 440
const DESIGN_HEIGHT = 956

/**
 * How far somebody has scrolled, and where things stand. It is handed on as refs: a template that read the offset would be drawn
 * anew with every movement of a finger.
 */
export type MineScroll = Omit<ReturnType<typeof useMineScroll>, 'onScroll' | 'takeOver'>

export function useMineScroll(options: {
  scroller: Readonly<Ref<HTMLElement | null>>
  surface: Readonly<Ref<HTMLElement | null>>
  /** Where somebody has stopped before. */
  startAt: number
  onMove(offset: number): void
}) {
  const { scroller, surface, startAt, onMove } = options
  const scrollTop = shallowRef(startAt)
  /** Height of what is above the surface; missing until it is measured. */
  const surfaceTop = shallowRef<number>()
  /** Grows whenever something has moved or changed its size. */
  const layoutCount = shallowRef(0)
  const windowSize = shallowRef(readWindowSize())
  /** The rows may come later than the screen. Until then, nothing that the browser does counts as scrolling. */
  let awaitedTop = startAt

  /** Where an element begins within what scrolls; nothing on a hidden page. */
  function placeOf(element: HTMLElement): number | undefined {
    const outer = scroller.value
    if (!outer?.clientHeight) return undefined
    return element.getBoundingClientRect().top - outer.getBoundingClientRect().top + outer.scrollTop
  }

  function followLayout(): void {
    const place = surface.value && placeOf(surface.value)
    // A hidden page reports again when it is shown.
    if (place === null || place === undefined) return
    surfaceTop.value = place
    layoutCount.value += 1
    if (awaitedTop > 0) returnTo(awaitedTop)
  }

  function returnTo(offset: number): void {
    if (!scroller.value) return
    scroller.value.scrollTop = offset
    if (Math.abs(scroller.value.scrollTop - offset) <= 1) awaitedTop = 0
  }

  function onScroll(): void {
    if (awaitedTop > 0 || !scroller.value?.clientHeight) return
    scrollTop.value = scroller.value.scrollTop
    onMove(scrollTop.value)
  }

  /** From the first touch on, the person decides where they are. */
  const takeOver = (): void => void (awaitedTop = 0)

  const sizes = typeof ResizeObserver === 'function' ? new ResizeObserver(followLayout) : undefined
  onMounted(() => {
    followLayout()
    const content = scroller.value?.firstElementChild
    for (const element of [scroller.value, content, surface.value]) if (element) sizes?.observe(element)
  })
  onScopeDispose(() => sizes?.disconnect())
  onScopeDispose(onWindowResize(() => void (windowSize.value = readWindowSize())))

  return { scrollTop, surfaceTop, layoutCount, windowSize, placeOf, onScroll, takeOver }
}

/** The scale is in pixels for a design unit. */
function readWindowSize(): { height: number; scale: number } {
  const { windowWidth, windowHeight } = readWindowInfo()
  return { height: windowHeight || DESIGN_HEIGHT, scale: Math.min(1, (windowWidth || DESIGN_WIDTH) / DESIGN_WIDTH) }
}
