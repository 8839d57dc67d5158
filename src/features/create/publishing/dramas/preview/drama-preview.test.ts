/*
 * Runs the preview request against the test app's server and checks which address, if any, comes
 * out of it. A case lays its changes over one complete, playable lease, so that the fields it
 * names are what decides the outcome.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openFeedApp, type FeedApp } from '../../../../../../tests/support/home-page'
import { fetchDramaEpisodePreview } from './drama-preview'

let app: FeedApp
beforeEach(() => {
  app = openFeedApp()
  app.server.latencyMs = 0
  app.signIn('lin')
})
afterEach(() => app.close())

const [hls, mp4] = [
  { protocol: 'hls', url: 'https://media.test/a.m3u8' },
  { protocol: 'mp4', url: 'https://media.test/a.mp4' },
]
const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString()

it.each<[string, object, string | undefined]>([
  ['the file before the stream', { sources: [hls, mp4] }, mp4.url],
  ['the stream', { sources: [{ ...mp4, url: 'http://media.test/a.mp4' }, hls] }, hls.url],
  ['nothing from an address with a blank', { sources: [{ ...mp4, url: 'https://media.test/a b.mp4' }] }, undefined],
  ['nothing of another episode', { episodeId: 'e2' }, undefined],
  ['what has just come, though it seems to have ended', { expiresAt: inSeconds(-600) }, mp4.url],
  ['nothing without a version', { generation: 0 }, undefined],
])('plays %s', async (_case, changes, sourceUrl) => {
  // The ids match those asked for below; the case with 'e2' breaks that match and must get
  // nothing.
  const lease = { assetId: 'd1', episodeId: 'e1', mediaId: 'm1', generation: 1, expiresAt: inSeconds(300) }
  app.server.answers['GET /api/v1/dramas/d1/episodes/e1/preview'] = () => ({
    data: { ...lease, sources: [mp4], ...changes },
  })
  const preview = await fetchDramaEpisodePreview('d1', 'e1')
  // A refusal carries no address, so it is compared as undefined.
  expect(preview.ok ? preview.data.sourceUrl : undefined).toBe(sourceUrl)
})
