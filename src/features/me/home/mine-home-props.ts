/*
 * Defines what the page hands to the me tab's screen and turns it into the view of the one chosen
 * tab. The page builds the flat list props with listPropsOf; givenLists gathers them by tab again,
 * and worksViewOf draws on that for the lists and their state. Whatever the page leaves out gets a
 * default here, so the view has a tab, a state and four lists in every case. No state is kept
 * between calls.
 */
import type { ConsumerProfile } from '@/features/account/consumer-profile'
import type { MineResourceKind, MineWorkLists, WorksTab } from '@/features/create/works/mine/mine-resource-kinds'
import type { MineListState, MineStoryPaging, MineWorksView } from './works/mine-works-view'
import { filterPremieres, type PremiereFilter } from './works/premiere-filter'

/** The lists of works, each with its state. */
interface MineListProps {
  /**
   * A prop added to this interface must be added to listPropsOf as well, whose satisfies clause
   * won't compile without it.
   */
  novelWorks?: MineWorkLists['novels']
  novelWorksState?: MineListState
  promoWorks?: MineWorkLists['promos']
  promoWorksState?: MineListState
  dramaWorks?: MineWorkLists['dramas']
  dramaWorksState?: MineListState
  premiereItems?: MineWorkLists['premieres']
  premiereState?: MineListState
}

export interface MineHomeProps extends MineListProps {
  profile: ConsumerProfile
  profilePending?: boolean
  profileError?: string | null
  /**
   * Without it, novels are shown.
   */
  worksTab?: WorksTab
  /** Where the screen begins. */
  savedScrollTop?: number
  novelStoryPaging?: MineStoryPaging
  /** What is being read just now. */
  retrying?: Partial<Record<MineResourceKind, boolean>>
  worksLoading?: boolean
  storyPromoEntries?: MineWorksView['promoEntries']
  pendingStoryPromoId?: string
  enteringPremiereId?: string
  storyFilmOf?: MineWorksView['filmOf']
  /** Promo videos are being made, or nobody knows yet. */
  hasAdditionalPromos?: boolean
  /** What was watched and liked is read anew with each change. */
  activityRefreshKey?: number
  hasRewardsAchievement?: boolean
}

/** How the page hands its lists to the screen. */
export const listPropsOf = (
  worksOf: <Tab extends WorksTab>(tab: Tab) => MineWorkLists[Tab] | undefined,
  stateOf: (tab: WorksTab) => MineListState,
) =>
  ({
    novelWorks: worksOf('novels'),
    novelWorksState: stateOf('novels'),
    promoWorks: worksOf('promos'),
    promoWorksState: stateOf('promos'),
    dramaWorks: worksOf('dramas'),
    dramaWorksState: stateOf('dramas'),
    premiereItems: worksOf('premieres'),
    premiereState: stateOf('premieres'),
  }) satisfies Record<keyof MineListProps, unknown>

/**
 * Ties each tab to its own type of works, so a list of dramas can't end up under promos.
 */
type GivenLists = { readonly [Tab in WorksTab]: { works?: MineWorkLists[Tab]; state?: MineListState } }

const givenLists = (props: MineListProps): GivenLists => ({
  novels: { works: props.novelWorks, state: props.novelWorksState },
  promos: { works: props.promoWorks, state: props.promoWorksState },
  dramas: { works: props.dramaWorks, state: props.dramaWorksState },
  premieres: { works: props.premiereItems, state: props.premiereState },
})

/**
 * The same arrays are handed out on each call, so whoever gets them must not change them.
 */
const NO_WORKS: MineWorkLists = { novels: [], promos: [], dramas: [], premieres: [] }
const NO_MORE_STORIES: MineStoryPaging = { hasMore: false, busy: false, failed: false }

/**
 * A list whose state wasn't given counts as loading, not as empty.
 */
export const stateOfTab = (props: MineHomeProps): MineListState =>
  givenLists(props)[props.worksTab ?? 'novels'].state ?? 'loading'

/** Only what the chosen tab needs, so that nothing is drawn anew when another list changes. */
function neededLists(props: MineHomeProps, premiereFilter: PremiereFilter): MineWorkLists {
  const tab = props.worksTab ?? 'novels'
  // With 'promos' chosen, the result holds the promos given and three empty lists, even if the
  // page has handed over dramas too.
  const own: MineWorkLists = { ...NO_WORKS, [tab]: givenLists(props)[tab].works ?? NO_WORKS[tab] }
  if (tab !== 'premieres') return own
  // A premiere has the title and the cover of its video.
  const dramas = props.dramaWorks ?? NO_WORKS.dramas
  // Only the premieres are filtered. The dramas come whole, as any of them may belong to a
  // premiere that is left, and they are empty while the page has none.
  return { ...own, dramas, premieres: filterPremieres(own.premieres, premiereFilter) }
}

/**
 * Whether the screen is shown and which premieres are wanted come from the caller, all else from
 * the props. State and retrying concern the chosen tab alone: with retrying { dramas: true } and
 * the novels open, isRetrying is false.
 */
export function worksViewOf(props: MineHomeProps, isShown: boolean, premiereFilter: PremiereFilter): MineWorksView {
  const tab = props.worksTab ?? 'novels'
  return {
    isShown,
    tab,
    premiereFilter,
    state: stateOfTab(props),
    isRetrying: props.retrying?.[tab] ?? false,
    isRefreshing: props.worksLoading ?? false,
    lists: neededLists(props, premiereFilter),
    storyPaging: props.novelStoryPaging ?? NO_MORE_STORIES,
    promoEntries: props.storyPromoEntries,
    pendingPromoId: props.pendingStoryPromoId,
    enteringPremiereId: props.enteringPremiereId,
    filmOf: props.storyFilmOf,
    hasProductions: props.hasAdditionalPromos ?? false,
    authorName: props.profile.defaultNickname,
  }
}
