/*
 * Loads an episode: it asks for access to the release and for the playback descriptor, fills the
 * page's view and binds the descriptor to the player. A load that starts raises the generation in
 * memory, and answers are dropped once a newer load, an unload or a lapsed lease has overtaken
 * them. A refusal marks the player unavailable with a reason. The viewer's own facts can also be
 * read again later, beside an episode that is already playing.
 */
import { minorModeViewingBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { serverNowMs } from '@/platform/clock'
import type { ContentFailure } from '../../content/content-failure'
import { engagementCache, type EngagementKind } from '../../content/engagement-cache'
import { fetchEpisodeAccess } from '../../content/episode-access'
import { fetchPlaybackDescriptor } from '../../content/fetch-playback-descriptor'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { ReleaseConsumption } from '../../content/release-consumption'
import { claimEntryWarmup } from '../../playback/entry-video/entry-warmup'
import {
  episodeDescriptorSource,
  isRetryablePlaybackError,
  type EpisodeAccessResult,
  type EpisodeDescriptorResult,
} from '../../playback/episode/episode-descriptor-source'
import { LOST_CONNECTION } from '../../playback/episode/episode-playback-rules'
import type { EpisodeAnalytics } from './episode-analytics'
import type { EpisodeNeighbours } from './episode-neighbours'
import { dropEntryVideo, UNKNOWN_ENGAGEMENT, type LoadOptions, type PlayerPageCore } from './player-page-core'
import type { ProgressTracking } from './progress-tracking'

interface LoadingParts {
  analytics: EpisodeAnalytics
  neighbours: EpisodeNeighbours
  progress: ProgressTracking
}

/** One load, from the question to the video. It ends when a newer one begins. */
interface EpisodeLoad {
  readonly releaseId: string
  readonly startedAt: ReturnType<EpisodeAnalytics['startTime']>
  readonly entryVideoToken: string
  /** False when the answer that just came is nobody's any more. */
  isWanted(): boolean
  fetchDescriptor(episodeId: string): Promise<EpisodeDescriptorResult>
}

/** Gets an episode and gives it to the player. */
export function createEpisodeLoading(core: PlayerPageCore, { analytics, neighbours, progress }: LoadingParts) {
  const { view, memory, playback, danmaku } = core

  async function load(releaseId: string, wantedEpisodeId: string, options: LoadOptions = {}): Promise<void> {
    if (memory.isUnloaded) return
    // Nothing is asked for while minor mode blocks viewing; only what was wanted is remembered.
    if (minorModeViewingBlock.value) return void Object.assign(memory, { releaseId, episodeId: wantedEpisodeId })
    const { continuePlayback = false, homeEntryTapAt, entryVideoToken = '' } = options
    // Taken before the requests go out, but handed to the analytics only when the access has come.
    const startedAt = analytics.startTime()
    dropEntryVideo(view)
    neighbours.invalidate()
    memory.access = null
    memory.generation += 1
    const { generation } = memory
    core.checkSession(false)
    open(releaseId, wantedEpisodeId)
    if (!releaseId.trim()) return refuseWithoutRelease()
    playback.markLoading({ continuePlayback, homeEntryTapAt })

    // This load keeps asking the lease it began with, even if memory holds another one by then.
    const { lease } = memory
    const isWanted = (): boolean => {
      // The generation is checked first, so an overtaken load ends quietly. Only the newest one
      // starts again when its lease has lapsed; otherwise each old answer could set off another
      // load.
      if (memory.isUnloaded || generation !== memory.generation) return false
      if (lease.isCurrent()) return true
      void load(releaseId, wantedEpisodeId, { continuePlayback })
      return false
    }
    await fetchAndPlay({ releaseId, startedAt, entryVideoToken, isWanted, fetchDescriptor }, wantedEpisodeId)

    function fetchDescriptor(episodeId: string): Promise<EpisodeDescriptorResult> {
      // In minor mode the descriptor is fetched directly, with the share token, and not through
      // the shared source.
      if (!minorModeEnabled.value) return episodeDescriptorSource.fetchDescriptor(releaseId, episodeId)
      return fetchPlaybackDescriptor(releaseId, episodeId, { shareToken: memory.shareToken ?? undefined })
    }
  }

  function open(releaseId: string, episodeId: string): void {
    // Between episodes of one release the card, the filing number and the engagement stay, so they
    // don't go blank on the way from one to the next.
    if (releaseId !== memory.releaseId) {
      neighbours.forgetDenied()
      Object.assign(view.engagement, { like: UNKNOWN_ENGAGEMENT, favorite: UNKNOWN_ENGAGEMENT })
      view.filingNumber.value = null
      view.card.value = null
    }
    danmaku.unbind()
    Object.assign(memory, { releaseId, episodeId, isDanmakuBound: false })
    const { resume } = memory
    // A place to resume belongs to one episode: a position kept for e3 must not be applied to e4.
    if (resume && (resume.releaseId !== releaseId || resume.episodeId !== episodeId)) memory.resume = null
  }

  function refuseWithoutRelease(): void {
    view.model.value = core.buildModel({
      releaseId: '',
      resourceAvailability: 'unavailable',
      message: '缺少合法作品 ID',
    })
    playback.markUnavailable('missing_identity')
  }

  // With a known episode id the descriptor is requested without waiting for the access, or both
  // are taken from what was prepared. Without an id it has to wait, because only the access tells
  // which episode comes first.
  async function fetchAndPlay(own: EpisodeLoad, wantedEpisodeId: string): Promise<void> {
    const { releaseId, isWanted, fetchDescriptor } = own
    const mayBePrepared = wantedEpisodeId && !minorModeEnabled.value
    const prepared = mayBePrepared ? episodeDescriptorSource.take(releaseId, wantedEpisodeId) : undefined
    const early = wantedEpisodeId ? (prepared?.descriptor ?? fetchDescriptor(wantedEpisodeId)) : undefined
    const access = await (prepared?.access ?? fetchEpisodeAccess(releaseId, memory.shareToken))
    if (!isWanted()) return
    const episodeId = takeAccess(access, releaseId, wantedEpisodeId)
    if (!episodeId || !access.ok) return

    memory.episodeId = episodeId
    if (access.data.card.contentKind === 'drama') {
      analytics.expect(releaseId, episodeId, own.startedAt)
      analytics.synchronize()
    }
    // The title and the episode list can show before the descriptor is there; until then the
    // resource counts as unavailable.
    showModel(access.data, 'unavailable')
    // What was prepared may run out during the wait for the access. The exact end of its validity
    // already counts as too late, and the descriptor is then fetched anew.
    const isOutdated = prepared !== undefined && serverNowMs() >= prepared.validUntilMs
    const descriptor = await (early && !isOutdated ? early : fetchDescriptor(episodeId))
    if (!isWanted()) return
    // Recorded before the check below, so that the neighbours learn of failures too.
    neighbours.recordOutcome(episodeId, descriptor)
    if (!descriptor.ok) return refuseDescriptor(access.data, descriptor)
    showModel(access.data, 'available')
    const { lease } = memory
    // The lease's own test is stored with the access, so a later reader can tell whether it still
    // holds.
    if (lease.isCurrent()) memory.access = { result: access, isCurrent: lease.isCurrent }
    play(own, episodeId, descriptor.data)
  }

  /** Gives the episode to play; nothing when there is none, which the viewer then has been told. */
  function takeAccess(access: EpisodeAccessResult, releaseId: string, wantedEpisodeId: string): string | undefined {
    if (!access.ok) return void refuseAccess(access, releaseId, wantedEpisodeId)
    const { card, capability } = access.data
    takeEngagement(access.data)
    memory.accessLease = memory.lease
    view.card.value = card
    view.filingNumber.value = card.filingNumber
    const isPlayable = card.contentKind === 'drama' && capability.state === 'ready'
    // Blank ids are skipped. The first usable one serves only when no episode was asked for.
    const firstId = isPlayable ? capability.componentIds.find((id) => id.trim()) : undefined
    const episodeId = wantedEpisodeId || firstId || ''
    // The comments open before the episode is checked, so they also open when it turns out to be
    // missing. Clearing the id keeps the next load from opening them again.
    if (memory.pendingCommentId && card.contentKind === 'drama') {
      core.openComments(memory.pendingCommentId)
      memory.pendingCommentId = ''
    }
    if (capability.componentIds.includes(episodeId)) return episodeId
    showModel(access.data, 'unavailable', '分集不可用', episodeId)
    return void playback.markUnavailable('episode_not_found')
  }

  function takeEngagement({ card, viewerLiked, viewerFavorited }: ReleaseConsumption): void {
    const flagOf = (kind: EngagementKind, told: boolean | undefined) => {
      const known = engagementCache.get(card.releaseId, kind)
      // A known true or false from the cache wins over the server's answer. A cached null means
      // unconfirmed: with null cached and true told, the flag is on and marked unconfirmed.
      // Undefined just falls back to what was told.
      return { isOn: known ?? told ?? null, isUnconfirmed: known === null }
    }
    view.engagement.like = flagOf('like', viewerLiked)
    view.engagement.favorite = flagOf('favorite', viewerFavorited)
  }

  function refuseAccess(failure: ContentFailure, releaseId: string, episodeId: string): void {
    const { model } = view
    const isSame = model.value?.releaseId === releaseId && model.value.episodeId === episodeId
    // The work was open to this viewer a moment ago: its title stays while the network is away.
    if (isRetryablePlaybackError(failure) && memory.accessLease?.isCurrent() && isSame) {
      return playback.markUnavailable(reasonOf(failure))
    }
    // Nobody has said that there is nothing to see.
    if (LOST_CONNECTION.includes(failure.kind) && !model.value) return playback.markUnavailable(failure.kind)
    // From here on the refusal stands. With the lease forgotten, a later loss of connection can't
    // keep an old title on screen.
    memory.accessLease = null
    view.card.value = null
    view.filingNumber.value = null
    const availability = isDelisted(failure) ? 'deleted' : 'unavailable'
    const { message } = failure
    model.value = core.buildModel({ releaseId, episodeId, resourceAvailability: 'unavailable', message })
    playback.markUnavailable(reasonOf(failure), availability)
  }

  function refuseDescriptor(work: ReleaseConsumption, failure: ContentFailure): void {
    // A failure of another kind still counts as a deletion when its message says so.
    const isDeleted = isDelisted(failure) || /下架|deleted/i.test(failure.message)
    const availability = isDeleted ? 'deleted' : 'unavailable'
    showModel(work, availability, failure.message)
    playback.markUnavailable(failure.kind || 'playback_unavailable', availability)
  }

  function showModel(
    { card, capability, likeCount }: ReleaseConsumption,
    resourceAvailability: 'available' | 'unavailable' | 'deleted',
    message?: string,
    episodeId = memory.episodeId,
  ): void {
    view.model.value = core.buildModel({
      releaseId: memory.releaseId,
      episodeId,
      episodeIds: capability.componentIds,
      title: card.title,
      synopsis: card.subtitle,
      likeCount,
      resourceAvailability,
      message,
    })
  }

  function play(
    { releaseId, entryVideoToken, isWanted }: EpisodeLoad,
    id: string,
    descriptor: PlaybackDescriptor,
  ): void {
    // The token is claimed with the descriptor about to be bound, because a warmed player that
    // holds another video is of no use here.
    if (entryVideoToken) view.entryVideo.value = claimEntryWarmup(entryVideoToken, releaseId, descriptor)
    // Must come before synchronizing, which passes this media id on to the analytics.
    if (memory.activation) memory.activation.mediaId = descriptor.mediaId
    analytics.synchronize()
    // Milliseconds become seconds: 12500 starts at 12.5, and without a place to resume it starts
    // at 0.
    const isBound = playback.bindDescriptor(descriptor, (memory.resume?.positionMs ?? 0) / 1000)
    // A descriptor that the player refuses starts neither the progress tracking nor the count of
    // the ad place.
    if (!isBound) return
    progress.start(releaseId, id, descriptor.generation)
    void reportAd(isWanted)
  }

  /** The server counts the place between two episodes. The player shows nothing there. */
  async function reportAd(isWanted: () => boolean): Promise<void> {
    const { selectInterEpisodeAd, reportAdEvent } = await import('./inter-episode-ad')
    const ad = await selectInterEpisodeAd('inter_episode')
    // Asked after both waits, so no impression is reported for an episode that has been overtaken.
    // The question can itself start a new load when the lease has lapsed.
    if (ad.isAvailable && isWanted()) await reportAdEvent({ impressionId: ad.impressionId, kind: 'impression' })
  }

  /** What is the viewer's own arrives while the episode plays on. */
  async function readViewer(): Promise<void> {
    // Taken before the wait, since a load that begins meanwhile changes these fields in memory.
    const { generation, releaseId, episodeId, lease } = memory
    const { descriptorState } = playback.snapshot.value
    if (descriptorState.status === 'available') {
      progress.start(releaseId, episodeId, descriptorState.descriptor.generation)
    }
    // Not awaited: the access below doesn't depend on the refreshed descriptor.
    void playback.refreshDescriptor()
    const access = await fetchEpisodeAccess(releaseId, memory.shareToken)
    // Unlike the test inside a load, this one drops a late answer without loading again, and a
    // failed answer leaves the view as it is.
    if (memory.isUnloaded || generation !== memory.generation || !lease.isCurrent() || !access.ok) return
    takeEngagement(access.data)
    memory.accessLease = lease
    memory.access = { result: access, isCurrent: lease.isCurrent }
  }

  return { load, readViewer }
}

/**
 * These kinds reach the player as they are; others become release_unavailable. For a delisted work
 * the difference is carried by the availability instead.
 */
const TOLD_REASONS = ['forbidden', ...LOST_CONNECTION]

/** What the viewer is told of a work that can't be read. */
const reasonOf = ({ kind }: ContentFailure): string => (TOLD_REASONS.includes(kind) ? kind : 'release_unavailable')

const isDelisted = ({ kind }: ContentFailure): boolean => kind === 'release_delisted'
