import { shortCount } from '@/lib/short-count'

/** "1.2w" for 12345; "—" for a count that nobody knows. */
export const formatViewerCount = (count: number | null | undefined): string => (count == null ? '—' : shortCount(count))

/** People rate with five stars and read a score of ten: "9.0". */
export const formatScore = (averageRating: number): string => (averageRating * 2).toFixed(1)

export const formatEpisodes = (count: number | null | undefined): string =>
  count && count > 0 ? `全${count}集` : '集数未知'
