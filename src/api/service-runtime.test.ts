/*
 * Checks which build settings are accepted and when a captured scope stops counting. Importing the
 * module already builds the app's own service from the real build settings; these tests make
 * separate ones from literal settings instead.
 */
import { expect, it } from 'vitest'
import { createServiceRuntime, resolveRuntime } from './service-runtime'

// Scopes are compared by identity, so equal fields are not enough.
it('refuses a copy of the scope', () => {
  const service = createServiceRuntime({ LUMO_API_BASE_URL: 'https://api.test' }, true)
  const scope = service.captureScope()
  expect(() => service.assertScope(scope)).not.toThrow()
  expect(() => service.assertScope({ ...scope })).toThrow('consumer_service_changed')
})

it('has a second lane only with a second service', () => {
  const settings = { LUMO_API_BASE_URL: 'https://api.test', REVIEW_API_ORIGIN: 'https://review.test' }
  const service = createServiceRuntime(settings, true)
  const scope = service.captureScope()
  service.lanes?.switchLane('review')
  expect(service.captureScope().origin).toBe('https://review.test')
  expect(() => service.assertScope(scope)).toThrow('consumer_service_changed')
  // A review origin alone opens no second lane; the flag must be set too.
  expect(createServiceRuntime(settings, false).lanes).toBeNull()
})

// The checks run in this order: unset, not absolute on a native platform, relative against the
// policy. The last row names no platform and so reaches the third.
it.each([
  [{}, {}, 'requires LUMO_API_BASE_URL to be set'],
  [{ LUMO_API_BASE_URL: '' }, { nativePlatform: 'android' }, 'BUILD_PLATFORM=android) require an absolute'],
  [{ LUMO_API_BASE_URL: '/api' }, { allowRelativeApiBaseUrl: false }, 'not allowed by policy; received "/api".'],
])('refuses the settings %j with %j', (settings, options, message) => {
  expect(() => resolveRuntime(settings, options)).toThrow(message)
})

it("takes the page's own origin in a browser", () => {
  expect(resolveRuntime({ LUMO_API_BASE_URL: '' }, { nativePlatform: 'h5' }).apiBaseUrl).toBe('')
})
