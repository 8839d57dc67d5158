/*
 * Turns loaded history entries into day groups ready to be shown. Each entry becomes a row, is
 * filed under the local midnight of its `updatedAt`, and the groups are then sorted and labelled
 * against `now`. Nothing is fetched or kept here, so a call with more entries simply builds all
 * groups anew.
 */
import { recentDayName } from '@/lib/date-time'
import { historyProgressLabel } from '../activity-item'
import type { HistoryEntry } from '../history'
import { describeWork, WORK_KINDS, type ActivityCard } from './activity-card'

export interface HistoryRow extends ActivityCard {
  kindLabel: string
}

export interface HistoryDay {
  /** The day's midnight on this phone. */
  id: string
  label: string
  /**
   * Counts the rows loaded so far, so it can grow as further pages arrive.
   */
  countLabel: string
  items: readonly HistoryRow[]
}

/**
 * Reads the local calendar, so 23:59 and 00:01 fall on two days here even where they share a UTC
 * date.
 */
const midnightOf = (date: Date): Date => new Date(date.getFullYear(), date.getMonth(), date.getDate())

const labelOf = (day: Date, now: Date): string =>
  recentDayName(day, now) ?? `${day.getFullYear()}年${day.getMonth() + 1}月${day.getDate()}日`

function rowOf(entry: HistoryEntry): HistoryRow {
  const { releaseId, componentId, cursor, resource } = entry
  const work = describeWork(resource)
  const subtitle = work.available ? `进度 ${historyProgressLabel(entry)}` : '该内容已不可访问'
  return {
    ...work,
    id: cursor,
    releaseId,
    componentId,
    subtitle,
    kindLabel: work.kind ? WORK_KINDS[work.kind] : '内容',
  }
}

/** What was watched and read on each day of this phone's calendar, the latest day first. */
export function groupByDay(entries: readonly HistoryEntry[], now = new Date()): HistoryDay[] {
  const days = new Map<number, HistoryRow[]>()
  for (const entry of entries) {
    const day = midnightOf(new Date(entry.updatedAt)).getTime()
    // Rows stay in the order of `entries`; the sort below moves whole days only.
    days.set(day, [...(days.get(day) ?? []), rowOf(entry)])
  }
  return [...days]
    .sort(([one], [other]) => other - one)
    .map(([day, items]) => ({
      id: String(day),
      label: labelOf(new Date(day), now),
      countLabel: `已加载 ${items.length} 条`,
      items,
    }))
}
