/**
 * Moves a scroll position by clamped steps, and carries a fling on frame by frame until it is
 * slow, at an end or out of the document. The handle of the latest frame is shared, so a running
 * fling must be stopped before another is started.
 */
const FRAME_LIMIT_MS = 40
const DECAY_MS = 180
const SLOWEST_PX_PER_MS = 0.02

/** Moves a scroll position without ever passing its ends, also by its own momentum. */
export function createCoasting(
  scroller: Pick<HTMLElement, 'scrollTop' | 'scrollHeight' | 'clientHeight' | 'isConnected'>,
  requestFrame: (step: (nowMs: number) => void) => number = requestAnimationFrame,
  cancelFrame: (frame: number) => void = cancelAnimationFrame,
) {
  let frame = 0

  function scrollBy(distance: number): boolean {
    // Content shorter than its window gives 0, not a negative end.
    const end = Math.max(0, scroller.scrollHeight - scroller.clientHeight)
    const before = scroller.scrollTop
    scroller.scrollTop = Math.min(end, Math.max(0, before + distance))
    return scroller.scrollTop !== before
  }

  function start(velocity: number): void {
    let lastMs: number | undefined
    const step = (nowMs: number): void => {
      // The first frame has no predecessor and moves nothing, hence the exception for it below.
      // The cap keeps a late frame from causing a jump.
      const elapsedMs = Math.min(FRAME_LIMIT_MS, nowMs - (lastMs ?? nowMs))
      const isFirst = lastMs === undefined
      lastMs = nowMs
      velocity *= Math.exp(-elapsedMs / DECAY_MS)
      const hasMoved = scrollBy(velocity * elapsedMs)
      const goesOn = scroller.isConnected && Math.abs(velocity) > SLOWEST_PX_PER_MS && (hasMoved || isFirst)
      if (goesOn) frame = requestFrame(step)
    }
    frame = requestFrame(step)
  }

  return { scrollBy, start, stop: () => cancelFrame(frame) }
}
