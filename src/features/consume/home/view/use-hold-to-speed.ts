import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { onAppVisibility } from '@/platform/app-visibility'
import { monotonicNowMs } from '@/platform/clock'

const HOLD_MS = 400
const TOLERANCE_PX = 10
const TAP_PAUSE_MS = 350
const FAST_RATE = 2

interface Point {
  x: number
  y: number
}

/**
 * Plays a video at double speed while a finger rests on it.
 * `eligibleSurface` names the video surface that may be sped up now; the gesture starts anew whenever `resetKey` changes.
 */
export function useHoldToSpeed(eligibleSurface: () => string | null, resetKey: () => unknown) {
  const heldSurface = shallowRef<string | null>(null)
  // Asked anew each time, so that no other video ever inherits the speed.
  const rate = computed(() => (heldSurface.value !== null && heldSurface.value === eligibleSurface() ? FAST_RATE : 1))
  let timer: ReturnType<typeof setTimeout> | undefined
  let startPoint: Point | undefined
  let isHolding = false
  let noTapUntilMs = 0

  function reset(): void {
    clearTimeout(timer)
    startPoint = undefined
    heldSurface.value = null
  }

  function end(): void {
    if (isHolding) noTapUntilMs = monotonicNowMs() + TAP_PAUSE_MS
    isHolding = false
    reset()
  }

  function start(event: TouchEvent): void {
    const point = singlePointOf(event)
    if (!point) return reset()
    end()
    noTapUntilMs = 0
    const surface = eligibleSurface()
    if (surface === null) return
    startPoint = point
    timer = setTimeout(() => {
      if (eligibleSurface() !== surface) return
      isHolding = true
      heldSurface.value = surface
    }, HOLD_MS)
  }

  function move(event: TouchEvent): void {
    if (!startPoint) return
    const point = singlePointOf(event)
    if (!point || Math.hypot(point.x - startPoint.x, point.y - startPoint.y) > TOLERANCE_PX) reset()
  }

  watch([eligibleSurface, resetKey], reset)
  const stopListening = onAppVisibility((visibility) => visibility === 'hidden' && reset())
  onScopeDispose(() => {
    stopListening()
    end()
  })

  return {
    rate,
    start,
    move,
    end,
    /** The tap that ends a hold is none. */
    suppressTap: (): boolean => isHolding || monotonicNowMs() < noTapUntilMs,
  }
}

/** Nothing when more than one finger is on the screen. */
function singlePointOf({ touches }: TouchEvent): Point | undefined {
  const [touch] = touches
  if (!touch || touches.length > 1) return undefined
  const { clientX, clientY, pageX, pageY } = touch
  return Number.isFinite(clientX) && Number.isFinite(clientY) ? { x: clientX, y: clientY } : { x: pageX, y: pageY }
}
