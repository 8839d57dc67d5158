import { onBeforeUnmount, onBeforeUpdate, readonly, shallowRef, watch, type Ref } from 'vue'
import { useSteadyPlace } from '@/components/scroll/use-steady-place'

const CLOSE_PX = 24
/** So far before the oldest message is reached, the ones above it are asked for. */
const TOP_ZONE_SCREENS = 1

/**
 * A talk is open at its newest message, and follows it for as long as nobody has scrolled away: when something is said, when a
 * picture finds its size, and when the keyboard takes half of the page. A reader of older messages stays where they are.
 */
export function useNewestInSight(
  stream: Readonly<Ref<HTMLElement | null>>,
  content: Readonly<Ref<HTMLElement | null>>,
  onNearTop: () => void,
) {
  const isFollowing = shallowRef(true)
  let sizesBefore = ''
  const sizesOf = ({ scrollHeight, clientHeight }: HTMLElement): string => `${scrollHeight} ${clientHeight}`
  const isAtNewest = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement): boolean =>
    scrollHeight - scrollTop - clientHeight <= CLOSE_PX

  function follow(): void {
    const element = stream.value
    // A hidden page measures 0.
    if (!element?.clientHeight) return
    sizesBefore = sizesOf(element)
    if (isFollowing.value) element.scrollTop = element.scrollHeight
    // Once the keyboard has closed a short talk fits, and nobody can scroll any more.
    else isFollowing.value = isAtNewest(element)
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

  /** Older messages come in above the one that was the first. */
  let first: Element | null = null
  onBeforeUpdate(() => void (first = content.value?.querySelector('.thread-row') ?? null))
  useSteadyPlace(
    () => first,
    () => stream.value,
  )

  return {
    isNewestInSight: readonly(isFollowing),
    onScroll(): void {
      const element = stream.value
      // Where something has changed its size, nobody has scrolled.
      if (!element?.clientHeight || sizesOf(element) !== sizesBefore) return
      isFollowing.value = isAtNewest(element)
      if (!isFollowing.value && element.scrollTop < TOP_ZONE_SCREENS * element.clientHeight) onNearTop()
    },
    goToNewest(): void {
      isFollowing.value = true
      follow()
    },
  }
}
