/*
 * Pins how addresses are brought into one comparable form and how a switch of the lane proceeds.
 * The tables cover spelling and refusal of origins; the later tests build a fresh switcher each,
 * so no scope or callback leaks between them. A switch first cancels, then replaces the scope,
 * then tells the listeners.
 */
import { describe, expect, it, vi } from 'vitest'
import { createServiceLaneSwitcher, isAlipaySandboxBuild, normalizeLaneOrigin } from './service-lanes'

// Port 443 and the closing slash vanish, while other ports stay. In IPv6 the longest run of zeros
// is shortened: of the two runs in the fourth row, the one of three.
it.each([
  ['https://API.Example.com:443/', 'https://api.example.com'],
  ['https://api.example.com:8443', 'https://api.example.com:8443'],
  ['https://[2001:0db8:0:0:0:0:0:1]', 'https://[2001:db8::1]'],
  ['https://[1:0:0:2:0:0:0:3]', 'https://[1:0:0:2::3]'],
  ['https://10.0.0.255', 'https://10.0.0.255'],
])('writes %s as %s', (text, origin) => {
  expect(normalizeLaneOrigin(text)).toBe(origin)
})

it.each([
  ['http://api.example.com', 'insecure_lane_origin'],
  ['http://api..example.com', 'invalid_lane_origin'],
  ['https://api.example.com/v1', 'invalid_lane_origin'],
  ['https://api.example.com:0', 'invalid_lane_origin'],
  ['https://api.example.com:70000', 'invalid_lane_origin'],
  ['https://user@api.example.com', 'invalid_lane_origin'],
  ['https://-api.example.com', 'invalid_lane_origin'],
  ['https://api.example.com.', 'invalid_lane_origin'],
  ['https://10.0.0.256', 'invalid_lane_origin'],
  ['https://127.1', 'invalid_lane_origin'],
  ['https://010.0.0.1', 'invalid_lane_origin'],
  ['https://0x7f000001', 'invalid_lane_origin'],
  ['https://[1::2::3]', 'invalid_lane_origin'],
  [' https://api.example.com', 'invalid_lane_origin'],
  [`https://${'a'.repeat(64)}.com`, 'invalid_lane_origin'],
])('refuses %s with "%s"', (text, code) => {
  expect(() => normalizeLaneOrigin(text)).toThrow(code)
})

it('knows the payment sandbox by its address, however it is written', () => {
  const sandbox = 'https://pay.test'
  expect(isAlipaySandboxBuild('HTTPS://pay.test.:00443/', sandbox)).toBe(true)
  expect(isAlipaySandboxBuild('https://pay.test:8443', sandbox)).toBe(false)
  expect(isAlipaySandboxBuild('', '')).toBe(false)
})

describe('switching the lane', () => {
  const origins = { productionOrigin: 'https://a.test', reviewOrigin: 'https://b.test' }

  it('cancels what runs, then tells of the new scope, whatever the callbacks do', () => {
    const lanes = createServiceLaneSwitcher(origins)
    const before = lanes.capture()
    const steps: string[] = []
    lanes.registerCancellation(() => {
      steps.push('cancelled')
      expect(lanes.capture).toThrow('lane_transition_in_progress')
      // The switcher swallows this error; otherwise the switch would stop before the new scope is
      // set.
      throw new Error('broken')
    })
    lanes.subscribe(({ lane }) => steps.push(lane))
    const after = lanes.switchLane('review')
    expect(after).toEqual({ lane: 'review', origin: 'https://b.test', generation: 1 })
    expect(steps).toEqual(['cancelled', 'review'])
    expect(() => lanes.assertCurrent(before)).toThrow('stale_lane_context')
    // Switching to the present lane gives the very same record, so scopes captured under it stay
    // valid.
    expect(lanes.switchLane('review')).toBe(after)
  })

  // Work that registers late, after its scope has gone, would otherwise run on until the next
  // switch.
  it('cancels at once what belongs to an earlier scope', () => {
    const lanes = createServiceLaneSwitcher(origins)
    const before = lanes.capture()
    lanes.switchLane('review')
    const cancel = vi.fn()
    lanes.registerCancellation(cancel, before)
    expect(cancel).toHaveBeenCalledOnce()
  })

  it('needs a second service', () => {
    const lanes = createServiceLaneSwitcher({ productionOrigin: 'https://a.test' })
    expect(() => lanes.switchLane('review')).toThrow('review_lane_disabled')
    expect(() =>
      createServiceLaneSwitcher({ productionOrigin: 'https://a.test', reviewOrigin: 'https://A.test/' }),
    ).toThrow('lane_origins_not_isolated')
  })
})
