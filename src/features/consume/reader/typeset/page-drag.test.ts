/*
 * Checks what becomes of whole touches by feeding their points through the drag functions in the
 * order the gestures use: begin, follow, then ask for a turn, and for a tap only if there was
 * none. The resistance at the first and last page is checked on its own.
 */
import { expect, it } from 'vitest'
import { beginDrag, displacementOf, followDrag, isTap, turnOf, type Point } from './page-drag'

const WINDOW = { left: 16, width: 360 }

/** What becomes of a touch that goes through these points: x, y and the time. */
function release(...points: [number, number, number][]): 'turn' | 'tap' | undefined {
  const [start, ...rest] = points.map(([x, y, at]): Point => ({ x, y, at }))
  const end = rest.at(-1)
  if (!start || !end) throw new Error('A touch has a start and an end')
  const drag = rest.reduce((last, point) => followDrag(last, point, true), beginDrag(start))
  if (turnOf(drag, end.at, WINDOW.width)) return 'turn'
  return isTap(drag, end, WINDOW.left, WINDOW.width) ? 'tap' : undefined
}

type Case = [name: string, outcome: 'turn' | 'tap' | undefined, ...points: [number, number, number][]]

// A quarter of 360 px is 90: moving from 300 to 210 just reaches it, 212 stops at 88. The touch at
// x = 50 lies at (50 - 16) / 360, about 0.09 of the width, below the 0.2 where taps begin.
it.each<Case>([
  ['a quarter of the width, slowly', 'turn', [300, 0, 0], [250, 0, 200], [210, 0, 600]],
  ['less, slowly', undefined, [300, 0, 0], [250, 0, 200], [212, 0, 600]],
  ['30 px at 0.8 px per ms, 50 ms before the end', 'turn', [300, 0, 0], [270, 0, 37], [270, 0, 87]],
  ['the same, but the finger rested at the end', undefined, [300, 0, 0], [270, 0, 37], [270, 0, 150]],
  ['a fling back at the end', undefined, [300, 0, 0], [240, 0, 100], [260, 0, 120]],
  ['more down than to the side', undefined, [300, 0, 0], [280, 15, 20], [100, 20, 60]],
  ['after a rest, which is for selecting text', undefined, [300, 0, 0], [280, 0, 501], [100, 0, 560]],
  ['a touch in the middle', 'tap', [200, 0, 0], [205, 5, 80]],
  ['a touch near the side, where pages are held', undefined, [50, 0, 0], [50, 0, 80]],
  ['a long touch', undefined, [200, 0, 0], [200, 0, 501]],
])('%s: %s', (_name, outcome, ...points) => {
  expect(release(...points)).toBe(outcome)
})

// On the first page of three, pulling right by 100 shows 100 * 0.22 = 22; the last page resists
// the other way.
it('gives way less where there is no other page', () => {
  const shown = [displacementOf(-100, 0, 3, 396), displacementOf(100, 0, 3, 396), displacementOf(-100, 2, 3, 396)]
  expect(shown).toEqual([-100, 22, -22])
})
