/*
 * Builds playable episodes and plays the part of the video view for the episode player. A test
 * opens a player, then reports through the handlers of its current surface what a real view would
 * tell: loading, progress, the first picture. `lastOrder` reads the other direction, what the
 * player wants from the view. Without a surface the reports do nothing.
 */
import { onTestFinished } from 'vitest'
import type { PlaybackDescriptor } from '@/features/consume/content/playback-descriptor'
import type { EpisodePlaybackOptions } from '@/features/consume/playback/episode/episode-playback-types'
import { useEpisodePlayback, type EpisodePlayback } from '@/features/consume/playback/episode/episode-playback'

const LIFETIME_MS = 10 * 60_000

interface EpisodeFacts {
  name?: string
  /** Part of its addresses, which are `<name>-<quality>-<version>`. */
  version?: number
  /**
   * Not part of the address, so two descriptors can differ in this alone.
   */
  generation?: number
  qualities?: readonly string[]
  /**
   * Counts from the present time; a negative one gives a descriptor that has already expired.
   */
  lifetimeMs?: number
}

export function sampleEpisode(facts: EpisodeFacts = {}): PlaybackDescriptor {
  // The first quality is the default one. With no facts the sources are `rain-540p-1` and
  // `rain-360p-1`; an empty list gives no sources and an empty default.
  const { name = 'rain', version = 1, generation = 1, qualities = ['540p', '360p'], lifetimeMs = LIFETIME_MS } = facts
  return {
    episodeId: name,
    mediaId: name,
    generation,
    purpose: 'full_episode',
    defaultQuality: qualities[0] ?? '',
    expiresAt: new Date(Date.now() + lifetimeMs).toISOString(),
    posterUrl: null,
    sources: qualities.map((quality) => ({
      protocol: 'hls',
      url: `https://media.tavlo.test/${name}-${quality}-${version}.m3u8`,
      width: 540,
      height: 960,
      bitrateBps: 800_000,
      quality,
      container: 'mpegts',
      videoCodec: 'avc1.4d401f',
      audioCodec: null,
    })),
  }
}

/** A player on the phone. It ends with the test. */
export function openEpisodePlayer(options: Partial<EpisodePlaybackOptions> = {}): EpisodePlayback {
  const playback = useEpisodePlayback({ host: 'app', ...options })
  // Vitest takes this only while a test runs, so a player can't be opened in a `beforeAll`.
  onTestFinished(playback.dispose)
  return playback
}

/** What the surface tells of a video that has loaded and plays at this place. */
export function playAt({ surface }: EpisodePlayback, currentTime: number): void {
  const { ready, play, timeUpdate } = surface.value?.handlers ?? {}
  ready?.()
  play?.()
  // Each video lasts 60 seconds and is loaded 5 ahead: at 42 it is buffered until 47.
  timeUpdate?.({ detail: { currentTime, duration: 60, bufferedUntil: currentTime + 5 } })
}

/** What a view tells when the first picture of the video can be seen. */
export function showFirstPicture({ surface }: EpisodePlayback): void {
  if (!surface.value) return
  const { surfaceId, mediaId, generation, boundAtMs, boundAtUnixMs, timeOriginMs, handlers } = surface.value
  // The ids are those of the surface bound now, so the report belongs to it. All times count from
  // its binding and keep the order of a real start: source set after 20 ms, metadata after 60,
  // playing after 90, visible after 100. Both clocks move by the same amounts.
  handlers.firstVisibleFrame({
    surfaceId,
    mediaId,
    generation,
    boundAtMs,
    boundAtUnixMs,
    logicTimeOriginMs: timeOriginMs,
    renderTimeOriginMs: timeOriginMs,
    surfaceReceivedAtMs: boundAtMs + 10,
    surfaceReceivedAtUnixMs: boundAtUnixMs + 10,
    srcSetAtMs: boundAtMs + 20,
    metadataAtMs: boundAtMs + 60,
    playingAtMs: boundAtMs + 90,
    firstVisibleAtMs: boundAtMs + 100,
    firstVisibleAtUnixMs: boundAtUnixMs + 100,
    revealConfirmedAtMs: boundAtMs + 100,
    frameSignal: 'video-frame-callback',
  })
}

/** What the surface shows and was told last, such as "rain-540p-1: play from 42". */
export function lastOrder({ surface, command }: EpisodePlayback): string {
  if (!surface.value) return 'no video'
  const address = surface.value.sourceUrl.replace(/^.*\//, '').replace('.m3u8', '')
  // A command for an earlier surface doesn't count; the present one is then still at "wait".
  const order = command.value?.surfaceId === surface.value.surfaceId ? command.value : undefined
  // Compared with `undefined`, so that a start at 0 is told as " from 0".
  const place = order?.positionSeconds === undefined ? '' : ` from ${order.positionSeconds}`
  return `${address}: ${order?.type ?? 'wait'}${place}`
}
