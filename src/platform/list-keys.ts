import { focusStopsIn } from './focus-trap'

/** Stops that lie on one line may differ by so much in height. */
const LINE_PX = 12

/**
 * Makes a long list one stop for Tab: inside it the arrow keys lead from row to row. For `@keydown` of the element
 * that holds the list. Where other things stand in it too, `rows` tells what belongs to the list.
 */
export function moveInList(event: KeyboardEvent, rows = '*'): void {
  const { currentTarget: list, target: focused, key } = event
  if (!(list instanceof HTMLElement) || !(focused instanceof HTMLElement)) return
  const isSpare = !event.defaultPrevented && !event.ctrlKey && !event.altKey && !event.metaKey
  const isInRow = focused !== list && focused.closest(rows) !== null
  if (!isSpare || (focused !== list && !isInRow) || focused.matches('input, textarea, select')) return
  const stops = focusStopsIn(list).filter((stop) => stop.closest(rows))
  if (key === 'Tab') return isInRow ? leave(event, stops) : enter(event, list, stops)
  const next = isInRow && findNext(key, focused, stops)
  if (!next) return
  event.preventDefault()
  next.focus()
}

/** Begins with what is seen: the first of a thousand rows may be far away. */
function enter(event: KeyboardEvent, list: HTMLElement, stops: readonly HTMLElement[]): void {
  const { top } = list.getBoundingClientRect()
  const first = event.shiftKey ? undefined : stops.find((stop) => stop.getBoundingClientRect().top >= top)
  if (!first) return
  event.preventDefault()
  first.focus()
}

/** The browser goes on from the end that it finds the focus at. */
function leave({ shiftKey }: KeyboardEvent, stops: readonly HTMLElement[]): void {
  stops.at(shiftKey ? 0 : -1)?.focus({ preventScroll: true })
}

function findNext(key: string, from: HTMLElement, stops: readonly HTMLElement[]): HTMLElement | undefined {
  if (key === 'Home') return stops[0]
  if (key === 'End') return stops.at(-1)
  const directions: Partial<Record<string, [x: number, y: number]>> = {
    ArrowDown: [0, 1],
    ArrowUp: [0, -1],
    ArrowRight: [1, 0],
    ArrowLeft: [-1, 0],
  }
  const [x, y] = directions[key] ?? []
  if (x === undefined || y === undefined) return undefined
  const start = middleOf(from)
  const others = stops.flatMap((stop) => {
    const { left, top } = middleOf(stop)
    const [across, down] = [left - start.left, top - start.top]
    const [ahead, aside] = y === 0 ? [across * x, Math.abs(down)] : [down * y, Math.abs(across)]
    return stop === from ? [] : { stop, ahead, aside }
  })
  // Sideways only along the line; up and down to the next line, and there to what lies closest.
  if (y === 0)
    return closest(
      others.filter(({ ahead, aside }) => ahead > 0 && aside <= LINE_PX),
      'ahead',
    )
  const beyond = others.filter(({ ahead }) => ahead > LINE_PX)
  const nextLine = Math.min(...beyond.map(({ ahead }) => ahead)) + LINE_PX
  return closest(
    beyond.filter(({ ahead }) => ahead <= nextLine),
    'aside',
  )
}

interface Other {
  readonly stop: HTMLElement
  readonly ahead: number
  readonly aside: number
}

const closest = (others: readonly Other[], by: 'ahead' | 'aside'): HTMLElement | undefined =>
  [...others].sort((one, other) => one[by] - other[by])[0]?.stop

function middleOf(element: HTMLElement): { left: number; top: number } {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { left: left + width / 2, top: top + height / 2 }
}
