import type { PixelSize } from '@/components/consume/player-types'
import type { NumberedSurfaceCommand } from '@/components/consume/surface-commands'
import type { VideoSurface } from '@/components/consume/video-surface'
import type { DanmakuViewState } from '../../danmaku/use-episode-danmaku'
import type { EntryVideo } from '../../playback/entry-video/entry-warmup'
import type { EpisodePlaybackSnapshot } from '../../playback/episode/episode-playback-types'
import type { EpisodePrepareTask } from '../../playback/episode/episode-prepare-task'
import type { EpisodePlayerModel } from '../episode-player-model'
import type { EntryPicture } from '../page/player-page-core'
import type { VideoFit } from '../poster-fits'

export interface PlayerScreenProps {
  minorMode: boolean
  session: EpisodePlayerModel
  /** Nothing is known of the work yet. */
  metadataPending: boolean
  showAiLabel?: boolean
  filingNo: string | null
  /** Absent on sample data. */
  playback: EpisodePlaybackSnapshot | null
  surface: VideoSurface | null
  command: NumberedSurfaceCommand | null
  /** Shown until the first episode has a picture of its own. */
  entryPicture: EntryPicture | null
  /** Width by height of a video that can be watched with the phone turned. */
  landscapeRatio: number | null
  videoFit?: VideoFit
  /** Upright videos fill the screen. */
  nativePresentation: boolean
  landscapeFullscreen: boolean
  pageVisible: boolean
  /** Something keeps the controls as they are. */
  controlsHeld: boolean
  drawerOpen: boolean
  liked: boolean
  favorited: boolean
  likeUnconfirmed: boolean
  favoriteUnconfirmed: boolean
  /** The viewer has tapped, and the server hasn't answered yet. */
  likePending: boolean
  favoritePending: boolean
  episodeSwipe: boolean
  episodeSwipeLocked: boolean
  /** How long a card takes to its place, in ms. */
  pagerDuration: number
  /** The neighbours' videos are loaded before somebody swipes to them. */
  prepareEpisodeVideo: boolean
  episodeEntry: EntryVideo | null
  nextVideoCancel: number
  deniedEpisodeIds: readonly string[]
  previousFrameTask: EpisodePrepareTask | null
  nextOpeningTask: EpisodePrepareTask | null
  nextEpisodeTask: EpisodePrepareTask | null
  danmaku: DanmakuViewState
}

/** What the viewer wants. */
export interface PlayerScreenEvents {
  back: []
  'open-detail': []
  'toggle-clean': []
  'toggle-episodes': []
  'select-episode': [episodeId: string]
  'episode-settled': [episodeId: string]
  'toggle-playback': []
  'watch-landscape': []
  'exit-landscape': []
  'video-size': [surfaceId: string, size: PixelSize]
  'retry-playback': []
  'entry-fallback': [surfaceId: string, positionSeconds?: number]
  'seek-start': []
  'seek-move': [seconds: number]
  'seek-end': [seconds: number]
  share: []
  favorite: []
  comment: []
  like: []
  'danmaku-enable': []
  'danmaku-compose': []
  'danmaku-disable': []
  'danmaku-close': []
  'danmaku-submit': [text: string]
  'danmaku-draft': [text: string]
  'danmaku-expired': [renderId: string]
}

/** Tells the screen's owner; given to the parts of the screen, which have nothing to add. */
export type TellIntent = <Name extends keyof PlayerScreenEvents>(name: Name, ...args: PlayerScreenEvents[Name]) => void
