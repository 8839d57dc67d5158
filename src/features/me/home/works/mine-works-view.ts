import type { PromoContinueEntry } from '@/features/promo/creations/use-continue-entries'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import type { WorksTab } from '@/features/create/works/mine/mine-resource-types'
import type { WorkItem } from '@/features/create/works/work-item'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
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

/** What the works list of the me tab shows: the lists that the chosen tab needs, the others empty. */
export interface MineWorksView {
  /** False while somebody looks at what they watched or liked. The list then does nothing. */
  isShown: boolean
  tab: WorksTab
  state: MineListState
  isRetrying: boolean
  isRefreshing: boolean
  stories: readonly MineStoryItem[]
  promos: readonly PromoVideoListItem[]
  dramas: readonly WorkItem[]
  premieres: readonly MyPremiereItem[]
  premiereFilter: PremiereFilter
  storyPaging: MineStoryPaging
  promoEntries?: ReadonlyMap<string, Pick<PromoContinueEntry, 'kind'>>
  pendingPromoId?: string
  filmOf?: FilmOf
  /** Productions stand above the promo videos, or may. */
  hasProductions: boolean
  authorName: string
}

export const worksOf = (
  view: MineWorksView,
): readonly (MineStoryItem | PromoVideoListItem | WorkItem | MyPremiereItem)[] =>
  ({ novels: view.stories, promos: view.promos, dramas: view.dramas, premieres: view.premieres })[view.tab]

export function moreStoriesOf({ tab, state, storyPaging: { hasMore, busy, failed } }: MineWorksView): ListEndState {
  if (tab !== 'novels' || !hasMore || (state !== 'ready' && state !== 'stale')) return null
  if (busy) return 'loading'
  return failed ? 'failed' : 'more'
}

const PROMO_STATES_UNDER_WAY = ['uploaded', 'registered', 'transcoding']

/** The works among these that are still under review, or being made ready: their state may change while one looks. */
export function worksUnderReview(view: MineWorksView, start: number, end: number): string[] {
  const pendingOf = {
    novels: () => view.stories.slice(start, end).filter(({ reviewState }) => reviewState === 'reviewing'),
    promos: () =>
      view.promos
        .slice(start, end)
        .filter(
          ({ reviewStatus, vodState }) => reviewStatus === 'pending' || PROMO_STATES_UNDER_WAY.includes(vodState),
        ),
    dramas: () =>
      view.dramas
        .slice(start, end)
        .filter(({ reviewState, visualStatus }) => reviewState === 'pending' || visualStatus === 'pending'),
    premieres: () => [],
  }
  return pendingOf[view.tab]().map(({ assetId }) => assetId)
}
