/*
 * Works out from player snapshots which episodes beside the playing one to fetch ahead, and offers
 * the results as values the page can render. observe() is the driver: it picks a step, asks for
 * the descriptor behind and prepares the one ahead. The answers arrive later and land in
 * previousFrameTask and shown.prepared, from which the computed tasks are built. Network, memory
 * and pause events gate or undo this through isAllowed() and reset(). An answer counts only while
 * its request number is the latest, so invalidate() raises both counters as it clears the state.
 */
import { computed, shallowReactive, shallowRef } from 'vue'
import { canPreloadOnNetwork, PRELOAD_POLICY_ENABLED } from '@/lib/preload-policy'
import { monotonicNowMs, serverNowMs } from '@/platform/clock'
import { isDataSaverActive, type NetworkState, type NetworkType } from '@/platform/network'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import {
  episodeDescriptorSource,
  isRetryablePlaybackError,
  type AccessLease,
  type EpisodeDescriptorResult,
} from '../../playback/episode/episode-descriptor-source'
import type { EpisodePlaybackSnapshot } from '../../playback/episode/episode-playback-types'
import { buildEpisodePrepareTask, type EpisodePrepareTask } from '../../playback/episode/episode-prepare-task'
import { connectionClassOf, type ConnectionClass } from '../../playback/episode/episode-source'
import { createNeighbourDirectionPreference, resolveNeighbourDirection } from '../../playback/home/neighbour-direction'
import { isPlaybackSteady } from '../../playback/playback-progress'
import { nextPreloadGeneration } from '../../playback/preload-generation'
import type { PlayerPageCore } from './player-page-core'

const MEMORY_PAUSE_MS = 60_000
/**
 * An episode of 15 seconds or less has no near-end phase. One of 100 seconds enters it at position
 * 90, since 100 - 90 <= 10.
 */
const SHORTEST_WITH_END_SECONDS = 15
const NEAR_END_SECONDS = 10

/**
 * validUntilMs is compared with serverNowMs(), so it is a moment on the server's clock, unlike
 * pausedUntilMs, which belongs to the monotonic one.
 */
interface PreparedNeighbour {
  readonly descriptor: PlaybackDescriptor
  readonly validUntilMs: number
}

export type EpisodeNeighbours = ReturnType<typeof createEpisodeNeighbours>

/** Gets the episodes beside the one that plays ready, so that a swipe starts at once. */
export function createEpisodeNeighbours(core: PlayerPageCore) {
  const { view, memory, playback } = core
  const preference = createNeighbourDirectionPreference()
  // Vue notices here when a field is replaced, not when something inside it changes. The list of
  // refused ids is therefore swapped for a new array and not pushed to.
  const shown = shallowReactive({
    /** Their addresses were refused. */
    deniedEpisodeIds: [] as readonly string[],
    cancelEpoch: 0,
    prepared: null as PreparedNeighbour | null,
  })
  const previousFrameTask = shallowRef<EpisodePrepareTask | null>(null)
  // Not reactive. A new class still reaches the tasks, because takeNetwork() resets first, which
  // empties them, and they are built again with the new value.
  let connection: ConnectionClass = 'unknown'
  let networkType: NetworkType = 'unknown'
  let isNetworkGood = false
  let pausedUntilMs = 0
  /** Numbers the requests for each side; the answer to an older one is dropped. */
  let previousRequests = 0
  let nextRequests = 0
  // Holds the id of the playing episode, not of the neighbour that was asked for.
  let previousAskedFor = ''
  // Goes from none to early to near-end, or straight to near-end; only invalidate() leads back.
  let nextStage: 'none' | 'early' | 'near-end' = 'none'
  let nextValidUntilMs = 0

  const isAllowed = (): boolean => isNetworkGood && monotonicNowMs() >= pausedUntilMs

  // Raising the counters makes answers still on their way fall through. Nothing is asked for here:
  // the next observe() that passes its checks starts afresh. Refused ids stay.
  function invalidate(): void {
    previousRequests += 1
    previousAskedFor = ''
    previousFrameTask.value = null
    nextRequests += 1
    nextStage = 'none'
    shown.prepared = null
    nextValidUntilMs = 0
  }

  function cancelWarmUps(): void {
    if (PRELOAD_POLICY_ENABLED) shown.cancelEpoch = nextPreloadGeneration()
  }

  // Goes further than invalidate(): descriptors remembered for swiping back are dropped as well,
  // and the cancel epoch moves on.
  function reset(): void {
    episodeDescriptorSource.clearDepartures()
    invalidate()
    cancelWarmUps()
  }

  // A success takes the id off the refused list, and a retryable error changes nothing. Any other
  // error forgets the episode, clears what was made ready for it and lists the id once.
  function recordOutcome(episodeId: string, result: EpisodeDescriptorResult): void {
    if (result.ok) {
      shown.deniedEpisodeIds = shown.deniedEpisodeIds.filter((denied) => denied !== episodeId)
      return
    }
    if (isRetryablePlaybackError(result)) return
    episodeDescriptorSource.forgetEpisode(memory.releaseId, episodeId)
    if (shown.prepared?.descriptor.episodeId === episodeId) shown.prepared = null
    if (previousFrameTask.value?.feedItemId === episodeId) previousFrameTask.value = null
    if (!shown.deniedEpisodeIds.includes(episodeId)) shown.deniedEpisodeIds = [...shown.deniedEpisodeIds, episodeId]
    cancelWarmUps()
  }

  function observe({ player }: EpisodePlaybackSnapshot, hasJustPaused: boolean): void {
    if (hasJustPaused) return reset()
    const { access } = memory
    const episodeIds = view.model.value?.episodeIds ?? []
    const index = episodeIds.indexOf(memory.episodeId)
    const isWatched = player.state === 'playing' && player.firstFrameObserved && playback.isVisible()
    // Failing a check merely asks for nothing new; what is already prepared stays. An index below
    // 0 means that the list doesn't hold the playing episode.
    if (!isWatched || !isAllowed() || !access?.isCurrent() || index < 0) return
    // The step decides which side is ahead. With a step of -1 at index 4, index 3 is prepared as
    // next and index 5 gives the opening picture. Past either end the id is undefined, and both
    // functions return at once.
    const step = resolveNeighbourDirection({
      activeIndex: index,
      itemCount: episodeIds.length,
      preferred: preference.preferred,
      isCircular: false,
    })
    askForPrevious(episodeIds[index - step], access)
    const { durationSeconds, positionSeconds } = player
    const isNearEnd =
      durationSeconds > SHORTEST_WITH_END_SECONDS && durationSeconds - positionSeconds <= NEAR_END_SECONDS
    prepareNext(episodeIds[index + step], access, isNearEnd)
  }

  /** Behind the viewer, the opening picture is enough. */
  function askForPrevious(neighbourId: string | undefined, access: AccessLease): void {
    if (!neighbourId || previousAskedFor === memory.episodeId) return
    // Set before the answer comes, so the many snapshots of one episode lead to one request. A
    // failed one isn't repeated until invalidate() clears this.
    previousAskedFor = memory.episodeId
    previousRequests += 1
    const own = previousRequests
    void episodeDescriptorSource.fetchDescriptor(memory.releaseId, neighbourId).then((result) => {
      // Network, visibility and lease may have changed during the request, so they are checked
      // again before the answer is recorded.
      if (own !== previousRequests || !playback.isVisible() || !isAllowed() || !access.isCurrent()) return
      recordOutcome(neighbourId, result)
      if (!result.ok || result.data.episodeId !== neighbourId) return
      previousFrameTask.value = taskUntilExpiry(result.data)
    })
  }

  /** Early on, and once more when that has run out before the episode has. */
  function prepareNext(neighbourId: string | undefined, access: AccessLease, isNearEnd: boolean): void {
    if (nextStage === 'near-end' || !neighbourId) return
    // A second request needs both conditions. With 8 seconds left and the first entry still valid
    // nothing happens; once the server's clock reaches nextValidUntilMs, the descriptor is
    // prepared anew.
    if (nextStage === 'early' && !(isNearEnd && serverNowMs() >= nextValidUntilMs)) return
    nextStage = isNearEnd ? 'near-end' : 'early'
    nextRequests += 1
    const own = nextRequests
    const entry = episodeDescriptorSource.prepare(memory.releaseId, neighbourId, access)
    const { validUntilMs } = entry
    nextValidUntilMs = validUntilMs
    void entry.descriptor.then((result) => {
      if (own !== nextRequests || !playback.isVisible() || !access.isCurrent()) return
      recordOutcome(neighbourId, result)
      // The answer may take longer than the entry lives, or speak of another episode; neither may
      // become the prepared neighbour.
      const isUsable = result.ok && result.data.episodeId === neighbourId && serverNowMs() < validUntilMs
      if (isUsable) shown.prepared = { descriptor: result.data, validUntilMs }
    })
  }

  // Uses the descriptor's own expiry, while nextEpisodeTask uses the validity that came with the
  // prepared entry.
  const taskUntilExpiry = (descriptor: PlaybackDescriptor): EpisodePrepareTask | null =>
    buildEpisodePrepareTask(descriptor, Date.parse(descriptor.expiresAt), connection) ?? null

  // The player tells something new several times a second; these change only when the answer does.
  const isPlaying = computed(() => {
    const { player, seekGestureActive } = playback.snapshot.value
    return player.state === 'playing' && !seekGestureActive
  })
  const isNextWanted = computed(() => {
    const { prepared } = shown
    const isSteady = isPlaybackSteady(playback.snapshot.value) && playback.isVisible()
    // The expiry is compared when a snapshot or a new prepared entry makes this run again; no
    // timer is set for it.
    return prepared !== null && isSteady && serverNowMs() < prepared.validUntilMs
  })
  const nextEpisodeTask = computed(() => {
    const { prepared } = shown
    if (!prepared || !isNextWanted.value) return null
    return buildEpisodePrepareTask(prepared.descriptor, prepared.validUntilMs, connection) ?? null
  })
  const nextOpeningTask = computed(() =>
    isPlaying.value && shown.prepared ? taskUntilExpiry(shown.prepared.descriptor) : null,
  )

  function takeNetwork({ isConnected, type }: NetworkState): void {
    const isOnline = isConnected && type !== 'none'
    networkType = isConnected ? type : 'none'
    isNetworkGood = canPreloadOnNetwork(networkType, isDataSaverActive())
    const next = connectionClassOf(type)
    // Must run before connection is overwritten, as it compares the old class with the new one. An
    // event that keeps a good network in the same class leaves the prepared episodes alone.
    if (!isNetworkGood || next !== connection) reset()
    connection = next
    playback.setConnection(next)
    const isWeak = type === '2g' || type === '3g'
    playback.setNetwork(!isOnline ? 'offline' : isWeak ? 'weak' : 'online')
  }

  return {
    shown,
    isAllowed,
    invalidate,
    reset,
    recordOutcome,
    observe,
    takeNetwork,
    // The last argument says that the list isn't circular, in agreement with isCircular in
    // observe().
    move: (from: number, to: number, count: number) => preference.move(from, to, count, false),
    forgetDirection: preference.reset,
    forgetDenied: () => void (shown.deniedEpisodeIds = []),

    // The pause is set first, so that observe() can't refill what reset() empties. Another warning
    // within the minute starts the minute again.
    takeMemoryWarning(): void {
      pausedUntilMs = monotonicNowMs() + MEMORY_PAUSE_MS
      reset()
    },
    /** The viewer may have asked for less data meanwhile. */
    show(): void {
      // Judges the type last stored by takeNetwork() again. A memory pause that still runs also
      // leads to the reset.
      isNetworkGood = canPreloadOnNetwork(networkType, isDataSaverActive())
      if (!isAllowed()) reset()
    },

    /** The neighbour's video, to be loaded in its card. */
    nextEpisodeTask,
    /** The neighbours' opening pictures. */
    nextOpeningTask,
    previousFrameTask: computed(() => (isPlaying.value ? previousFrameTask.value : null)),
  }
}
