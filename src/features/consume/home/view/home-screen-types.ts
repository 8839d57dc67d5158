import type { Component } from 'vue'
import type { PixelSize } from '@/components/consume/player-types'
import type { NumberedSurfaceCommand } from '@/components/consume/surface-commands'
import type { VideoSurface } from '@/components/consume/video-surface'
import type { EngagementKind } from '../../content/engagement-cache'
import type { FeedItem } from '../../content/feed-item'
import type { PublicContentCard } from '../../content/public-content-card'
import type { DanmakuViewState } from '../../danmaku/use-episode-danmaku'
import type { VideoFit } from '../../player/poster-fits'
import type { AdjacentVideoTask } from '../../playback/home/adjacent-task'
import type { HomePlaybackSnapshot } from '../../playback/home/home-playback-types'
import type { RecommendationTail } from '../feed/home-feed-core'
import type { FeedTab } from '../feed/home-feed-page'
import type { FeedMode } from '../feed/home-feed-store'

export interface HomeScreenProps {
  minorMode: boolean
  /** The page is in front, and nothing keeps the viewer from it. */
  pageVisible: boolean
  interactionUnconfirmed: (releaseId: string, kind: EngagementKind) => boolean
  /** The viewer has tapped, and the server hasn't answered yet. */
  interactionPending: (releaseId: string, kind: EngagementKind) => boolean
  feedTab: FeedTab
  items: readonly FeedItem[]
  mode: FeedMode
  activeIndex: number
  hasMoreRecommendations: boolean
  recommendationTail: RecommendationTail
  /** How long a card takes to its place, in ms. */
  swiperDuration?: number
  playback: HomePlaybackSnapshot
  /** What is offered in the last seconds of a preview. */
  previewCountdown: string | null
  surface: VideoSurface | null
  command: NumberedSurfaceCommand | null
  videoFit?: VideoFit
  posterFitFor: (feedItemId: string) => VideoFit | undefined
  /** Width by height of a video that can be watched with the phone turned. */
  landscapeRatio: number | null
  /** Upright videos fill the screen above the tab bar. */
  reserveVideoBottom: boolean
  landscapeFullscreen: boolean
  /** Something lies over the video while the phone is turned. */
  drawerOpen: boolean
  holdSpeedBlocked: boolean
  prefixTask: AdjacentVideoTask | null
  nextFrameTask: AdjacentVideoTask | null
  previousFrameTask: AdjacentVideoTask | null
  nextVideoCancel: number
  danmaku: DanmakuViewState | null
  /** Stands beside promo videos, and takes their `card`. */
  promoRail?: Component
}

/** What the viewer wants. */
export interface HomeScreenEvents {
  'open-minor-settings': []
  'close-minor-mode': []
  'update:feedTab': [tab: FeedTab]
  'update:activeIndex': [index: number]
  settled: [index: number]
  'retry-feed': []
  'retry-recommendations': []
  'toggle-playback': []
  'retry-playback': []
  'watch-landscape': []
  'exit-landscape': []
  'video-size': [surfaceId: string, size: PixelSize]
  'seek-start': []
  'seek-move': [seconds: number]
  'seek-end': [seconds: number]
  open: [card: PublicContentCard]
  'pick-landscape-episode': []
  'watch-full': [card: PublicContentCard, episodeId: string | null]
  'open-tag': [tag: string]
  search: []
  'danmaku-enable': []
  'danmaku-compose': [feedItemId: string, needsLogin?: boolean]
  'danmaku-disable': []
  'danmaku-close': []
  'danmaku-submit': [text: string]
  'danmaku-draft': [text: string]
  'danmaku-expired': [renderId: string]
  favorite: [card: PublicContentCard]
  comment: [card: PublicContentCard]
  like: [card: PublicContentCard]
  share: [card: PublicContentCard]
}
