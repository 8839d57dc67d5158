import { formatPremiereTime } from '@/lib/date-time'
import { isWholeNumber } from './field-checks'

/** For counts that a page can do without. */
export function nonNegativeSafeIntOrNull(value: unknown): number | null {
  return isWholeNumber(value, 0) && Number.isSafeInteger(value) ? value : null
}

const STEPS = [
  [100_000_000, '亿'],
  [10_000, '万'],
] as const

/** "1.5万" */
export function formatCompactCount(count: number): string {
  const [size, unit] = STEPS.find(([least]) => count >= least) ?? [1, '']
  return `${unit ? Math.round((count / size) * 10) / 10 : count}${unit}`
}

/** "03-05" for a day of this year, "2025-03-05" for any other. Empty when there is no such moment. */
export function formatReleaseDateLabel(instant: unknown, now = new Date().toISOString()): string {
  const day = formatPremiereTime(instant)?.slice(0, 10) ?? ''
  const isThisYear = formatPremiereTime(now)?.slice(0, 4) === day.slice(0, 4)
  return isThisYear ? day.slice(5) : day
}
