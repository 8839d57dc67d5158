/** Local time as "3-7 09:05"; nothing for a time that can't be read. */
export function formatCommentTime(instant: string): string {
  const date = new Date(instant)
  if (Number.isNaN(date.getTime())) return ''
  const time = [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0'))
  return `${date.getMonth() + 1}-${date.getDate()} ${time.join(':')}`
}

export function formatCommentDate(instant: string): string {
  const date = new Date(instant)
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleDateString()
}
