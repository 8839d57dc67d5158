import { formatPremiereTime } from '@/lib/date-time'
import { shortCount } from '@/lib/short-count'

/** 12345 as "1.2w". What isn't a number counts as nothing. */
export const formatMineCount = (value: unknown): string =>
  shortCount(typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : 0)

/** "2025-06-21 20:00" as "2025年06月21日 20:00". */
export const withChineseDate = (label: string): string =>
  label.replace(/^(\d{4})-(\d{2})-(\d{2})/, (_date, year, month, day) => `${year}年${month}月${day}日`)

/** Empty for anything that isn't a moment with its zone. */
export const publishedDateLabel = (instant: unknown): string => withChineseDate(formatPremiereTime(instant) ?? '')
