import { formatLocalTime } from '@/lib/date-time'

/** Local time as "2026-12-27 09:05"; a text that is no time stays as it is. */
export const formatClosureTime = (instant: string): string => formatLocalTime(instant) ?? instant
