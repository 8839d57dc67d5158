export type Direction = 1 | -1

/** Which way the viewer swipes: where they go next is prepared first. */
export function createNeighbourDirectionPreference() {
  let preferred: Direction = 1
  return {
    get preferred(): Direction {
      return preferred
    },
    reset: () => void (preferred = 1),
    move(from: number, to: number, itemCount: number, isCircular: boolean): void {
      if (from === to) return
      const step = stepOf(from, to, itemCount, isCircular)
      preferred = from >= 0 && to >= 0 && step === -1 ? -1 : 1
    },
  }
}

/** From the last entry of a ring the first one is the next. */
function stepOf(from: number, to: number, itemCount: number, isCircular: boolean): number {
  const step = to - from
  const isWrap = isCircular && itemCount > 2 && Math.abs(step) === itemCount - 1
  return isWrap ? -Math.sign(step) : step
}

export interface NeighbourQuestion {
  activeIndex: number
  itemCount: number
  preferred: Direction
  isCircular: boolean
}

/** At the end of a list there is only one way to go. */
export function resolveNeighbourDirection(question: NeighbourQuestion): Direction {
  const { activeIndex, itemCount, preferred, isCircular } = question
  const neighbour = activeIndex + preferred
  const exists = isCircular || (neighbour >= 0 && neighbour < itemCount)
  return exists ? preferred : preferred === 1 ? -1 : 1
}
