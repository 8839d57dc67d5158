/*
 * Makes the words and counts that go out with a shared work. Lengths are counted in code points,
 * so an emoji made of two UTF-16 units counts once and isn't split. Captions depend on the kind of
 * work, whose ending takes its room before the title gets the rest.
 */
import { codePointLength, cutToCodePoints } from '@/lib/code-points'
import { shortCount } from '@/lib/short-count'
import { titleInMarks, titleWithoutMarks } from '@/lib/work-title'
import { shareKindOf, type ShareKindLabel } from './share-kinds'

const MAX_LENGTH = 30

export const PROMO_SHARE_CAPTION = '真实故事改编，邀请你一起观看宣发视频。'

export interface ShareStat {
  label: string
  value: string
}

export function clampShareText(text: string): string {
  // eslint-disable-next-line no-control-regex
  return cutToCodePoints(text.replace(/[\u0000-\u001f\u007f]/g, ' ').trim(), MAX_LENGTH)
}

/** The sharer's own words win; else the title and a recommendation that fits the kind of work. */
export function buildShareCaption(title: string, kindLabel: ShareKindLabel, ownText = ''): string {
  if (ownText.trim()) return cutToCodePoints(ownText.trim(), MAX_LENGTH)
  const suffix = shareKindOf(kindLabel).recommendation
  // A kind without a recommendation shares the bare title.
  if (!suffix) return cutToCodePoints(titleWithoutMarks(title), MAX_LENGTH)
  const name = titleInMarks(title.trim())
  // The room includes the title marks: an ending of 12 leaves 18 for the name.
  const room = MAX_LENGTH - codePointLength(suffix)
  if (codePointLength(name) <= room) return name + suffix
  // Cut off, marks of its own would stay open.
  const bare = name.replace(/[《》]/g, '')
  // Of a room of 18 the marks take two, which leaves 16. A longer name keeps 15 characters and
  // gets an ellipsis as the sixteenth.
  const mostBare = room - '《》'.length
  const shown = codePointLength(bare) > mostBare ? `${cutToCodePoints(bare, mostBare - 1)}…` : bare
  return `《${shown}》${suffix}`
}

export function formatShareCount(value: unknown): string {
  // Strings, fractions, negative numbers and undefined all give the dash, so an unknown count
  // never reads as 0.
  if (!Number.isSafeInteger(value) || (value as number) < 0) return '—'
  const count = value as number
  // Number() drops a trailing zero: 1000 gives "1.0" and then 1k, 1234 gives 1.2k.
  return count >= 1000 && count < 10_000 ? `${Number((count / 1000).toFixed(1))}k` : shortCount(count)
}

/**
 * Keep this order: the poster layout takes stats by their place, not by their label. No share
 * count is passed in, hence the dash.
 */
export function defaultShareStats(likeCount: unknown, favoriteCount: unknown): ShareStat[] {
  return [
    { label: '获赞', value: formatShareCount(likeCount) },
    { label: '收藏', value: formatShareCount(favoriteCount) },
    { label: '分享', value: '—' },
  ]
}
