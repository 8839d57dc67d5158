import type { ShareStat } from '../share-caption'
import { shareKindOf, type ShareKindLabel } from '../share-kinds'
import { wrapShareText } from './wrap-text'

export interface SharePosterContent {
  title: string
  description: string
  kindLabel: ShareKindLabel
  stats: readonly ShareStat[]
}

/** In pixels of the poster at its first size. */
export interface SharePosterLayout {
  width: number
  height: number
  title: string[]
  caption: string[]
  stats: ShareStat[]
  statLines: { label: string[]; value: string[] }[]
  titleY: number
  captionY: number
  statsY: number
  statsHeight: number
  /** Where the ticket is torn off. */
  stubY: number
}

export const POSTER_WIDTH = 376
export const POSTER_MARGIN = 16
export const CONTENT_WIDTH = POSTER_WIDTH - 2 * POSTER_MARGIN
/** Large enough for a phone that reads it from another one's screen, also with the long link of an invitation. */
export const CODE_SIDE = 168
export const STUB_HEIGHT = CODE_SIDE + 2 * POSTER_MARGIN
const STAT_LABELS = ['获赞', '收藏', '分享']
/** Counts and short names. The estimate takes Latin letters for twice as wide as they are: "12.3w" would be two lines. */
const SHORT_WORD = /^[!-~]{1,10}$/

export function layoutSharePoster({ title, description, stats }: SharePosterContent): SharePosterLayout {
  const titleLines = title.replaceAll('\r', '').split('\n').flatMap(balanceLine)
  const caption = wrapShareText(description, 14, CONTENT_WIDTH)
  const shownStats = STAT_LABELS.map((label, place) => stats[place] ?? { label, value: '—' })
  const columnWidth = CONTENT_WIDTH / 3 - 16
  const statLines = shownStats.map(({ label, value }) => ({
    label: wrapShareText(label, 14, columnWidth),
    value: SHORT_WORD.test(value) ? [value] : wrapShareText(value, 18, columnWidth),
  }))
  const titleY = 418
  const captionY = titleY + 26 * titleLines.length + 6
  const statsY = captionY + 18 * caption.length + 20
  const statsHeight = Math.max(...statLines.map(({ label, value }) => 18 * label.length + 6 + 24 * value.length))
  const stubY = statsY + statsHeight + 22
  return {
    width: POSTER_WIDTH,
    height: stubY + STUB_HEIGHT,
    title: titleLines,
    caption,
    stats: shownStats,
    statLines,
    titleY,
    captionY,
    statsY,
    statsHeight,
    stubY,
  }
}

/** Breaks at the narrowest width that needs no further line: no last line of a single character. */
function balanceLine(line: string): string[] {
  const wrap = (width: number): string[] => wrapShareText(line, 22, width)
  const widest = wrap(CONTENT_WIDTH)
  if (widest.length < 2) return widest
  let [tooNarrow, fitting] = [0, CONTENT_WIDTH]
  for (let round = 0; round < 12; round += 1) {
    const middle = (tooNarrow + fitting) / 2
    if (wrap(middle).length > widest.length) tooNarrow = middle
    else fitting = middle
  }
  return wrap(fitting)
}

export const shareKindTitle = (kindLabel: ShareKindLabel): string => shareKindOf(kindLabel).posterTitle
