import type { PlaybackDescriptor, PlaybackSource } from '../content/playback-descriptor'

/** The quality steps from low to high. */
export const QUALITY_LADDER: readonly string[] = ['360p', '540p', '720p', '1080p']

/** Phones show no difference above it, and it starts sooner. */
export const QUALITY_CAP = QUALITY_LADDER.indexOf('540p')

/** -1 for a quality that is not on the ladder. */
export const qualityRank = ({ quality }: PlaybackSource): number => QUALITY_LADDER.indexOf(quality.toLowerCase())

/** The source to play: the default one, unless a preview's default is above the cap and a lower one is offered. */
export function pickPlaybackSource(descriptor: PlaybackDescriptor): PlaybackSource | undefined {
  const { sources, defaultQuality, purpose } = descriptor
  const usual = sources.find(({ quality }) => quality === defaultQuality)
  if (purpose !== 'home_preview') return usual ?? highestRanked(sources)
  if (usual && qualityRank(usual) <= QUALITY_CAP) return usual
  const isWithinCap = (source: PlaybackSource): boolean => {
    const rank = qualityRank(source)
    return rank >= 0 && rank <= QUALITY_CAP
  }
  return highestRanked(sources.filter(isWithinCap)) ?? usual ?? highestRanked(sources)
}

/** The first one among equals. */
function highestRanked(sources: readonly PlaybackSource[]): PlaybackSource | undefined {
  return sources.reduce<PlaybackSource | undefined>(
    (best, source) => (best && qualityRank(best) >= qualityRank(source) ? best : source),
    undefined,
  )
}
