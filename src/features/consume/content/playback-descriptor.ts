import { parseAbsoluteUrl } from '@/lib/absolute-url'
import { isZonedInstant } from '@/lib/date-time'
import { isHttpUrl } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { isFilled } from '@/lib/text-values'
import { endOnArrival } from '@/platform/arrival'
import { isMissing, isWholeNumber, readPositive, readText } from './field-checks'

export type PlaybackPurpose = 'home_preview' | 'full_episode'
export type PlaybackProtocol = 'mp4' | 'hls'

/** One rendition of a video. */
export interface PlaybackSource {
  protocol: PlaybackProtocol
  url: string
  width: number
  height: number
  bitrateBps: number
  /** The quality step, such as "540p". */
  quality: string
  container: string
  videoCodec: string
  audioCodec: string | null
}

/** Lets a preview be watched, and is shown again when it is renewed. */
export interface WatchGrant {
  token: string
  issuedAtMs: number
}

/** What a player needs to start. Its addresses are signed and end. */
export interface PlaybackDescriptor {
  /** Null only for previews that belong to no episode. */
  episodeId: string | null
  mediaId: string
  generation: number
  purpose: PlaybackPurpose
  defaultQuality: string
  expiresAt: string
  posterUrl: string | null
  sources: PlaybackSource[]
  watchGrant?: WatchGrant
  /** Where the server offers the opening picture. */
  firstFramePath?: string
}

/** The descriptor as a whole can't be used. A broken field of it is a `FeedItemDecodeError`. */
export class PlaybackDescriptorDecodeError extends Error {}

const FIRST_FRAME_PATH = /^\/api\/v1\/media\/opening-frames\/[\w-]+\/(?:0|[1-9]\d*)\?until=\d+&sig=[\da-f]{64}$/
const MAX_GRANT_LENGTH = 2048

export function decodePlaybackSource(value: unknown, protocols: readonly PlaybackProtocol[]): PlaybackSource {
  if (!isObjectRecord(value)) throw new PlaybackDescriptorDecodeError('invalid source')
  const protocol = protocols.find((allowed) => allowed === value.protocol)
  const { url, audioCodec } = value
  if (!protocol || typeof url !== 'string' || parseAbsoluteUrl(url)?.scheme !== 'https') {
    throw new PlaybackDescriptorDecodeError('invalid source transport')
  }
  const source = {
    protocol,
    url,
    width: readPositive(value, 'width'),
    height: readPositive(value, 'height'),
    bitrateBps: readPositive(value, 'bitrateBps'),
    quality: readText(value, 'quality'),
    container: readText(value, 'container'),
    videoCodec: readText(value, 'videoCodec'),
  }
  if (audioCodec !== null && !isFilled(audioCodec)) throw new PlaybackDescriptorDecodeError('invalid audio codec')
  return { ...source, audioCodec }
}

/** A quality that only newer versions can read is left out, as long as there is another one. */
function readSources(values: readonly unknown[], protocols: readonly PlaybackProtocol[]): PlaybackSource[] {
  const failures: unknown[] = []
  const sources = values.flatMap((value) => {
    try {
      return decodePlaybackSource(value, protocols)
    } catch (error) {
      failures.push(error)
      return []
    }
  })
  if (sources.length === 0) throw failures[0]
  return sources
}

export function decodePlaybackDescriptor(
  value: unknown,
  purpose: PlaybackPurpose,
  protocols: readonly PlaybackProtocol[],
): PlaybackDescriptor {
  const invalid = (what: string): Error => new PlaybackDescriptorDecodeError(`invalid ${what}`)
  if (!isObjectRecord(value)) throw invalid('descriptor')
  const hasEpisode = !isMissing(value.episodeId) && value.episodeId !== ''
  const episodeId = hasEpisode ? readText(value, 'episodeId') : null
  if (!episodeId && purpose !== 'home_preview') throw invalid('episodeId')
  const mediaId = readText(value, 'mediaId')
  const generation = readPositive(value, 'generation')
  if (value.purpose !== purpose) throw invalid('purpose')
  const usualQuality = readText(value, 'defaultQuality')
  const { expiresAt, posterUrl } = value
  if (!isZonedInstant(expiresAt)) throw invalid('expiry')
  if (posterUrl !== null && !isHttpUrl(posterUrl)) throw invalid('poster')
  if (!Array.isArray(value.sources) || value.sources.length === 0) throw invalid('sources')
  const sources = readSources(value.sources, protocols)
  const usual = sources.find(({ quality }) => quality === usualQuality)
  const { quality: defaultQuality } = usual ?? sources[0] ?? {}
  if (!defaultQuality || (!usual && sources.length === value.sources.length)) throw invalid('default quality')
  const watchGrant = watchGrantOf(value.watchGrant)
  const { firstFramePath } = value
  return {
    episodeId,
    mediaId,
    generation,
    purpose,
    defaultQuality,
    expiresAt,
    posterUrl,
    sources,
    ...(watchGrant && { watchGrant }),
    ...(typeof firstFramePath === 'string' && FIRST_FRAME_PATH.test(firstFramePath) && { firstFramePath }),
  }
}

export function decodeHomePreviewDescriptor(value: unknown): PlaybackDescriptor {
  return decodePlaybackDescriptor(value, 'home_preview', ['mp4', 'hls'])
}

/** So long before its end a film's address is fetched anew. */
export const RENEWAL_LEAD_MS = 60_000

/** Not for what the phone has stored. */
export const justArrived = (descriptor: PlaybackDescriptor): PlaybackDescriptor => ({
  ...descriptor,
  expiresAt: endOnArrival(descriptor.expiresAt, RENEWAL_LEAD_MS),
})

/** A grant that can't be used only costs what it would have allowed. */
function watchGrantOf(value: unknown): WatchGrant | undefined {
  if (!isObjectRecord(value)) return undefined
  const { token, issuedAtMs } = value
  if (typeof token !== 'string' || !token || token.length > MAX_GRANT_LENGTH) return undefined
  return isWholeNumber(issuedAtMs, 1) && Number.isSafeInteger(issuedAtMs) ? { token, issuedAtMs } : undefined
}
