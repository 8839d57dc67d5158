import type { ConsumerProfile } from '@/features/account/consumer-profile'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import type { MineResourceKind, WorksTab } from '@/features/create/works/mine/mine-resource-types'
import type { WorkItem } from '@/features/create/works/work-item'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import type { MineListState, MineStoryPaging, MineWorksView } from './works/mine-works-view'
import { filterPremieres, type PremiereFilter } from './works/premiere-filter'

export interface MineHomeProps {
  profile: ConsumerProfile
  profilePending?: boolean
  profileError?: string | null
  worksTab?: WorksTab
  /** Where the screen begins. */
  savedScrollTop?: number
  novelWorks?: readonly MineStoryItem[]
  promoWorks?: readonly PromoVideoListItem[]
  dramaWorks?: readonly WorkItem[]
  premiereItems?: readonly MyPremiereItem[]
  novelWorksState?: MineListState
  promoWorksState?: MineListState
  dramaWorksState?: MineListState
  premiereState?: MineListState
  novelStoryPaging?: MineStoryPaging
  /** What is being read just now. */
  retrying?: Partial<Record<MineResourceKind, boolean>>
  worksLoading?: boolean
  storyPromoEntries?: MineWorksView['promoEntries']
  pendingStoryPromoId?: string
  storyFilmOf?: MineWorksView['filmOf']
  /** Promo videos are being made, or nobody knows yet. */
  hasAdditionalPromos?: boolean
  /** What was watched and liked is read anew with each change. */
  activityRefreshKey?: number
  hasRewardsAchievement?: boolean
}

const NONE: readonly never[] = []
const NO_MORE_STORIES: MineStoryPaging = { hasMore: false, busy: false, failed: false }

export function stateOfTab(props: MineHomeProps): MineListState {
  const { novelWorksState, promoWorksState, dramaWorksState, premiereState, worksTab = 'novels' } = props
  const states = {
    novels: novelWorksState,
    promos: promoWorksState,
    dramas: dramaWorksState,
    premieres: premiereState,
  }
  return states[worksTab] ?? 'loading'
}

/** Only what the chosen tab needs, so that nothing is drawn anew when another list changes. */
export function worksViewOf(props: MineHomeProps, isShown: boolean, premiereFilter: PremiereFilter): MineWorksView {
  const tab = props.worksTab ?? 'novels'
  const only = <Work>(works: readonly Work[] | undefined, ...tabs: WorksTab[]): readonly Work[] =>
    (tabs.includes(tab) ? works : undefined) ?? NONE
  return {
    isShown,
    tab,
    premiereFilter,
    state: stateOfTab(props),
    isRetrying: props.retrying?.[tab] ?? false,
    isRefreshing: props.worksLoading ?? false,
    stories: only(props.novelWorks, 'novels'),
    promos: only(props.promoWorks, 'promos'),
    // A premiere has the title and the cover of its video.
    dramas: only(props.dramaWorks, 'dramas', 'premieres'),
    premieres: filterPremieres(only(props.premiereItems, 'premieres'), premiereFilter),
    storyPaging: props.novelStoryPaging ?? NO_MORE_STORIES,
    promoEntries: props.storyPromoEntries,
    pendingPromoId: props.pendingStoryPromoId,
    filmOf: props.storyFilmOf,
    hasProductions: props.hasAdditionalPromos ?? false,
    authorName: props.profile.defaultNickname,
  }
}
