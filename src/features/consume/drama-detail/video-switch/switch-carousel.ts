import { monotonicNowMs } from '@/platform/clock'

export interface SwitchCarouselSnapshot {
  /** The place of the item in the centre. */
  index: number
  /** How far the cards are dragged, in design units. To the right is positive. */
  offset: number
  dragging: boolean
  settling: boolean
}

export interface CarouselClock {
  now(): number
  /** Calls back after one frame. */
  request(callback: (nowMs: number) => void): number
  cancel(handle: number): void
}

export interface SwitchCarouselOptions {
  count(): number
  /** The px of one design unit. */
  unit(): number
  changed(snapshot: SwitchCarouselSnapshot): void
  clock?: CarouselClock
}

/** From one card to the next. */
export const CARD_STEP = 336
const DRAG_UNITS = 6
const COMMIT_UNITS = 96
const SETTLE_MS = 300
/** A finger that has just dragged may touch a card once more without meaning it. */
const TAP_PAUSE_MS = 300
const STILL = { offset: 0, dragging: false, settling: false }

const frameClock: CarouselClock = {
  now: monotonicNowMs,
  request: (callback) => requestAnimationFrame(() => callback(monotonicNowMs())),
  cancel: (handle) => cancelAnimationFrame(handle),
}

/** The place after the last one is the first. */
export function wrapIndex(index: number, count: number): number {
  const places = Math.max(1, count)
  return ((index % places) + places) % places
}

/** Cards that follow the finger, and then move on or spring back. */
export function createSwitchCarousel({ count, unit, changed, clock = frameClock }: SwitchCarouselOptions) {
  let snapshot: SwitchCarouselSnapshot = { index: 0, ...STILL }
  let startX = 0
  let hasMoved = false
  let tapsAllowedAtMs = -Infinity
  let frame: number | undefined
  let isDisposed = false

  function change(changes: Partial<SwitchCarouselSnapshot>): void {
    snapshot = { ...snapshot, ...changes }
    changed(snapshot)
  }

  const pauseTaps = (): void => void (tapsAllowedAtMs = clock.now() + TAP_PAUSE_MS)

  function stopFrame(): void {
    if (frame !== undefined) clock.cancel(frame)
    frame = undefined
  }

  function settle(target: number): void {
    const [startMs, start] = [clock.now(), snapshot.offset]
    const step = (nowMs: number): void => {
      const progress = Math.min(1, (nowMs - startMs) / SETTLE_MS)
      if (progress === 1) return finish(target)
      change({ offset: start + (target - start) * (1 - (1 - progress) ** 3) })
      frame = clock.request(step)
    }
    change({ dragging: false, settling: true })
    frame = clock.request(step)
  }

  function finish(target: number): void {
    frame = undefined
    change({ ...STILL, index: wrapIndex(snapshot.index - Math.sign(target), count()) })
  }

  const canActivate = (): boolean =>
    !isDisposed && !snapshot.dragging && !snapshot.settling && clock.now() >= tapsAllowedAtMs

  return {
    getSnapshot: () => snapshot,
    canActivate,

    begin(x: number): boolean {
      if (isDisposed || snapshot.settling || count() === 0) return false
      startX = x
      hasMoved = false
      change({ dragging: true, offset: 0 })
      return true
    },

    move(x: number): void {
      if (isDisposed || !snapshot.dragging) return
      const travelled = Math.min(CARD_STEP, Math.max(-CARD_STEP, (x - startX) / Math.max(0.1, unit())))
      hasMoved ||= Math.abs(travelled) > DRAG_UNITS
      change({ offset: count() > 1 ? travelled : 0 })
    },

    end(isCancelled: boolean): void {
      if (isDisposed || !snapshot.dragging) return
      if (!hasMoved) return change(STILL)
      pauseTaps()
      const { offset } = snapshot
      const target = !isCancelled && Math.abs(offset) >= COMMIT_UNITS ? Math.sign(offset) * CARD_STEP : 0
      if (offset === 0 && target === 0) change(STILL)
      else settle(target)
    },

    /** Brings an item to the centre at once. */
    select(index: number): boolean {
      if (!canActivate()) return false
      change({ index: wrapIndex(index, count()), offset: 0 })
      return true
    },

    /** Also ends a movement. */
    reset(index: number): void {
      if (isDisposed) return
      stopFrame()
      if (snapshot.dragging || snapshot.settling) pauseTaps()
      change({ ...STILL, index: wrapIndex(index, count()) })
    },

    dispose(): void {
      isDisposed = true
      stopFrame()
    },
  }
}
