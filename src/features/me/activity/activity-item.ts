import { withQuery } from '@/lib/query'
import type { HistoryEntry } from './history'

/** A row that may lead to its work. */
export interface ActivityTarget {
  releaseId: string
  /** Where to go on in it. */
  componentId?: string | null
  kind: 'novel' | 'drama' | null
  available: boolean
}

/** The page that opens a row's work, at the part that it names. Null for a work that is gone. */
export function activityItemRoute({ releaseId: id, componentId, kind, available }: ActivityTarget): string | null {
  const releaseId = id.trim()
  if (!available || !releaseId || !kind) return null
  if (kind === 'novel') {
    return componentId
      ? withQuery('/pages/consume/novel-read-content', { releaseId, componentId })
      : withQuery('/pages/consume/novel-detail', { releaseId })
  }
  return componentId
    ? withQuery('/pages/consume/player', { releaseId, episodeId: componentId })
    : withQuery('/pages/consume/drama-detail', { releaseId })
}

/** How far somebody has come. */
export function historyProgressLabel({
  componentId,
  lastPosition,
  resource,
}: Pick<HistoryEntry, 'componentId' | 'lastPosition' | 'resource'>): string {
  const position = Number.isSafeInteger(lastPosition) ? Math.max(0, lastPosition) : 0
  if (resource.contentKind !== 'novel') return durationLabel(position)
  if (componentId === 'novel') return `第 ${position} 章`
  return `${Math.round(Math.min(1, position / 10_000) * 100)}%`
}

function durationLabel(position: number): string {
  const [minutes, seconds] = [Math.floor(position / 60), position % 60]
  if (minutes === 0) return `${seconds} 秒`
  return seconds === 0 ? `${minutes} 分钟` : `${minutes} 分 ${seconds} 秒`
}
