import { clockTime } from '@/lib/date-time'

export interface PublishScheduleOption {
  readonly id: string
  readonly label: string
  /** An instant, or null for at once. */
  readonly publishAt: string | null
}

const HOUR_MS = 3_600_000
const EVENING_HOUR = 20

/** When a drama may go online, as its owner is asked. */
export function buildPublishScheduleOptions(nowMs: number): readonly PublishScheduleOption[] {
  const evening = nextEvening(nowMs)
  return [
    { id: 'immediate', label: '立即上架', publishAt: null },
    { id: 'plus-1h', label: '1 小时后', publishAt: new Date(nowMs + HOUR_MS).toISOString() },
    { id: 'evening-20', label: formatScheduleSlotLabel(evening, new Date(nowMs)), publishAt: evening.toISOString() },
  ]
}

function nextEvening(nowMs: number): Date {
  const evening = new Date(nowMs)
  evening.setHours(EVENING_HOUR, 0, 0, 0)
  // By the calendar: a day isn't always 24 hours long.
  if (evening.getTime() <= nowMs) evening.setDate(evening.getDate() + 1)
  return evening
}

/** "今天 20:00", "明天 20:00", "1月3日 20:00". */
export function formatScheduleSlotLabel(slot: Date, now: Date): string {
  const tomorrow = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1)
  const isOn = (day: Date): boolean => slot.toDateString() === day.toDateString()
  const day = isOn(now) ? '今天' : isOn(tomorrow) ? '明天' : `${slot.getMonth() + 1}月${slot.getDate()}日`
  return `${day} ${clockTime(slot)}`
}
