/*
 * Poses phones through the shell object on the window and checks how the platform, the measures
 * and the wish for less motion are read from them. Odd, missing or failing answers must end in a
 * plain default instead of an exception.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { readSafeAreaBottom, readSafeInsets, readStatusBarHeight } from './safe-areas'
import type { SystemInformation } from './shell'
import { detectAppPlatform, prefersReducedMotion } from './system-info'

function posePhone(read: () => SystemInformation): void {
  window.tavloShell = { ready: Promise.resolve(), modules: { system: { read } } }
}

// Without this, the posed shell would still be there for the next case.
afterEach(() => delete window.tavloShell)

// Capitals and spaces around a word don't matter, and HarmonyOS wins over a platform that says
// android.
it.each([
  [{ family: 'app-harmony' }, 'harmonyos'],
  [{ family: ' App ', osName: 'HarmonyOS', platform: 'android' }, 'harmonyos'],
  [{ family: 'app', platform: 'Android' }, 'android'],
  [{ family: 'app', osName: 'ios' }, 'ios'],
  [{ family: 'app', osName: 'symbian' }, 'none'],
  [{ family: 'web', platform: 'ios' }, 'none'],
  [undefined, 'none'],
])('takes %j for %s', (system, platform) => {
  expect(detectAppPlatform(system)).toBe(platform)
})

it('never lets a phone without usable measures break a layout', () => {
  // Negative, not a number, and a missing right side: three ways to end at 0, while the usable top
  // of 20 is kept.
  posePhone(() => ({ statusBarHeight: -4, safeAreaInsets: { top: 20, bottom: Number.NaN } }))
  expect([readStatusBarHeight(), readSafeAreaBottom(), readSafeInsets()]).toEqual([0, 0, { top: 20, right: 0 }])
  posePhone(() => {
    throw new Error('not ready')
  })
  expect([readStatusBarHeight(), readSafeAreaBottom(), readSafeInsets()]).toEqual([0, 0, { top: 0, right: 0 }])
})

it('takes a phone that cannot be asked for one that moves as usual', () => {
  vi.stubGlobal('matchMedia', () => {
    throw new Error('no media queries here')
  })
  expect(prefersReducedMotion()).toBe(false)
  vi.unstubAllGlobals()
})
