/*
 * Turns a slot's start and support deadline into one Chinese sentence for the page, or a
 * placeholder when the deadline can't be formatted.
 */
import { beijingTimeNote, formatPremiereTime } from '@/lib/date-time'
import type { PremiereSlotOffer } from '../premiere-booking'

const HOUR_MS = 3_600_000

/** Until when friends can support a premiere, and how long before it that is. */
export function formatSlotDeadline({ deadlineAt = '', startsAt }: PremiereSlotOffer): string {
  const deadline = formatPremiereTime(deadlineAt)
  if (!deadline) return '助力截止时间待确认'
  const [, year = '', month, day, time] = /^(\d+)-(\d+)-(\d+) (.+)$/.exec(deadline) ?? []
  const isSameYear = formatPremiereTime(startsAt)?.startsWith(year)
  // A deadline 48 hours before the start adds "档前48小时"; a fraction, NaN, zero or negative lead
  // adds nothing.
  const leadHours = (Date.parse(startsAt) - Date.parse(deadlineAt)) / HOUR_MS
  const lead = Number.isInteger(leadHours) && leadHours > 0 ? ` · 档前${leadHours}小时` : ''
  return `助力截止于 ${isSameYear ? '' : `${year}年`}${month}月${day}日 ${time}${beijingTimeNote(deadline)}${lead}`
}
