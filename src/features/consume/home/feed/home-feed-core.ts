import { ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import type { PageCache } from '@/platform/page-cache'
import type { FeedContentItem, FeedItem } from '../../content/feed-item'
import type { PublicContentCard } from '../../content/public-content-card'
import type { HomeDanmakuLoginIntent } from '../../danmaku/danmaku-login-intent'
import type { HomePlayback } from '../../use-home-playback'
import type { RouteTiming } from '../route-performance'
import { getStartupGate } from '../startup-gate'
import type { FeedReader } from './feed-reader'
import type { FeedFailure } from './fetch-feed'
import type { FeedTab } from './home-feed-page'
import type { FeedMode } from './home-feed-store'

export type RecommendationTail = 'idle' | 'loading' | 'refresh' | 'error'

/** Puts an ad of the phone's own among the recommended works, where the build has one. */
export type PlaceAd = (works: readonly FeedContentItem[]) => readonly FeedItem[]

/** What the page shows. */
export interface HomeFeedView {
  feedTab: Ref<FeedTab>
  /** With the viewer's own likes and favourites laid over them. */
  items: ShallowRef<readonly FeedItem[]>
  mode: Ref<FeedMode>
  activeIndex: Ref<number>
  recommendationCursor: Ref<string | null>
  recommendationTail: Ref<RecommendationTail>
  startupReady: Ref<boolean>
  /** What the viewer wanted to do before it turned out that nobody is signed in. */
  loginAction: Ref<string | null>
  commentsTarget: ShallowRef<PublicContentCard | null>
  shareTarget: ShallowRef<PublicContentCard | null>
}

/** What the parts of the home feed know together. Only they change it. */
export interface HomeFeedMemory {
  /** Grows with every load, reset and end. An answer counts only while the number is still its own. */
  sequence: number
  presentedTab: FeedTab | null
  /** The session under which the list was loaded. */
  sessionGeneration: number
  /** Later rows of works in the list. */
  refreshedRows: readonly FeedContentItem[]
  isAlive: boolean
  isVisible: boolean
  hasLoaded: boolean
  isBlacklistReloadPending: boolean
  isMinorModeReloadPending: boolean
  /** A danmaku whose writer had to sign in first. */
  danmakuIntent: HomeDanmakuLoginIntent | null
  isVisualSeed: boolean
  /** The measurement that the page asked for during the start belongs to. */
  reservedTiming: RouteTiming | null
  networkType: string
  placeAd: PlaceAd | null
}

/** While there is one, the server's ads are left out of the recommendations. Minor mode knows none. */
export const currentAdPlacer = ({ placeAd }: HomeFeedMemory): PlaceAd | null =>
  minorModeEnabled.value ? null : placeAd

export interface FeedLoadOptions {
  feedType?: FeedTab
  skipCache?: boolean
  initialLoad?: boolean
  visualSeed?: boolean
  /** The list stays until the new first page is there. */
  recoverRecommendations?: boolean
  /** Asked when a new list has come that nobody has asked for. */
  mayReplaceList?: () => boolean
  allowAutoRetry?: boolean
}

/** What one part of the home feed may ask of the others. */
export interface HomeFeedCore {
  readonly view: HomeFeedView
  readonly memory: HomeFeedMemory
  readonly playback: HomePlayback
  readonly reader: FeedReader
  readonly pageCache: PageCache
  onFeedRequestFailure(failure: FeedFailure, context: FeedFailureContext): void
  activeItem(): FeedItem | undefined
  activeContentItem(): FeedContentItem | undefined
  load(options?: FeedLoadOptions): Promise<void>
  loadMore(isForced?: boolean): Promise<void>
  reset(): void
  present(restoresDraft: boolean): void
  /** Lays the viewer's likes and favourites over an entry. */
  project(item: FeedItem): FeedItem
  askForLogin(action: string): void
  /** True when somebody is signed in; otherwise the viewer is asked to. */
  requireSession(action: string): boolean
  bindDanmaku(): void
  resetDanmaku(): void
  restoreDraft(): void
}

export interface FeedFailureContext {
  readonly sequence: number
  readonly tab: FeedTab
  readonly isListShown: boolean
  readonly elapsedMs: number
}

export function createHomeFeedView(): HomeFeedView {
  return {
    feedTab: ref('recommend'),
    items: shallowRef([]),
    mode: ref('loading'),
    activeIndex: ref(0),
    recommendationCursor: ref(null),
    recommendationTail: ref('idle'),
    startupReady: ref(!getStartupGate().isPending()),
    loginAction: ref(null),
    commentsTarget: shallowRef(null),
    shareTarget: shallowRef(null),
  }
}

export function createHomeFeedMemory(): HomeFeedMemory {
  return {
    sequence: 0,
    presentedTab: null,
    sessionGeneration: getAccountState().getSessionGeneration(),
    refreshedRows: [],
    isAlive: false,
    isVisible: false,
    hasLoaded: false,
    isBlacklistReloadPending: false,
    isMinorModeReloadPending: false,
    danmakuIntent: null,
    isVisualSeed: false,
    reservedTiming: null,
    networkType: 'unknown',
    placeAd: null,
  }
}
