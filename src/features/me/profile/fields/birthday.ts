import { twoDigits } from '@/lib/date-time'

interface Day {
  year: number
  month: number
  day: number
}

/** From the first to the last day that can be chosen. */
export interface BirthdayBounds {
  first: Day
  last: Day
}

const writeDay = ({ year, month, day }: Day): string =>
  `${String(year).padStart(4, '0')}-${twoDigits(month)}-${twoDigits(day)}`

/** The phone's own date, written like a birthday. */
export function readToday(): string {
  const now = new Date()
  return writeDay({ year: now.getFullYear(), month: now.getMonth() + 1, day: now.getDate() })
}

function readDay(text: string): Day | null {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text) ?? []
  return year ? { year: Number(year), month: Number(month), day: Number(day) } : null
}

/** "1990年1月1日"; a text of another form stays as it is. */
export function birthdayLabel(text: string): string {
  const day = readDay(text)
  return day ? `${day.year}年${day.month}月${day.day}日` : text
}

export function birthdayBounds(start = '', end = ''): BirthdayBounds {
  const first = readDay(start) ?? { year: 1900, month: 1, day: 1 }
  const last = readDay(end) ?? readDay(readToday()) ?? first
  return { first, last: last.year < first.year ? first : last }
}

type Range = readonly [from: number, to: number]

const daysIn = (year: number, month: number): number => new Date(Date.UTC(year, month, 0)).getUTCDate()
const clamp = (value: number, [from, to]: Range): number => Math.max(from, Math.min(to, value))

const monthsOf = ({ first, last }: BirthdayBounds, year: number): Range => [
  year === first.year ? first.month : 1,
  year === last.year ? last.month : 12,
]

function daysOf({ first, last }: BirthdayBounds, year: number, month: number): Range {
  const isFirst = year === first.year && month === first.month
  const isLast = year === last.year && month === last.month
  return [isFirst ? first.day : 1, isLast ? last.day : daysIn(year, month)]
}

const FIRST_SHOWN = { year: 1990, month: 1, day: 1 }

/** The nearest day that there is and that can be chosen, in the year and the month that were meant. */
export function clampBirthday(text: string, bounds: BirthdayBounds): string {
  const meant = readDay(text) ?? FIRST_SHOWN
  const year = clamp(meant.year, [bounds.first.year, bounds.last.year])
  const month = clamp(meant.month, monthsOf(bounds, year))
  return writeDay({ year, month, day: clamp(meant.day, daysOf(bounds, year, month)) })
}

/** The day that the wheels show at first: for one that is still to come, the last that can be chosen. */
export function openingBirthday(text: string, bounds: BirthdayBounds): string {
  const last = writeDay(bounds.last)
  return readDay(text) && text > last ? last : clampBirthday(text, bounds)
}

export interface BirthdayColumn {
  part: keyof Day
  unit: string
  value: number
  options: readonly number[]
}

const numbersOf = ([from, to]: Range): number[] => Array.from({ length: to - from + 1 }, (_, at) => from + at)

/** What the three wheels offer while a day is chosen. */
export function birthdayColumns(text: string, bounds: BirthdayBounds): BirthdayColumn[] {
  const { year, month, day } = readDay(clampBirthday(text, bounds)) ?? FIRST_SHOWN
  return [
    { part: 'year', unit: '年', value: year, options: numbersOf([bounds.first.year, bounds.last.year]) },
    { part: 'month', unit: '月', value: month, options: numbersOf(monthsOf(bounds, year)) },
    { part: 'day', unit: '日', value: day, options: numbersOf(daysOf(bounds, year, month)) },
  ]
}

/** Turns one wheel. The others follow where their day is gone. */
export function turnBirthday(text: string, part: keyof Day, value: number, bounds: BirthdayBounds): string {
  return clampBirthday(writeDay({ ...(readDay(text) ?? FIRST_SHOWN), [part]: value }), bounds)
}
