import { fetchFavoritesPage, fetchLikesPage } from '@/features/consume/content/fetch-collection-page'
import type { MineEmptyCopy } from '../home/cards/empty-states'
import { fetchHistoryPage } from './history'

interface ActivityList {
  /** On its tab. */
  label: string
  /** In a sentence about the whole list. */
  name: string
  /** On each work. */
  mark: { label: string; icon: 'view' | 'like' }
  fetch: typeof fetchHistoryPage | typeof fetchLikesPage
  empty: MineEmptyCopy
}

/** What the me tab lists of other people's works, in the order of the tabs. */
export const ACTIVITY_LISTS = {
  views: {
    label: '浏览',
    name: '浏览记录',
    mark: { label: '浏览过', icon: 'view' },
    fetch: fetchHistoryPage,
    empty: { picture: 'views', lines: ['去看看感兴趣的故事', '这里会留下你的足迹'] },
  },
  likes: {
    label: '点赞',
    name: '点赞',
    mark: { label: '已点赞', icon: 'like' },
    fetch: fetchLikesPage,
    empty: { picture: 'likes', lines: ['遇到让你心动的故事', '记得为它点个赞'] },
  },
  favorites: {
    label: '收藏',
    name: '收藏',
    mark: { label: '已收藏', icon: 'like' },
    fetch: fetchFavoritesPage,
    empty: { picture: 'favorites', lines: ['收藏打动你的作品', '随时回来重温'] },
  },
} as const satisfies Record<string, ActivityList>

export type ActivityMetric = keyof typeof ACTIVITY_LISTS
export const ACTIVITY_METRICS = Object.keys(ACTIVITY_LISTS) as ActivityMetric[]
