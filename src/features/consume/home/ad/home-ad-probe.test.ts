/*
 * Checks that the probe is on only when build, platform and service address all fit, by changing
 * one condition at a time.
 */
import { afterEach, expect, it } from 'vitest'
import { BUILD_SETTINGS } from '@/lib/build-settings'
import { isHomeAdProbeOn } from './home-ad-probe'

/**
 * A copy, because the tests change the shared settings object in place.
 */
const settings = { ...BUILD_SETTINGS }
/**
 * The test address is set to the configured one, so that the address comparison in
 * `isHomeAdProbeOn` can succeed.
 */
const TEST_BUILD = {
  LUMO_BUILD_TARGET: 'test',
  LUMO_HOME_AD_PROBE: '1',
  LUMO_API_BASE_URL_TEST: settings.LUMO_API_BASE_URL,
}

afterEach(() => {
  Object.assign(BUILD_SETTINGS, settings)
  delete window.tavloShell
})

it.each([
  ['a test build', true, TEST_BUILD, 'android'],
  ['a released build', false, {}, 'android'],
  ['a test build without the probe', false, { ...TEST_BUILD, LUMO_HOME_AD_PROBE: '0' }, 'android'],
  ['a test build on iOS', false, TEST_BUILD, 'ios'],
  ['a test build with the real service', false, { ...TEST_BUILD, LUMO_API_BASE_URL_TEST: 'https://test' }, 'android'],
])('%s has an ad of the phone in its feed: %s', (_name, isOn, changes, platform) => {
  Object.assign(BUILD_SETTINGS, changes)
  // The platform name comes from the shell, so it is set before the call.
  window.tavloShell = { ready: Promise.resolve(), modules: { system: { read: () => ({ family: 'app', platform }) } } }
  expect(isHomeAdProbeOn()).toBe(isOn)
})
