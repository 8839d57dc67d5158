/*
 * Pins down which source an episode plays from and what builds on that choice: the step down, the
 * prepare task, the retry decision and the connection class. Most cases get their descriptor from
 * offering, which turns short strings into sources, so a table row reads as offers, wish and
 * outcome.
 */
import { expect, it } from 'vitest'
import { sampleEpisode } from '../../../../../tests/support/episode-playback'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { isRetryablePlaybackError } from './episode-descriptor-source'
import { buildEpisodePrepareTask } from './episode-prepare-task'
import { connectionClassOf, nextLowerSource, selectEpisodeSource } from './episode-source'

/** Offers sources written like "540p" or "540p@1200"; the first one is the default. */
function offering(...offers: string[]): PlaybackDescriptor {
  // The bit rate is cut off here and put back by index below, so the sources must keep the order
  // of the offers. A plain "540p" ends up with 800.
  const episode = sampleEpisode({ qualities: offers.map((offer) => offer.replace(/@.*/, '')) })
  const sources = episode.sources.map((source, index) => ({
    ...source,
    bitrateBps: Number(offers[index]?.split('@')[1] ?? 800),
  }))
  return { ...episode, sources }
}

// The third row wishes for 720p, which lies above the cap, and so falls back to the default 360p.
// "540P" matches nothing because qualities are compared exactly. With only 720p and 1080p nothing
// is within the cap, and the default wins all the same. "4k" has no rank and is dropped before any
// choice.
it.each<[string[], string | undefined, string]>([
  [['540p', '360p'], undefined, '540p@800'],
  [['540p', '360p'], '360p', '360p@800'],
  [['360p', '720p'], '720p', '360p@800'],
  [['360p', '540p'], '540P', '360p@800'],
  [['1080p', '360p', '540p@800', '540p@1200', '540p@1200'], undefined, '540p@1200'],
  [['720p', '1080p'], undefined, '720p@800'],
  [['4k', '720p', '1080p'], undefined, '1080p@800'],
  [['4k'], undefined, 'none'],
])('plays of %j, when %s is wished for, %s', (offers, preferredQuality, expected) => {
  const source = selectEpisodeSource(offering(...offers), { network: 'weak', preferredQuality })
  expect(source ? `${source.quality}@${source.bitrateBps}` : 'none').toBe(expected)
})

it('steps down to the best of the next lower step, and never up', () => {
  const episode = offering('720p', '360p', '540p@800', '540p@1200')
  const [top, lowest] = episode.sources
  expect(top && nextLowerSource(episode, top)?.bitrateBps).toBe(1200)
  expect(lowest && nextLowerSource(episode, lowest)).toBeUndefined()
})

it('plays no episode offline, from a preview or from a plain file', () => {
  const episode = sampleEpisode()
  const files = episode.sources.map((source) => ({ ...source, protocol: 'mp4' as const }))
  expect(selectEpisodeSource(episode, { network: 'offline' })).toBeUndefined()
  expect(selectEpisodeSource({ ...episode, purpose: 'home_preview' }, { network: 'online' })).toBeUndefined()
  // Here the purpose and network are fine, and the protocol alone leaves no candidate: the choice
  // takes hls sources only.
  expect(buildEpisodePrepareTask({ ...episode, sources: files }, Date.now(), 'wifi')).toBeUndefined()
})

it('prepares an episode no longer than its address lasts', () => {
  const episode = sampleEpisode({ qualities: ['720p', '540p'] })
  const endMs = Date.parse(episode.expiresAt)
  // The default 720p is above the cap, so the task carries the 540p address.
  const task = buildEpisodePrepareTask(episode, endMs + 5000, 'cellular')
  expect(task).toEqual({
    feedItemId: 'rain',
    mediaId: 'rain',
    generation: 1,
    sourceUrl: 'https://media.tavlo.test/rain-540p-1.m3u8',
    frameExpiresAtMs: endMs,
    expiresAtMs: endMs,
    preloadTime: 2,
    prepareTimeoutMs: 5000,
  })
  expect(buildEpisodePrepareTask(episode, endMs - 5000, 'wifi')?.expiresAtMs).toBe(endMs - 5000)
})

// In these rows a status outweighs the kind: a network error is retried without one, but not with
// 404.
it.each([
  ['network', null, true],
  ['timeout', null, true],
  ['decode', null, false],
  ['network', 404, false],
  ['validation_error', 429, true],
  ['unknown_error', 503, true],
])('asks again after "%s" with status %s: %s', (kind, status, expected) => {
  expect(isRetryablePlaybackError({ kind, status })).toBe(expected)
})

it.each([
  ['ethernet', 'wifi'],
  ['2g', 'cellular'],
  ['none', 'unknown'],
])('takes the network "%s" for %s', (networkType, expected) => {
  expect(connectionClassOf(networkType)).toBe(expected)
})
