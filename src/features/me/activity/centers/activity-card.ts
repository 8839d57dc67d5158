import type { CollectionResource } from '@/features/consume/content/collection-resource'
import type { ActivityTarget } from '../activity-item'

/** A work in one of the lists that fill a page. */
export interface ActivityCard extends ActivityTarget {
  id: string
  title: string
  subtitle: string
  coverUrl: string | null
  coverMediaId: string | null
}

export const WORK_KINDS = { novel: '故事', drama: '视频' } as const

/** What everybody may know of a work. Without a kind it is gone. */
export function describeWork(resource: CollectionResource) {
  const { availability, contentKind: kind, title, coverUrl, coverMediaId } = resource
  const available = availability === 'available'
  return { kind, available, title: available ? title || '未命名作品' : '内容暂不可用', coverUrl, coverMediaId }
}
