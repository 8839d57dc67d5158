/*
 * Checks which quality is picked from those on offer, for previews and for full episodes.
 */
import { expect, it } from 'vitest'
import { sampleEpisode } from '../../../../tests/support/episode-playback'
import { pickPlaybackSource } from './playback-source'

// The default is matched by exact spelling, so 720P finds no source and the highest, 1080p, is
// played. The quality named original has rank -1, which is not above the cap, so a preview keeps
// it.
it.each<[purpose: 'home_preview' | 'full_episode', offered: string[], usual: string, picked: string | undefined]>([
  ['home_preview', ['360p', '720p', '1080p'], '1080p', '360p'],
  ['home_preview', ['360p', '540p', '720p'], '720p', '540p'],
  ['home_preview', ['720p', '1080p'], '720p', '720p'],
  ['home_preview', ['360p', '540p'], '360p', '360p'],
  ['home_preview', ['original', '540p'], 'original', 'original'],
  ['full_episode', ['360p', '720p', '1080p'], '720p', '720p'],
  ['full_episode', ['360p', '1080p', '720p'], '720P', '1080p'],
  ['full_episode', [], '720p', undefined],
])('for a %s with %j and %s as usual, plays %s', (purpose, qualities, defaultQuality, picked) => {
  const descriptor = { ...sampleEpisode({ qualities }), purpose, defaultQuality }
  expect(pickPlaybackSource(descriptor)?.quality).toBe(picked)
})
