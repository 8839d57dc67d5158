import { DOUBLE_TAP_MS, SAME_PLACE_PX } from '@/lib/double-tap'
import { monotonicNowMs } from './clock'

interface Press {
  x: number
  y: number
  atMs: number
  /** What was pressed, and all around it. */
  path: readonly EventTarget[]
}
const NEVER: Press = { x: 0, y: 0, atMs: -Infinity, path: [] }

let lastPress = NEVER
/** Where something in a layer was tapped that has gone since, and when it went. */
let gap = NEVER

/**
 * Call it when a layer comes. The second of two quick taps was meant for what the layer covers now, not for its edge; and once
 * it has gone, for what was tapped in it, not for what lies below. After a tap beside it the next one is for the page.
 */
export function createTapGuard() {
  const cameAtMs = monotonicNowMs()
  let isHasty = false
  return {
    press: (): void => void (isHasty = monotonicNowMs() - cameAtMs < DOUBLE_TAP_MS),
    isMeant: (): boolean => !isHasty,
    /** The layer goes. What was pressed in its panel may have gone before it. */
    leave(panel: HTMLElement | null): void {
      if (panel && lastPress.path.includes(panel)) gap = { ...lastPress, atMs: monotonicNowMs() }
    },
  }
}

function notePress(event: PointerEvent): void {
  lastPress = { x: event.clientX, y: event.clientY, atMs: monotonicNowMs(), path: event.composedPath() }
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
