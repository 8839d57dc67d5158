import { onBeforeUnmount, watch, type Ref } from 'vue'

const CLOSE_PX = 24

/**
 * A talk is open at its newest message, and follows it for as long as nobody has scrolled away: when something is said, when a
 * picture finds its size, and when the keyboard takes half of the page. Whoever reads older ones stays where they are.
 */
export function useNewestInSight(
  stream: Readonly<Ref<HTMLElement | null>>,
  content: Readonly<Ref<HTMLElement | null>>,
) {
  let isFollowing = true
  let sizesBefore = ''
  const sizesOf = ({ scrollHeight, clientHeight }: HTMLElement): string => `${scrollHeight} ${clientHeight}`

  function follow(): void {
    const element = stream.value
    // A hidden page measures 0.
    if (!element?.clientHeight) return
    sizesBefore = sizesOf(element)
    if (isFollowing) element.scrollTop = element.scrollHeight
  }

  const sizes = typeof ResizeObserver === 'function' ? new ResizeObserver(follow) : undefined
  watch(
    [stream, content],
    (elements) => {
      sizes?.disconnect()
      for (const element of elements) if (element) sizes?.observe(element)
    },
    { flush: 'post', immediate: true },
  )
  onBeforeUnmount(() => sizes?.disconnect())

  return {
    onScroll(): void {
      const element = stream.value
      // Where something has changed its size, nobody has scrolled.
      if (!element?.clientHeight || sizesOf(element) !== sizesBefore) return
      isFollowing = element.scrollHeight - element.scrollTop - element.clientHeight <= CLOSE_PX
    },
    goToNewest(): void {
      isFollowing = true
      follow()
    },
  }
}
