import type { WorksTab } from '@/features/create/works/mine/mine-resource-types'

export type MineMetric = 'works' | 'views' | 'likes' | 'favorites'

export const MINE_METRICS: readonly { id: MineMetric; label: string }[] = [
  { id: 'works', label: '作品' },
  { id: 'views', label: '浏览' },
  { id: 'likes', label: '点赞' },
  { id: 'favorites', label: '收藏' },
]

const WORKS_TABS: readonly { id: WorksTab; label: string; isOfWorksOnly?: boolean }[] = [
  { id: 'novels', label: '故事' },
  { id: 'promos', label: '宣发视频', isOfWorksOnly: true },
  { id: 'dramas', label: '视频' },
  { id: 'premieres', label: '首映礼', isOfWorksOnly: true },
]

/** Nobody watches or likes promo videos and premieres: these lists exist only of one's own works. */
export const worksTabsOf = (metric: MineMetric) =>
  WORKS_TABS.filter(({ isOfWorksOnly }) => metric === 'works' || !isOfWorksOnly)
