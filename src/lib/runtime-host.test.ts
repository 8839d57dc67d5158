/*
 * Checks how the build and the browser's own description together decide platform, host and
 * whether secrets can be kept.
 */
import { expect, it } from 'vitest'
import { describeRuntimeHost } from './runtime-host'

// The first two rows name both systems, and the build decides which one wins. Others carry
// "Safari" beside a second name that must outrank it.
it.each([
  ['app', 'Mozilla (Linux; Android 15; iPhone)', 'android', 'app'],
  ['h5', 'Mozilla (Linux; Android 15; iPhone) Chrome/140', 'ios', 'browser'],
  ['h5', 'Mozilla (iPad) Version/18 Safari/605', 'ios', 'safari'],
  ['h5', 'Mozilla (iPhone) CriOS/140 Safari/605', 'ios', 'browser'],
  ['h5', 'Mozilla (iPhone) Safari/605 MicroMessenger/8', 'ios', 'wechat'],
  ['h5', 'Mozilla (Windows NT 10.0) Chrome/140 Safari/537', 'h5', 'browser'],
])('in the %s build, %s runs on %s in %s', (runtimePlatform, userAgent, platform, host) => {
  const input = { runtimePlatform, userAgent, networkOnline: true, secureStorageAdapter: 'memory' as const }
  expect(describeRuntimeHost(input)).toMatchObject({ platform, host, secureStorageReady: false })
})

// Only the phone build together with the keychain adapter gives true; either one alone doesn't.
it.each([
  ['app', 'keychain-keystore', true],
  ['app', 'memory', false],
  ['h5', 'keychain-keystore', false],
] as const)('in the %s build with "%s", can keep a secret: %s', (runtimePlatform, secureStorageAdapter, expected) => {
  const input = { runtimePlatform, userAgent: '', networkOnline: true, secureStorageAdapter }
  expect(describeRuntimeHost(input).secureStorageReady).toBe(expected)
})
