/*
 * Describes how a video can be played: one source for each quality, a poster, a first frame and,
 * for rewarded viewers, a grant to earn points. describePlayback reads the clock once and passes
 * that expiry on, so the addresses and the grant end together with expiresAt. Size and bitrate are
 * worked out from the pieces that the shots are cut into.
 */
import type { PlaybackDescriptor, PlaybackSource } from '@/features/consume/content/playback-descriptor'
import { piecesOf, secondsOf } from '../films/cut'
import { isWide, QUALITIES, readFilm, type Quality } from '../films/films'
import { ADDRESS_MS, signedQuery, signMediaAddress } from '../media-addresses'
import { grantWatching } from '../watch-reward'
import type { World } from '../world'
import type { Episode, Video } from './videos'
import { stillAddress } from './cards'

interface Wish {
  video: Video
  /**
   * Absent for a video that is no episode; then no grant is made, even if isRewarded is set.
   */
  episode?: Episode
  purpose: PlaybackDescriptor['purpose']
  protocol: PlaybackSource['protocol']
  /** Signed-in people earn points by watching. */
  isRewarded: boolean
}

/** Its addresses are new each time and work for ten minutes. */
export function describePlayback(world: World, wish: Wish): PlaybackDescriptor {
  const { video, episode, purpose, protocol, isRewarded } = wish
  const { mediaId, shots } = video
  const expiresAtMs = Date.now() + ADDRESS_MS
  const openingFrame = `/api/v1/media/opening-frames/${mediaId}/1`
  return {
    episodeId: episode?.episodeId ?? null,
    mediaId,
    generation: 1,
    purpose,
    defaultQuality: '720p',
    expiresAt: new Date(expiresAtMs).toISOString(),
    posterUrl: stillAddress(shots[0] ?? ''),
    sources: QUALITIES.map((quality) => describeSource(video, quality, protocol, expiresAtMs)),
    firstFramePath: openingFrame + signedQuery(openingFrame, expiresAtMs),
    ...(isRewarded &&
      episode && { watchGrant: grantWatching(world, { episodeId: episode.episodeId, mediaId, expiresAtMs }) }),
  }
}

function describeSource(
  { mediaId, shots }: Video,
  quality: Quality,
  protocol: PlaybackSource['protocol'],
  expiresAtMs: number,
): PlaybackSource {
  const short = Number.parseInt(quality)
  // For 720p the long side is 720 * 16 / 9 = 1280, for 540p it is 960.
  const long = (short * 16) / 9
  const pieces = piecesOf(shots)
  // A single wide film among the pieces makes the whole video landscape.
  const [width, height] = pieces.some(({ film }) => isWide(film)) ? [long, short] : [short, long]
  // Adds up the real sizes; a missing piece counts as 0. With 3,000,000 bytes in 20 seconds, the
  // bitrate becomes 1,200,000.
  const bytes = pieces.reduce((sum, { film, number }) => sum + (readFilm(film, quality).pieces[number]?.length ?? 0), 0)
  const file = `/videos/${mediaId}/${quality}.${protocol === 'hls' ? 'm3u8' : 'mp4'}`
  return {
    protocol,
    width,
    height,
    quality,
    url: signMediaAddress(file, expiresAtMs),
    bitrateBps: Math.round((bytes * 8) / secondsOf(shots)),
    container: protocol === 'hls' ? 'fmp4' : 'mp4',
    videoCodec: 'avc1.4d401f',
    audioCodec: 'mp4a.40.2',
  }
}
