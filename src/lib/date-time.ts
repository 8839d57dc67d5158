export const twoDigits = (part: number): string => String(part).padStart(2, '0')

/** "09:05" on this phone's clock. */
export const clockTime = (date: Date): string => `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`

/** Local time as "2026-03-05 09:07"; null for a time that can't be read. */
export function formatLocalTime(instant: string): string | null {
  const date = new Date(instant)
  if (Number.isNaN(date.getTime())) return null
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())} ${clockTime(date)}`
}

/** Local time as "2024/3/5 08:04:09". */
export function formatDateTimeSlash(instant: string | number | Date): string {
  const date = new Date(instant)
  if (Number.isNaN(date.getTime())) return '时间未记录'
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].join('/')
  return `${day} ${clockTime(date)}:${twoDigits(date.getSeconds())}`
}

/** A place in a video as "1:05". Minutes go on counting: an hour reads "60:00". */
export function formatPlayTime(seconds: number): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0
  return `${Math.floor(whole / 60)}:${twoDigits(whole % 60)}`
}

/** The same as "01:05", which keeps its width while it runs. */
export const formatRunningTime = (seconds: number): string => formatPlayTime(seconds).padStart(5, '0')

/** A moment that means the same everywhere: a date with a time and its zone. */
export function isZonedInstant(value: unknown): value is string {
  return typeof value === 'string' && /t.*(?:z|[+-]\d{2}:\d{2})$/i.test(value) && !Number.isNaN(Date.parse(value))
}

const INSTANT_WITH_SECONDS =
  /^\d{4}-\d\d-\d\dT(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d{1,9})?(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/

// "02-30" would be read as a day in March.
const isRealDay = (instant: string): boolean =>
  new Date(instant.slice(0, 10)).getUTCDate() === Number(instant.slice(8, 10))

/** A day of the calendar, a time of the clock with its seconds, and a zone. */
export const isStrictInstant = (text: string): boolean => INSTANT_WITH_SECONDS.test(text) && isRealDay(text)

const PREMIERE_INSTANT = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(?::\d{2}(?:\.\d{1,9})?)?(?:Z|[+-]\d{2}:\d{2})$/
/** Without daylight saving time, so no phone needs to know the zone. */
const SHANGHAI_OFFSET_MS = 8 * 3_600_000

export interface PremiereTimeParts {
  year: string
  month: string
  day: string
  hour: string
  minute: string
}

/** What calendar and clock show in Shanghai; null for anything that isn't a moment with its zone. */
export function premiereTimeParts(instant: string): PremiereTimeParts | null {
  if (!PREMIERE_INSTANT.test(instant)) return null
  const timeMs = Date.parse(instant)
  if (!isRealDay(instant) || Number.isNaN(timeMs)) return null
  const [year = '', month = '', day = '', hour = '', minute = ''] = new Date(timeMs + SHANGHAI_OFFSET_MS)
    .toISOString()
    .split(/[-T:]/)
  return { year, month, day, hour, minute }
}

/** "2026-03-05 20:30" as clocks in Shanghai show it; null for anything that isn't a moment with its zone. */
export function formatPremiereTime(instant: unknown): string | null {
  const parts = typeof instant === 'string' ? premiereTimeParts(instant) : null
  return parts && `${parts.year}-${parts.month}-${parts.day} ${parts.hour}:${parts.minute}`
}

export const formatPremiereTimeOrDash = (instant: unknown): string => formatPremiereTime(instant) ?? '—'

const SHANGHAI_OFFSET_MINUTES = -480

/**
 * Stands behind a premiere's time on a page, where this phone's clock shows another one. Nothing stands behind words without a
 * time. What is stored or sent goes without it: it may be read elsewhere.
 */
export const beijingTimeNote = (time: string): string =>
  /\d:\d\d/.test(time) && new Date().getTimezoneOffset() !== SHANGHAI_OFFSET_MINUTES ? '（北京时间）' : ''

/** A premiere's time for a page: with the note where it is needed, "—" where no time is known. */
export function showPremiereTime(instant: unknown): string {
  const time = formatPremiereTimeOrDash(instant)
  return time + beijingTimeNote(time)
}

/** Local time as "2026年03月05日 09:07"; empty for a time that can't be read. */
export function formatDateTimeChinese(instant: string): string {
  const date = new Date(instant)
  if (Number.isNaN(date.getTime())) return ''
  const day = `${date.getFullYear()}年${twoDigits(date.getMonth() + 1)}月${twoDigits(date.getDate())}日`
  return `${day} ${clockTime(date)}`
}

/** "今天" or "昨天"; null for every other day. */
export function recentDayName(date: Date, now: Date): '今天' | '昨天' | null {
  if (date.toDateString() === now.toDateString()) return '今天'
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  return date.toDateString() === yesterday.toDateString() ? '昨天' : null
}

/** "09:05", "昨天 21:30" or "3月5日 08:00". */
export function recentTimeLabel(timestamp: number, now = Date.now()): string {
  const date = new Date(timestamp)
  const day = recentDayName(date, new Date(now))
  if (day === '今天') return clockTime(date)
  return `${day ?? `${date.getMonth() + 1}月${date.getDate()}日`} ${clockTime(date)}`
}
