import { WORKS_TABS } from '@/features/create/works/mine/mine-resource-kinds'
import { WORKS_LISTS } from './works/works-lists'

export type MineMetric = 'works' | 'views' | 'likes' | 'favorites'

export const MINE_METRICS: readonly { id: MineMetric; label: string }[] = [
  { id: 'works', label: '作品' },
  { id: 'views', label: '浏览' },
  { id: 'likes', label: '点赞' },
  { id: 'favorites', label: '收藏' },
]

/** What one has watched or liked has fewer lists. */
export const worksTabsOf = (metric: MineMetric) =>
  WORKS_TABS.map((id) => ({ id, ...WORKS_LISTS[id] })).filter(({ activity }) => metric === 'works' || activity)
