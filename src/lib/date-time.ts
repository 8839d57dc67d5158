/** Local time as "2024/3/5 08:04:09". */
export function formatDateTimeSlash(instant: string | number | Date): string {
  const date = new Date(instant)
  if (Number.isNaN(date.getTime())) return '时间未记录'
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].join('/')
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => String(part).padStart(2, '0'))
  return `${day} ${time.join(':')}`
}

/** A moment that means the same everywhere: a date with a time and its zone. */
export function isZonedInstant(value: unknown): value is string {
  return typeof value === 'string' && /t.*(?:z|[+-]\d{2}:\d{2})$/i.test(value) && !Number.isNaN(Date.parse(value))
}
