/*
 * Checks how the player page takes over the native player that the feed has warmed up. The page
 * shows it as long as it holds the same video, and drops it once something ends that. Each test
 * poses the native player, warms an episode up and opens the page with the token from the warmup.
 * The clock is faked, so timers run only when a test moves it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { poseEntryPlayer } from '../../../../../tests/support/entry-player'
import { lastOrder, sampleEpisode } from '../../../../../tests/support/episode-playback'
import type { FeedApp } from '../../../../../tests/support/home-page'
import { closePageSetups } from '../../../../../tests/support/page-setup'
import { openPlayerApp, openPlayerPage, type PlayerPage } from '../../../../../tests/support/player-page'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { offerEntryWarmup, startEntryVideoWarmup } from '../../playback/entry-video/entry-warmup'
import { episodeDescriptorSource } from '../../playback/episode/episode-descriptor-source'

let app: FeedApp

beforeEach(() => {
  vi.useFakeTimers()
  app = openPlayerApp()
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

/** The feed's native player has the episode ready. Gives its token. */
async function warmUp(descriptor: PlaybackDescriptor): Promise<string> {
  const identity = { feedItemId: 'feed-rain', releaseId: 'rain', episodeId: 'e3' }
  const prepared = episodeDescriptorSource.prepare('rain', 'e3')
  // Only this copy gets the given descriptor, already resolved; the prepared object keeps its own.
  // That lets a test warm up another version than the page will receive.
  await startEntryVideoWarmup(identity, { ...prepared, descriptor: Promise.resolve({ ok: true, data: descriptor }) })
  return offerEntryWarmup(identity) ?? ''
}

it.each<[string, (page: PlayerPage) => unknown]>([
  ['the next episode is opened', ({ player }) => player.swipeTo('e4')],
  ['the page is left', closePageSetups],
  [
    'the network is too slow for it',
    async ({ player, watch }) => {
      await watch(3)
      player.playback.surface.value?.handlers.waiting(3)
      await pass(1600)
    },
  ],
  ['it gives up itself', ({ player }) => player.replaceEntryVideo(player.playback.surface.value?.surfaceId ?? '', 3)],
])("shows the feed's native player until %s", async (_name, end) => {
  const native = poseEntryPlayer()
  // Not awaited yet: the fake clock stands still until the next line moves it, so a timer inside
  // the warmup could not fire before.
  const entryVideo = warmUp(sampleEpisode({ name: 'e3' }))
  await pass()
  const page = await openPlayerPage({ source: 'home-feed', entryVideo: await entryVideo })
  expect([page.player.entryVideo.value?.sourceUrl, native.dropped]).toEqual([
    page.player.playback.surface.value?.sourceUrl,
    [],
  ])
  await end(page)
  // The list holds the token exactly once, so the native player was ended and not ended twice.
  expect([page.player.entryVideo.value, native.dropped]).toEqual([null, [await entryVideo]])
})

it("ends the feed's native player when it holds another video", async () => {
  const native = poseEntryPlayer()
  // Version 2 differs from what the page gets for the same episode, so the page must end the
  // warmed player and play on its own surface.
  const entryVideo = warmUp(sampleEpisode({ name: 'e3', version: 2 }))
  await pass()
  const { player } = await openPlayerPage({ source: 'home-feed', entryVideo: await entryVideo })
  expect([player.entryVideo.value, native.dropped]).toEqual([null, [await entryVideo]])
  expect(lastOrder(player.playback)).toBe('e3-540p-1: play')
})
