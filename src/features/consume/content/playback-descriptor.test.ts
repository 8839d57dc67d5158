/*
 * Checks which playback descriptors the decoder accepts, which message it gives for a broken one,
 * and which optional extras it drops in silence. Every case starts from a sample episode or
 * preview and overrides a few fields, so the message points at the changed part.
 */
import { expect, it } from 'vitest'
import { sampleEpisode } from '../../../../tests/support/episode-playback'
import { samplePreview } from '../../../../tests/support/home-feed'
import { decodeHomePreviewDescriptor, decodePlaybackDescriptor } from './playback-descriptor'

const episode = sampleEpisode()
const [source] = episode.sources
const decodeEpisode = (value: unknown) => decodePlaybackDescriptor(value, 'full_episode', ['hls'])
/**
 * Leaves exactly one source. With no other quality to fall back on, that source's own error is the
 * one that reaches the test.
 */
const withSource = (changes: object) => ({ ...episode, sources: [{ ...source, ...changes }] })

it('reads episodes, and previews that belong to none', () => {
  expect(decodeEpisode(episode)).toEqual(episode)
  const preview = { ...samplePreview('rain'), episodeId: null }
  // An empty episode id is read like a missing one and comes out as null, which only previews may
  // have.
  expect(decodeHomePreviewDescriptor({ ...preview, episodeId: '' })).toEqual(preview)
})

// The order of the checks decides the message. An episode id of one space isn't missing, so it
// fails as text, and the plain http source with width 0 is refused for its transport before its
// width is read. "720p" fails because no source was left out that could explain its absence.
it.each<[unknown, string]>([
  [null, 'invalid descriptor'],
  [{ ...episode, episodeId: null }, 'invalid episodeId'],
  [{ ...episode, episodeId: ' ' }, 'episodeId must be a non-empty string'],
  [{ ...episode, generation: 0 }, 'generation must be a positive integer'],
  [{ ...episode, purpose: 'home_preview' }, 'invalid purpose'],
  [{ ...episode, expiresAt: '2026-12-01T08:00:00' }, 'invalid expiry'],
  [{ ...episode, posterUrl: undefined }, 'invalid poster'],
  [{ ...episode, sources: [] }, 'invalid sources'],
  [{ ...episode, defaultQuality: '720p' }, 'invalid default quality'],
  [{ ...episode, sources: [null] }, 'invalid source'],
  [withSource({ protocol: 'mp4' }), 'invalid source transport'],
  [withSource({ url: 'http://media.tavlo.test/rain.m3u8', width: 0 }), 'invalid source transport'],
  [withSource({ url: 'https://media.tavlo.test:8443/rain.m3u8' }), 'invalid source transport'],
  [withSource({ width: 0 }), 'width must be a positive integer'],
  [withSource({ audioCodec: undefined }), 'invalid audio codec'],
])('refuses the episode %o', (value, message) => {
  expect(() => decodeEpisode(value)).toThrow(message)
})

const signature = 'a'.repeat(64)
const framePath = `/api/v1/media/opening-frames/rain_1/0?until=1764576000&sig=${signature}`

// Just inside and just outside each limit: a frame number with a leading zero, a token of 2048 or
// 2049 characters, and a time of 2 ** 53, which is no safe integer. A refused extra vanishes,
// while the episode itself still decodes.
it.each([
  [{ firstFramePath: framePath }, true],
  [{ firstFramePath: framePath.replace('/0?', '/01?') }, false],
  [{ firstFramePath: `${framePath}&next=1` }, false],
  [{ firstFramePath: `https://elsewhere.test${framePath}` }, false],
  [{ watchGrant: { token: 'x'.repeat(2048), issuedAtMs: 1 } }, true],
  [{ watchGrant: { token: 'x'.repeat(2049), issuedAtMs: 1 } }, false],
  [{ watchGrant: { token: 'x', issuedAtMs: 2 ** 53 } }, false],
])('keeps an extra only in its exact form: %o', (extra, isKept) => {
  expect(decodeEpisode({ ...episode, ...extra })).toEqual({ ...episode, ...(isKept && extra) })
})
