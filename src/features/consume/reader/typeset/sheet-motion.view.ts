const DURATION_MS = 220
/** How long an end is waited for that a browser may never report. */
const PATIENCE_MS = 80
const EASING = 'cubic-bezier(0.22, 0.61, 0.36, 1)'

interface Move {
  element: HTMLElement
  /** Where it starts, when not where it is. */
  from?: number
  to: number
}

/** Moves sheets sideways. A move that is stopped or overtaken never reports its end. */
export function createSheetMotion(isStill: () => boolean) {
  const places = new WeakMap<HTMLElement, number>()
  let end: (() => void) | undefined

  function place(element: HTMLElement, x: number): void {
    if (places.get(element) === x) return
    places.set(element, x)
    element.style.transform = `translateX(${x}px)`
  }

  function animate({ element, from = places.get(element) ?? 0, to }: Move): Animation[] {
    place(element, to)
    if (from === to || isStill()) return []
    const transform = [`translateX(${from}px)`, `translateX(${to}px)`]
    return [element.animate({ transform }, { duration: DURATION_MS, easing: EASING })]
  }

  function move(moves: readonly Move[], onEnd: () => void): void {
    stop()
    const animations = moves.flatMap(animate)
    if (animations.length === 0) return onEnd()
    const finish = (): void => {
      stop()
      onEnd()
    }
    const timer = setTimeout(finish, DURATION_MS + PATIENCE_MS)
    end = () => {
      clearTimeout(timer)
      animations.forEach((animation) => animation.cancel())
    }
    animations[0]?.addEventListener('finish', finish, { once: true })
  }

  /** Everything lies at once where it was going to. */
  function stop(): void {
    end?.()
    end = undefined
  }

  return { move, place, stop, isMoving: () => end !== undefined }
}
