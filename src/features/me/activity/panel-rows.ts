/*
 * Turns an entry of either kind, history or favourite, into the one row shape that the panel
 * shows. The presence of `interactionId` tells the two apart, both for the key and for the row.
 * Progress and component exist for history alone, while the metric decides the label.
 */
import type { CollectionItem } from '@/features/consume/content/collection-page'
import { ACTIVITY_LISTS, type ActivityMetric } from './activity-lists'
import { historyProgressLabel, type ActivityTarget } from './activity-item'
import type { HistoryEntry } from './history'

export type ActivityEntry = HistoryEntry | CollectionItem

export interface MineActivityItem extends ActivityTarget {
  id: string
  componentId: string | null
  title: string
  subtitle: string
  /** How far somebody came in it. */
  progress: string
  metricLabel: string
  coverUrl: string | null
}

export const keyOfEntry = (entry: ActivityEntry): string =>
  'interactionId' in entry ? entry.interactionId : entry.cursor

/** One row as it is shown. Of a work that is gone, nothing is told. */
export function mineActivityItemOf(entry: ActivityEntry, metric: ActivityMetric): MineActivityItem {
  const { releaseId, resource } = entry
  const { contentKind: kind, title, subtitle, coverUrl } = resource
  // Null for a favourite; past this line it is the mark of a history entry.
  const watched = 'interactionId' in entry ? null : entry
  const row = { id: keyOfEntry(entry), releaseId, componentId: watched?.componentId ?? null, kind }
  // A work without a kind is treated like one that is gone, even if it is called available.
  if (resource.availability !== 'available' || !kind) {
    const texts = { title: '内容暂不可用', subtitle: '该内容已不可访问', progress: '', metricLabel: '' }
    return { ...row, ...texts, coverUrl: null, available: false }
  }
  // An empty title gets the substitute as well as null, which `??` would let through.
  return {
    ...row,
    title: title || '未命名作品',
    subtitle: subtitle ?? '',
    progress: watched ? historyProgressLabel(watched) : '',
    metricLabel: ACTIVITY_LISTS[metric].mark.label,
    coverUrl,
    available: true,
  }
}
