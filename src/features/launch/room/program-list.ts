/*
 * Turns a premiere's program into display rows by running a clock from the start and adding each
 * item's length in turn.
 */
import { formatPremiereTime } from '@/lib/date-time'
import type { ProgramItem } from '../live/program-decode'
import { itemLabelOf } from '../live/program-items'

export interface ProgramRow {
  id: string
  time: string
  label: string
  duration: string
}

/** What comes when, by clocks in Shanghai. */
export function programRowsOf(program: readonly ProgramItem[], startsAt: string | null): ProgramRow[] {
  let startMs = Date.parse(startsAt ?? '')
  return program.map(({ programItemId: id, type, durationSeconds }) => {
    // toISOString throws on an invalid date, so NaN is caught first; adding seconds keeps it NaN
    // for the later rows.
    const time = Number.isNaN(startMs) ? '--:--' : formatPremiereTime(new Date(startMs).toISOString())?.slice(-5)
    startMs += durationSeconds * 1000
    return { id, time: time ?? '--:--', label: itemLabelOf(type), duration: durationText(durationSeconds) }
  })
}

/**
 * 59 stays '59 秒', while 150 is 2.5 minutes and rounds up to '3 分钟'.
 */
const durationText = (seconds: number): string => (seconds < 60 ? `${seconds} 秒` : `${Math.round(seconds / 60)} 分钟`)
