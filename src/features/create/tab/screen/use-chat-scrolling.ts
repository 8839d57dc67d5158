import { nextTick, onBeforeUnmount, onMounted, ref, shallowRef, watch, type Ref } from 'vue'

export type ListLayout = 'measuring' | 'positioned' | 'readable'

interface ScrollingOptions {
  /** The scrolled element, and the one inside it that grows. */
  stream: Readonly<Ref<HTMLElement | null>>
  content: Readonly<Ref<HTMLElement | null>>
  isPageVisible: () => boolean
  /** False while the screen around the list still finds its size. */
  isLayoutReady: () => boolean
  /** Older rows are being put in: something else holds the place then. */
  isPlaceHeld: () => boolean
  /** The user has pulled, or scrolled, over the oldest row. */
  onTopReached: () => void
  /** The list goes along with its newest row again. */
  onAttach: () => void
}

const CLOSE_PX = 2
const TOP_ZONE_PX = 24
const PULL_PX = 8
const GIVE_UP_MS = 5000
/** So long after a touch the list still runs on by itself. */
const COASTING_MS = 500
const WHEEL_MS = 200

/**
 * Where the chat stands: at its newest row for as long as nobody has scrolled away, and else where they read. The line that is
 * being read keeps its place when other rows grow.
 */
export function useChatScrolling(options: ScrollingOptions) {
  const { stream, content, isPageVisible, isLayoutReady, isPlaceHeld, onTopReached, onAttach } = options
  const layout = ref<ListLayout>('measuring')
  const isDetached = ref(false)
  const anchor = shallowRef<{ row: Element; top: number }>()
  let lastTop = 0
  /** Until then, scrolling is the user's. */
  let userUntil = 0
  let touchStart: { x: number; y: number } | undefined
  let hasFingerMoved = false
  let hasAskedForOlder = false
  let giveUpTimer: ReturnType<typeof setTimeout> | undefined

  const isAtEnd = (element: HTMLElement): boolean =>
    element.scrollHeight - element.scrollTop - element.clientHeight <= CLOSE_PX

  function follow(): void {
    const element = stream.value
    // A hidden page measures 0.
    if (!element || element.clientHeight === 0 || !isPageVisible()) return
    if (isDetached.value) return isPlaceHeld() ? undefined : keepPlace(element)
    if (layout.value === 'measuring' && !isLayoutReady()) return
    element.scrollTop = element.scrollHeight
    lastTop = element.scrollTop
    if (isAtEnd(element)) settle('positioned')
  }

  function keepPlace(element: HTMLElement): void {
    const { row, top } = anchor.value ?? {}
    if (!row?.isConnected || top === undefined) return
    const drift = row.getBoundingClientRect().top - element.getBoundingClientRect().top - top
    if (Math.abs(drift) < 1) return
    element.scrollTop += drift
    lastTop = element.scrollTop
  }

  /** The first row that can be seen, and where. Rows stand in order, so half of them are left out with each look. */
  function notePlace(): void {
    const element = stream.value
    const rows = element?.getElementsByClassName('create-chat-row')
    if (!element || !rows) return
    const { top } = element.getBoundingClientRect()
    let [low, high] = [0, rows.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if ((rows[middle]?.getBoundingClientRect().bottom ?? 0) > top) high = middle
      else low = middle + 1
    }
    const row = rows[low]
    anchor.value = row && { row, top: row.getBoundingClientRect().top - top }
  }

  /** The list has put in older rows above, and moved itself for them. That was nobody's finger. */
  function takeNewPlace(): void {
    lastTop = stream.value?.scrollTop ?? 0
    if (isDetached.value) notePlace()
    else follow()
  }

  function settle(next: ListLayout): void {
    clearTimeout(giveUpTimer)
    layout.value = next
  }

  function detach(): void {
    isDetached.value = true
    notePlace()
  }

  function attach(): void {
    isDetached.value = false
    anchor.value = undefined
    onAttach()
    follow()
  }

  /** A message was sent, which ends a scroll that a finger has begun. */
  function goToNewest(): void {
    touchStart = undefined
    userUntil = 0
    attach()
  }

  /** After five seconds the rows are shown wherever they stand. */
  function giveUpLater(): void {
    clearTimeout(giveUpTimer)
    if (layout.value === 'positioned' || !isPageVisible()) return
    giveUpTimer = setTimeout(() => {
      detach()
      settle('readable')
    }, GIVE_UP_MS)
  }

  /** Shows the newest rows of another chat. */
  function position(): void {
    layout.value = 'measuring'
    isDetached.value = false
    giveUpLater()
    void nextTick(follow)
  }

  /** The rows can be read, but the newest was never reached. */
  function retryInitialPosition(): void {
    if (layout.value !== 'readable') return
    attach()
    giveUpLater()
  }

  function askForOlder(): void {
    if (hasAskedForOlder || lastTop > TOP_ZONE_PX) return
    hasAskedForOlder = true
    onTopReached()
  }

  function onScroll(): void {
    const element = stream.value
    if (!element || element.scrollTop === lastTop) return
    const isUp = element.scrollTop < lastTop
    lastTop = element.scrollTop
    const isUsers = touchStart !== undefined || performance.now() < userUntil
    if (!isUsers) return
    // It runs on for as long as it moves.
    userUntil = Math.max(userUntil, performance.now() + WHEEL_MS)
    if (isUp) isDetached.value = true
    else if (isAtEnd(element)) return attach()
    if (isDetached.value && !isPlaceHeld()) notePlace()
    if (isUp) askForOlder()
  }

  function onTouchStart({ touches }: TouchEvent): void {
    const touch = touches[0]
    touchStart = touch && { x: touch.clientX, y: touch.clientY }
    hasAskedForOlder = false
    hasFingerMoved = false
  }

  function onTouchMove({ touches }: TouchEvent): void {
    const touch = touches[0]
    hasFingerMoved = true
    if (!touch || !touchStart) return
    const down = touch.clientY - touchStart.y
    if (down <= PULL_PX || down <= Math.abs(touch.clientX - touchStart.x)) return
    if (!isDetached.value) detach()
    askForOlder()
  }

  function onTouchEnd(): void {
    touchStart = undefined
    userUntil = hasFingerMoved ? performance.now() + COASTING_MS : 0
  }

  function onWheel({ deltaY }: WheelEvent): void {
    if (performance.now() > userUntil) hasAskedForOlder = false
    userUntil = performance.now() + WHEEL_MS
    if (deltaY >= 0) return
    if (!isDetached.value) detach()
    askForOlder()
  }

  const sizes = typeof ResizeObserver === 'function' ? new ResizeObserver(follow) : undefined
  onMounted(() => {
    if (stream.value) sizes?.observe(stream.value)
    if (content.value) sizes?.observe(content.value)
    position()
  })
  onBeforeUnmount(() => {
    sizes?.disconnect()
    clearTimeout(giveUpTimer)
  })
  watch(isPageVisible, giveUpLater)
  watch([isPageVisible, isLayoutReady], () => void nextTick(follow))

  return {
    layout,
    position,
    retryInitialPosition,
    goToNewest,
    detach,
    takeNewPlace,
    /** Handlers of the scrolled element. */
    listeners: {
      scroll: onScroll,
      touchstart: onTouchStart,
      touchmove: onTouchMove,
      touchend: onTouchEnd,
      touchcancel: onTouchEnd,
      wheel: onWheel,
      // Without a touch screen, people scroll with the keys.
      keydown: () => void (userUntil = performance.now() + COASTING_MS),
    },
  }
}
