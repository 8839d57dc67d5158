/*
 * Plays one episode through its first picture, a stall and a step down in quality, then reads the
 * diagnostic lines back from the console. Fake timers drive the clock as well, so the durations in
 * the lines are exact numbers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  openEpisodePlayer,
  playAt,
  sampleEpisode,
  showFirstPicture,
} from '../../../../../tests/support/episode-playback'
import { BUILD_SETTINGS } from '@/lib/build-settings'

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') })
  Object.assign(BUILD_SETTINGS, { LUMO_DIAGNOSTICS: '1' })
})
afterEach(() => {
  Object.assign(BUILD_SETTINGS, { LUMO_DIAGNOSTICS: '' })
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

it('writes down how the video did, in builds that are made to be measured', async () => {
  const written = vi.spyOn(console, 'info').mockReturnValue()
  const playback = openEpisodePlayer()
  // The tap lies 300 ms back and the picture comes 100 ms later, hence 400 ms from tap to picture
  // and 100 ms of wall time.
  playback.markLoading({ homeEntryTapAt: Date.now() - 300 })
  playback.bindDescriptor(sampleEpisode())
  await pass(100)
  playAt(playback, 20)
  showFirstPicture(playback)
  expect(playback.visibleFrameGeneration.value).toBe(1)
  await pass(250)
  playback.surface.value?.handlers.waiting()
  // This is just long enough for the buffering timer to fire and bind 360p.
  await pass(1500)
  const events = written.mock.calls.map(([line]) =>
    JSON.parse(/^LUMO_EPISODE_VIDEO (.*) at features/.exec(line)?.[1] ?? ''),
  )
  // Extra fields are ignored, but the number and order of the events must match.
  expect(events).toMatchObject([
    { type: 'bind', quality: '540p' },
    { type: 'first-frame', generation: 1 },
    { type: 'ttff-breakdown', homeEntryFirstFrameMs: 400, wallTotalMs: 100, quality: '540p' },
    { type: 'stall-start', positionSeconds: 20, bufferAheadSeconds: 5, selectedQuality: '540p' },
    { type: 'quality-downgrade', fromQuality: '540p', toQuality: '360p', positionSeconds: 20 },
    { type: 'stall-end', stallDurationMs: 1500, reason: 'quality-downgrade' },
    { type: 'bind', quality: '360p' },
  ])
})
