import type { PlaybackDescriptor, PlaybackSource } from '../../content/playback-descriptor'
import type { PlaybackNetwork } from '../playback-eligibility'
import { QUALITY_CAP, qualityRank } from '../playback-source'

export type ConnectionClass = 'wifi' | 'cellular' | 'unknown'

export function connectionClassOf(networkType: string): ConnectionClass {
  if (['wifi', 'ethernet'].includes(networkType)) return 'wifi'
  return ['2g', '3g', '4g', '5g'].includes(networkType) ? 'cellular' : 'unknown'
}

export interface EpisodeSourceChoice {
  network: PlaybackNetwork
  preferredQuality?: string
  /** Every connection has the same cap today. */
  connection?: ConnectionClass
}

/** The source to play a full episode from: within the cap if there is one. */
export function selectEpisodeSource(
  descriptor: PlaybackDescriptor,
  { network, preferredQuality }: EpisodeSourceChoice,
): PlaybackSource | undefined {
  if (network === 'offline') return undefined
  const candidates = episodeSourcesOf(descriptor)
  const allowed = candidates.filter((source) => qualityRank(source) <= QUALITY_CAP)
  const withQuality = (quality: string | undefined) => (source: PlaybackSource) => source.quality === quality
  return (
    allowed.find(withQuality(preferredQuality)) ??
    allowed.find(withQuality(descriptor.defaultQuality)) ??
    bestOf(allowed) ??
    candidates.find(withQuality(descriptor.defaultQuality)) ??
    bestOf(candidates)
  )
}

/** One step down from a source that can't keep up, or nothing when it is the lowest. */
export function nextLowerSource(descriptor: PlaybackDescriptor, current: PlaybackSource): PlaybackSource | undefined {
  return bestOf(episodeSourcesOf(descriptor).filter((source) => qualityRank(source) < qualityRank(current)))
}

function episodeSourcesOf({ purpose, sources }: PlaybackDescriptor): PlaybackSource[] {
  if (purpose !== 'full_episode') return []
  return sources.filter((source) => source.protocol === 'hls' && qualityRank(source) >= 0)
}

/** The highest step, there the highest bit rate, and the first one among equals. */
function bestOf(sources: readonly PlaybackSource[]): PlaybackSource | undefined {
  return sources.reduce<PlaybackSource | undefined>((best, source) => {
    if (!best) return source
    const difference = qualityRank(source) - qualityRank(best) || source.bitrateBps - best.bitrateBps
    return difference > 0 ? source : best
  }, undefined)
}
