import { DOUBLE_TAP_MS } from '@/lib/double-tap'
import { monotonicNowMs } from './clock'

/** Two taps of a finger that stays where it is are no further apart. */
const SAME_PLACE_PX = 30

interface Press {
  x: number
  y: number
  atMs: number
}
const NEVER: Press = { x: 0, y: 0, atMs: -Infinity }

let lastPress = NEVER
/** Where a layer was tapped that has gone since, and when it went. */
let gap = NEVER

/**
 * Call it when a layer comes. The second of two quick taps was meant for what the layer covers now, not for its edge; and once
 * it has gone, for what stood there, not for what lies below.
 */
export function createTapGuard() {
  const cameAtMs = monotonicNowMs()
  let isHasty = false
  return {
    press: (): void => void (isHasty = monotonicNowMs() - cameAtMs < DOUBLE_TAP_MS),
    isMeant: (): boolean => !isHasty,
    /** The layer goes. */
    leave(): void {
      if (lastPress.atMs > cameAtMs) gap = { ...lastPress, atMs: monotonicNowMs() }
    },
  }
}

function notePress({ clientX: x, clientY: y }: PointerEvent): void {
  lastPress = { x, y, atMs: monotonicNowMs() }
}

function dropSecondTap(event: MouseEvent): void {
  const isQuick = monotonicNowMs() - gap.atMs < DOUBLE_TAP_MS
  const isThere = Math.hypot(event.clientX - gap.x, event.clientY - gap.y) < SAME_PLACE_PX
  // Keys and screen readers press without a place.
  if (!isQuick || !isThere || event.detail === 0) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

document.addEventListener('pointerdown', notePress, true)
document.addEventListener('click', dropSecondTap, true)
