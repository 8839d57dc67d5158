/*
 * Tests what follows a preview on the home page: the countdown, the opening of the player, replay,
 * and recovery when opening fails. Each test drives a simulated feed page through the handlers of
 * its video surface and then compares the addresses opened and the position the preview was sent
 * to. Timers are fake, so nothing moves on until a test passes time itself.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEntry, samplePreview } from '../../../../../tests/support/home-feed'
import {
  feedPage,
  openFeedApp,
  openHomePage,
  type FeedApp,
  type HomePage,
} from '../../../../../tests/support/home-page'
import type { FeedContentItem } from '../../content/feed-item'
import { episodeDescriptorSource } from '../../playback/episode/episode-descriptor-source'
import type { PreviewEndMode } from './full-player'

let app: FeedApp
let page: HomePage | undefined
let endMode: PreviewEndMode

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  endMode = 'advance'
})
afterEach(() => {
  page?.close()
  app.close()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/**
 * The changes apply to entry a, the first one; b only follows it.
 */
async function openFeed(changes: Partial<FeedContentItem> = {}): Promise<HomePage> {
  app.server.pages = { '': feedPage([sampleEntry('a', changes), 'b']) }
  // The mode is read through a function, so a test can change it while the page is open.
  page = openHomePage({}, { previewEndMode: () => endMode })
  await pass(1000)
  return page
}

/** What the video tells while it plays. */
async function playTo(currentTime: number, { feed }: HomePage): Promise<void> {
  const handlers = feed.playback.surface.value?.handlers
  // Ready is reported only while the player prepares; a second call in the same test goes straight
  // on to playing.
  if (feed.playback.snapshot.value.player.state === 'preparing') handlers?.ready()
  handlers?.play()
  handlers?.timeUpdate({ detail: { currentTime, duration: 60, bufferedUntil: 60 } })
  await pass(250)
}
async function end(home: HomePage): Promise<void> {
  await playTo(60, home)
  home.feed.playback.surface.value?.handlers.ended()
  await pass(100)
}
/** Where the preview was told to begin anew. */
const restartOf = ({ feed }: HomePage) => feed.playback.command.value?.positionSeconds
/**
 * The argument also carries the rest of the query, as in "e2&source=home-feed".
 */
const playerUrl = (query: string) => `/pages/consume/player?releaseId=a&episodeId=${query}`

it.each<[string, Partial<FeedContentItem>, string | null, string | undefined]>([
  ['the next episode', { nextEpisodeId: 'e2' }, '2s后播放下一集', playerUrl('e2&source=home-feed')],
  [
    'the episode where the preview left it',
    { resumeEpisodePositionMs: 9000, nextEpisodeId: 'e2' },
    '2s后继续播放',
    playerUrl('a-episode&source=home-feed&resumePositionMs=9000'),
  ],
  ['nothing more', {}, null, undefined],
])('goes on after a preview with %s', async (_name, changes, countdown, url) => {
  const home = await openFeed(changes)
  // With a length of 60 seconds, 56.5 leaves 3.5 and shows no countdown yet, while 58.4 leaves 1.6
  // and reads as 2s.
  await playTo(56.5, home)
  expect(home.feed.previewCountdown.value).toBeNull()
  await playTo(58.4, home)
  expect(home.feed.previewCountdown.value).toBe(countdown)
  await end(home)
  expect(app.opened).toEqual(url ? [url] : [])
})

it.each<PreviewEndMode>(['blocked', 'replay'])('opens nothing by itself while the page says "%s"', async (mode) => {
  const home = await openFeed({ nextEpisodeId: 'e2' })
  endMode = mode
  await playTo(58, home)
  expect(home.feed.previewCountdown.value).toBeNull()
  await end(home)
  // Replay sends the preview to 0; blocked gives no position at all.
  expect([app.opened, restartOf(home)]).toEqual([[], mode === 'replay' ? 0 : undefined])
})

it('shows the last seconds again that have ended behind a sheet, and then the next episode', async () => {
  const home = await openFeed({ nextEpisodeId: 'e2' })
  endMode = 'blocked'
  await end(home)
  endMode = 'advance'
  home.feed.playback.goOnAfterEnd()
  await pass(100)
  // 55 is five seconds before the end of the 60 second preview. The next episode opens only when
  // these have ended too.
  expect([app.opened, restartOf(home)]).toEqual([[], 55])
  await end(home)
  expect(app.opened).toEqual([playerUrl('e2&source=home-feed')])
})

it('plays again after a look at the page that a sheet has led to', async () => {
  const home = await openFeed({ nextEpisodeId: 'e2' })
  endMode = 'blocked'
  await end(home)
  home.hide()
  home.show()
  await pass(100)
  expect(home.feed.playback.snapshot.value.playbackRequested).toBe(true)
})

it('opens one player for two quick taps, and another one once the viewer is back', async () => {
  const home = await openFeed()
  const { publicContentCard: card } = sampleEntry('a')
  void home.feed.watchFull(card, 'e1')
  void home.feed.watchFull(card, 'e1')
  // The successful opening still blocks further ones here, until the page is hidden and shown
  // again.
  expect(app.opened).toEqual([playerUrl('e1&source=home-feed')])
  home.hide()
  home.show()
  // A novel goes to its detail page without blocking, so the next call can open a player right
  // away.
  void home.feed.watchFull({ ...card, contentKind: 'novel' }, 'e1')
  void home.feed.watchFull(card, 'e1', true)
  expect(app.opened.slice(1)).toEqual([
    '/pages/consume/novel-detail?releaseId=a',
    playerUrl('e1&source=home-feed&landscape=1'),
  ])
})

it.each([
  ['could not be opened', 'failed', '暂时无法打开完整剧，请重试'],
  ['was refused in favour of another page', 'intercepted', undefined],
] as const)('plays the preview again when the player %s', async (_name, reason, toast) => {
  const home = await openFeed({ nextEpisodeId: 'e2' })
  app.navigation.outcome = { ok: false, reason }
  await end(home)
  // Both reasons restart the preview from 0, but only a real failure tells the viewer.
  expect([app.toast(), restartOf(home)]).toEqual([toast, 0])
  app.navigation.outcome = { ok: true }
  // Works without hiding the page, since a failed opening gives up its block. The list counts the
  // failed attempt as well.
  void home.feed.watchFull(sampleEntry('a').publicContentCard, 'e2')
  expect(app.opened).toHaveLength(2)
})

it('has the episode ready when a steady preview is tapped, and the player takes what is there', async () => {
  const preview = samplePreview('a')
  const sources = preview.sources.map((source) => ({ ...source, protocol: 'hls' }))
  app.server.answers['GET /api/v1/releases/a/episodes/a-episode/playback-descriptor'] = () => {
    return { data: { ...preview, sources, purpose: 'full_episode' } }
  }
  const home = await openFeed()
  await playTo(3, home)
  // Together with the 250 ms inside playTo this makes 650 ms without a request; the next 100 ms
  // bring it.
  await pass(400)
  const asked = () => app.server.calls.filter(({ path }) => path.endsWith('/playback-descriptor')).length
  expect(asked()).toBe(0)
  await pass(100)
  expect(asked()).toBe(1)
  void home.feed.watchFull(sampleEntry('a').publicContentCard, 'a-episode')
  home.hide()
  // Taken after the home page is hidden, as the player would do it. The count stays at 1, so the
  // prepared answer is used instead of a second request.
  const episode = episodeDescriptorSource.take('a', 'a-episode')
  await pass(1000)
  expect([(await episode?.descriptor)?.ok, asked()]).toEqual([true, 1])
})
