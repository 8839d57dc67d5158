import type { TurnDirection } from '../reader-text-records'
import { displacementOf } from './page-drag'
import { createSheetMotion } from './sheet-motion.view'
import type { TextFlow } from './text-flow.view'

/** Moves the pages in the window. After an interrupted movement, the page lies where it was going to. */
export function createPageTurner(flow: TextFlow, options: { isStill(): boolean; onRest(): void }) {
  const motion = createSheetMotion(options.isStill)
  /** The chapter that is being left. */
  let outgoing: HTMLElement | undefined

  function rest(): void {
    motion.stop()
    removeOutgoing()
    motion.place(flow.sheet().element, flow.restingPlace())
  }

  function removeOutgoing(): void {
    outgoing?.remove()
    outgoing = undefined
  }

  /** A browser that translates the page may have pushed it away meanwhile. */
  function end(): void {
    rest()
    options.onRest()
  }

  function settle(onEnd = end): void {
    motion.move([{ element: flow.sheet().element, to: flow.restingPlace() }], onEnd)
  }

  /** The old chapter leaves as the new one comes in behind it. */
  function slideIn(direction: TurnDirection, old: { element: HTMLElement; place: number }): void {
    outgoing = old.element
    outgoing.classList.add('reader-outgoing-page')
    outgoing.ariaHidden = 'true'
    const way = direction * flow.stride()
    const to = flow.restingPlace()
    const moves = [
      { element: flow.sheet().element, from: to + way, to },
      { element: old.element, from: old.place, to: old.place - way },
    ]
    motion.move(moves, end)
  }

  function drag(dx: number): void {
    if (options.isStill()) return
    const shown = displacementOf(dx, flow.page(), flow.pages(), flow.stride())
    motion.place(flow.sheet().element, flow.restingPlace() + shown)
  }

  return { rest, settle, slideIn, drag, isMoving: motion.isMoving }
}
