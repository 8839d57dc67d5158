/*
 * Checks the developer switch that replaces the first page by the video probe, with fake timers
 * and a page that fails to load once. It follows the retry, the splash screen and the startup
 * gate.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { BUILD_SETTINGS } from '@/lib/build-settings'
import { startPageHost, topPage } from '@/platform/page-host'
import { getSplashCloser } from './app-bootstrap/splash-closer'
import { runLaunchOverride } from './launch-override'

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(BUILD_SETTINGS, { LUMO_DIAGNOSTICS: '1', LUMO_STAGE0_AUTORUN: '1' })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  Object.assign(BUILD_SETTINGS, { LUMO_DIAGNOSTICS: '', LUMO_STAGE0_AUTORUN: '' })
})

it('opens the probe instead of the first page, and then uncovers it', async () => {
  const uncover = vi.spyOn(getSplashCloser(), 'afterFirstNavigation').mockReturnValue()
  // The first load fails and later ones succeed, so a second try is needed.
  const load = vi.fn(async () => ({ default: {} })).mockRejectedValueOnce(new Error('not there yet'))
  startPageHost({ pages: (route) => (route.includes('probe') ? load : async () => ({ default: {} })), hooks: {} })
  const opened = runLaunchOverride()
  await vi.advanceTimersByTimeAsync(1000)
  // After the delay of 1000 ms one try has failed, and the splash must still cover the home page.
  expect([load.mock.calls.length, uncover.mock.calls.length]).toEqual([1, 0])
  // The pause before the next try is 500 ms, so the second load comes at 1500 ms.
  await vi.advanceTimersByTimeAsync(500)
  await opened
  expect(topPage()?.fullPath).toContain('video-player-probe?source=adb-stage0')
  expect([load.mock.calls.length, uncover.mock.calls.length, getStartupGate().isPending()]).toEqual([2, 1, false])
})
