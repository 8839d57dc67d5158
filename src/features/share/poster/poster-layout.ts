import type { ShareStat } from '../share-caption'
import { wrapShareText } from './wrap-text'

export interface SharePosterContent {
  title: string
  description: string
  /** What is shared, as in `ShareCardContent`. */
  kindLabel: string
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
export const STUB_HEIGHT = 140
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

export const isProfilePoster = (kindLabel: string): boolean => /名片|主页/.test(kindLabel)

const KEPT_TITLES = ['宣发视频', '参演邀请', '好友代言', '首映礼纪念']

export function shareKindTitle(kindLabel: string): string {
  if (kindLabel === '名片' || kindLabel === '主页') return '创作者名片'
  return KEPT_TITLES.includes(kindLabel) || kindLabel.includes('分享') ? kindLabel : `${kindLabel}分享`
}

const SCAN_HINTS: readonly [RegExp, string][] = [
  [/名片|主页/, '扫码查看个人主页'],
  [/故事/, '扫码阅读完整故事'],
  [/采访/, '扫码参与采访'],
  [/^App邀请$/, '扫码下载TavloApp'],
  [/首映/, '扫码查看首映礼'],
  [/参演/, '扫码查看参演邀请'],
]

export const scanHintFor = (kindLabel: string): string =>
  SCAN_HINTS.find(([pattern]) => pattern.test(kindLabel))?.[1] ?? '扫码观看完整视频'
