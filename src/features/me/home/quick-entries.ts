/*
 * Holds the shortcuts of the me tab with their labels and pictures, and leaves out the earnings
 * for those who have none.
 */
import type { CandidateIconName } from '@/components/icon/candidate-icon-paths'

export type MineQuickPage = 'earnings' | 'points' | 'orders' | 'assets' | 'cast'

export interface MineQuickEntry {
  readonly page: MineQuickPage
  readonly label: string
  /** Points have a drawing of several layers. */
  readonly picture?: string
  readonly icon: CandidateIconName
}

/**
 * The filter keeps this order, so it is also the order of the result. With `hasEarnings` false,
 * four entries remain and `points` comes first.
 */
const ENTRIES: readonly MineQuickEntry[] = [
  { page: 'earnings', label: '收益', picture: 'income', icon: 'image' },
  { page: 'points', label: '积分', icon: 'coins' },
  { page: 'orders', label: '订单', picture: 'order', icon: 'image' },
  { page: 'assets', label: '资产库', picture: 'asset-library', icon: 'folder' },
  { page: 'cast', label: '角色', picture: 'role', icon: 'image' },
]

/** Only creators earn. */
export const quickEntries = (hasEarnings: boolean): readonly MineQuickEntry[] =>
  ENTRIES.filter(({ page }) => page !== 'earnings' || hasEarnings)
