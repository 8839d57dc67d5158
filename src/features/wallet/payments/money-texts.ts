import { formatDateTimeSlash, isStrictInstant } from '@/lib/date-time'

/** Money is counted in fen. What isn't money reads "—". */
const isFen = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0
const withGroups = (whole: number): string => String(whole).replace(/\B(?=(\d{3})+$)/g, ',')

/** "¥2,500.75" */
export const formatYuanOrNull = (fen: unknown): string | null =>
  isFen(fen) ? `¥${withGroups(Math.floor(fen / 100))}.${String(fen % 100).padStart(2, '0')}` : null
export const formatYuan = (fen: unknown): string => formatYuanOrNull(fen) ?? '—'
/** Also what was taken back: "¥-12.30" */
export const formatSignedYuan = (fen: number): string =>
  fen < 0 ? formatYuan(-fen).replace('¥', '¥-') : formatYuan(fen)
/** "¥10", "¥10.5", "¥10.05" */
export const formatYuanShort = (fen: unknown): string => formatYuan(fen).replace(/\.00$|(\.\d)0$/, '$1')

export const formatPointCountOrNull = (count: unknown): string | null =>
  Number.isSafeInteger(count) ? `${Number(count) < 0 ? '-' : ''}${withGroups(Math.abs(Number(count)))}` : null
export const formatPointCount = (count: unknown): string => formatPointCountOrNull(count) ?? '—'

/** "2026/3/7 09:05:00" on this phone's clock; null for anything but a moment with its zone. */
export const formatPaymentTime = (instant: unknown): string | null =>
  typeof instant === 'string' && isStrictInstant(instant) ? formatDateTimeSlash(instant) : null
