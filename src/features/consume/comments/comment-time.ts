import { clockTime } from '@/lib/date-time'

/** Local time as "3-7 09:05"; nothing for a time that can't be read. */
export function formatCommentTime(instant: string): string {
  const date = new Date(instant)
  if (Number.isNaN(date.getTime())) return ''
  return `${date.getMonth() + 1}-${date.getDate()} ${clockTime(date)}`
}

export function formatCommentDate(instant: string): string {
  const date = new Date(instant)
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleDateString()
}
