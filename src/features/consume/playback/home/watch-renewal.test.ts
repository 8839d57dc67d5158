/*
 * Runs a feed with one entry on fake time and checks when its watch grant is renewed, what is done
 * with each kind of answer, and when nothing is asked. The server's clock is set three minutes
 * ahead of the device's, so code that mixes up the two would renew at the wrong moment. A preview
 * lasts 90 seconds unless told otherwise, which puts the first renewal at second 30.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openHomeFeed, sampleEntry, samplePreview } from '../../../../../tests/support/home-feed'
import { forgetServerTime, monotonicNowMs, noteServerTime } from '@/platform/clock'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'

const SERVER_AHEAD_MS = 3 * 60_000
const DAY_MS = 24 * 3_600_000

// The fake clock has to be in place first, since the noted server time is derived from Date.now().
beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') })
  noteServerTime(Date.now() + SERVER_AHEAD_MS, monotonicNowMs())
})
afterEach(() => {
  forgetServerTime()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/** A preview that may be watched for so long by the server's clock. */
function grantedPreview(version: number, lifetimeMs = 90_000, token = `grant-${version}`): PlaybackDescriptor {
  // Issue time and end are both shifted by the server's lead, so lifetimeMs is what remains by the
  // server's clock.
  const watchGrant = { token, issuedAtMs: Date.now() + SERVER_AHEAD_MS }
  return { ...samplePreview('rain', version, lifetimeMs + SERVER_AHEAD_MS), watchGrant }
}

function watchRain(previewPlayback = grantedPreview(1)) {
  // The answer is built when it is asked for, so its 90 seconds begin then and not at the start of
  // the test.
  const renew = vi.fn(async (): Promise<PlaybackDescriptor | 'access-denied' | null> => grantedPreview(2))
  const opened = openHomeFeed([sampleEntry('rain', { previewPlayback })], {
    renewWatchDescriptor: renew,
  })
  opened.feed.activate(0)
  return { ...opened, renew }
}

it('renews the right to watch a minute before it ends, and goes on at the same second', async () => {
  const { video, renew } = watchRain()
  await pass(29_000)
  expect(renew).not.toHaveBeenCalled()
  expect(video.shown()).toBe('rain-1 at 29, playing')
  await pass(1800)
  expect(video.shown()).toBe('rain-2 at 30, playing')
  // The second grant was fetched at second 30 and ends at 120, so its own renewal is due at 60; at
  // 50.8 there is still just one request.
  await pass(20_000)
  expect(renew).toHaveBeenCalledOnce()
})

// Each answer fails on one count. The earlier end, for example, is second 30 + 20 = 50, while the
// running grant lasts until 90.
it.each<[string, () => PlaybackDescriptor | null]>([
  ['nothing', () => null],
  ['the old right again', () => grantedPreview(2, 90_000, 'grant-1')],
  ['an earlier end', () => grantedPreview(2, 20_000)],
  ['another version of the video', () => ({ ...grantedPreview(2), generation: 2 })],
])('plays on and asks again after 15 seconds when the server has %s', async (_name, answer) => {
  const { video, renew } = watchRain()
  // Only the first request gets the poor answer. The one at 30 + 15 = 45 seconds falls back to the
  // good one.
  renew.mockImplementationOnce(async () => answer())
  await pass(44_000)
  expect(renew).toHaveBeenCalledOnce()
  expect(video.shown()).toBe('rain-1 at 44, playing')
  await pass(1800)
  expect(video.shown()).toBe('rain-2 at 45, playing')
})

it('stops when the viewer may not watch any longer', async () => {
  const { feed, video, renew } = watchRain()
  renew.mockResolvedValue('access-denied')
  await pass(35_000)
  expect(video.shown()).toBe('nothing')
  expect(feed.getSnapshot()).toMatchObject({
    message: '当前短剧无法观看',
    canRetry: false,
    playbackRequested: false,
    descriptorState: { reasonCode: 'watch_preview_access_denied' },
  })
})

it('renews nothing that nobody watches, and a paused video as soon as it plays again', async () => {
  const { feed, renew } = watchRain()
  await pass(10_000)
  feed.togglePlayback()
  // At second 70 only 20 of the 90 are left, less than the minute of lead, so the renewal comes
  // after the shortest delay of one second.
  await pass(60_000)
  expect(renew).not.toHaveBeenCalled()
  feed.togglePlayback()
  await pass(1500)
  expect(renew).toHaveBeenCalledOnce()
})

it('leaves a feed alone that was hidden before the answer came', async () => {
  const { feed, video, renew } = watchRain()
  renew.mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    return grantedPreview(2)
  })
  // The request leaves at second 30 and is answered at 30.5; the feed is hidden in between.
  await pass(30_100)
  feed.hide()
  await pass(1000)
  expect(renew).toHaveBeenCalledOnce()
  expect(video.shown()).toBe('nothing')
})

it("never tries an address whose right has ended by the server's clock", async () => {
  // By the device's clock this preview would still have 179 seconds to go, yet a new one must be
  // asked for.
  const { server } = watchRain(grantedPreview(1, -1000))
  expect(server.asked).toEqual(['rain'])
})

it('does not take a right that lasts for months for one that ends now', async () => {
  // Sixty days are 5,184,000,000 ms, more than the 2,147,483,647 that setTimeout can take; a
  // longer delay passed on unchanged would fire almost at once.
  const { renew } = watchRain(grantedPreview(1, 60 * DAY_MS))
  await pass(30_000)
  expect(renew).not.toHaveBeenCalled()
})
