import type { WorksTab } from '@/features/create/works/mine/mine-resource-kinds'
import { WORKS_LISTS } from './works-lists'

/** Places in a list, the last one excluded. */
export interface RowRange {
  readonly start: number
  readonly end: number
}

export const NO_ROWS: RowRange = { start: 0, end: 0 }

/** In design units: where the list begins below the upper edge of the surface that it stands on, and of the screen until that is known. */
const LIST_TOP = 296
const LIST_TOP_OF_SCREEN = 630

export interface RowPlaces {
  tab: WorksTab
  scrollTop: number
  surfaceTop: number | undefined
  windowHeight: number
  /** Pixels in a design unit. */
  scale: number
}

/** Which cards of one height are in sight, with one more above them. */
export function rowsInWindow({ tab, scrollTop, surfaceTop, windowHeight, scale }: RowPlaces): RowRange {
  const rowHeight = WORKS_LISTS[tab].rowHeight * scale
  const listTop = surfaceTop === undefined ? LIST_TOP_OF_SCREEN * scale : surfaceTop + LIST_TOP * scale
  const rowsAbove = (edge: number): number => Math.max(0, edge - listTop) / rowHeight
  return {
    start: Math.max(0, Math.floor(rowsAbove(scrollTop)) - 1),
    end: Math.max(1, Math.ceil(rowsAbove(scrollTop + windowHeight))),
  }
}

/** Cards as they were laid out, for a list in which they differ in height. */
export interface RowLayout {
  /** Of the list, within what scrolls. */
  readonly contentTop: number
  /** From the list's upper edge. */
  readonly rows: readonly { readonly top: number; readonly height: number }[]
}

export function measuredRows({ contentTop, rows }: RowLayout, scrollTop: number, viewportHeight: number): RowRange {
  const last = rows.at(-1)
  const listHeight = last ? last.top + last.height : 0
  // Beyond the list, its last screenful still counts as visible.
  const top = Math.min(scrollTop - contentTop, Math.max(0, listHeight - viewportHeight))
  const start = countLeading(rows, (row) => row.top + row.height <= top)
  return {
    start,
    end: Math.max(
      start,
      countLeading(rows, (row) => row.top < top + viewportHeight),
    ),
  }
}

/** How many of the first rows pass, where all after the first that fails fail too. */
function countLeading<Row>(rows: readonly Row[], passes: (row: Row) => boolean): number {
  let [low, high] = [0, rows.length]
  while (low < high) {
    const middle = (low + high) >> 1
    const row = rows[middle]
    if (row !== undefined && passes(row)) low = middle + 1
    else high = middle
  }
  return low
}
