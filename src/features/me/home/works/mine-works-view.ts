import type { PromoContinueEntry } from '@/features/promo/creations/use-continue-entries'
import { workResourceOf, type MineWorkLists, type WorksTab } from '@/features/create/works/mine/mine-resource-kinds'
import type { FilmOf } from '@/features/wallet/production/use-story-films'
import type { ListEndState } from '@/components/list/list-end'
import type { PremiereFilter } from './premiere-filter'

/** "stale": a refresh has failed, and what was read before is still shown. */
export type MineListState = 'loading' | 'ready' | 'error' | 'stale'

export interface MineStoryPaging {
  hasMore: boolean
  busy: boolean
  failed: boolean
}

/** What the works list of the me tab shows. */
export interface MineWorksView {
  /** False while somebody looks at what they watched or liked. The list then does nothing. */
  isShown: boolean
  tab: WorksTab
  state: MineListState
  isRetrying: boolean
  isRefreshing: boolean
  /** Those that the chosen tab needs, the others empty. */
  lists: MineWorkLists
  premiereFilter: PremiereFilter
  storyPaging: MineStoryPaging
  promoEntries?: ReadonlyMap<string, Pick<PromoContinueEntry, 'kind'>>
  pendingPromoId?: string
  enteringPremiereId?: string
  filmOf?: FilmOf
  /** Productions stand above the promo videos, or may. */
  hasProductions: boolean
  authorName: string
}

export const worksOf = ({ lists, tab }: MineWorksView): MineWorkLists[WorksTab] => lists[tab]

export function moreStoriesOf({ tab, state, storyPaging: { hasMore, busy, failed } }: MineWorksView): ListEndState {
  if (tab !== 'novels' || !hasMore || (state !== 'ready' && state !== 'stale')) return null
  if (busy) return 'loading'
  return failed ? 'failed' : 'more'
}

/** The works among these that are still under review, or being made ready: their state may change while one looks. */
export function worksUnderReview<Tab extends WorksTab>(
  tab: Tab,
  lists: MineWorkLists,
  start: number,
  end: number,
): string[] {
  const { isUnderWay } = workResourceOf(tab)
  return lists[tab]
    .slice(start, end)
    .filter(isUnderWay)
    .flatMap((work) => ('assetId' in work ? work.assetId : []))
}
