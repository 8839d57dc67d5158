import { afterEach, expect, it, vi } from 'vitest'
import { emitAppVisibility } from './app-visibility'
import { ageMs, forgetServerTime, serverNowMs } from './clock'
import { sendHttp } from './http'

// The test runner itself needs the clock between two files.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const NOON_MS = Date.parse('2026-12-24T12:00:00Z')

/** A server that has the right time, and a phone that may have another. */
function posePhone({ aheadMs }: { aheadMs: number }) {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: NOON_MS + aheadMs })
  forgetServerTime()
  let serverMs = NOON_MS
  return {
    ask: async (headers: Record<string, string> = { date: new Date(serverMs).toUTCString() }) => {
      vi.stubGlobal('fetch', async () => new Response('', { headers }))
      await sendHttp({ url: '/api' }).response
    },
    run(ms: number) {
      serverMs += ms
      vi.advanceTimersByTime(ms)
    },
    /** Only the phone's own clock goes on. */
    sleep(ms: number) {
      serverMs += ms
      vi.setSystemTime(Date.now() + ms)
    },
    set: (aheadOfServerMs: number) => void vi.setSystemTime(serverMs + aheadOfServerMs),
    errorMs: () => Math.abs(serverNowMs() - serverMs),
  }
}

it.each([-24 * HOUR_MS, 10 * MINUTE_MS])(
  'learns the time from an answer on a phone that is %d ms ahead',
  async (aheadMs) => {
    const phone = posePhone({ aheadMs })
    await phone.ask()
    phone.run(5 * MINUTE_MS)
    expect(phone.errorMs()).toBeLessThanOrEqual(1000)
    await phone.ask({ date: new Date(NOON_MS - HOUR_MS).toUTCString(), 'last-modified': 'some day' })
    expect(phone.errorMs()).toBeLessThanOrEqual(1000)
  },
)

it('keeps the time while the clock is set, and after a night in which the phone slept', async () => {
  const phone = posePhone({ aheadMs: 24 * HOUR_MS })
  await phone.ask()
  phone.set(0)
  expect(phone.errorMs()).toBeLessThanOrEqual(1000)
  emitAppVisibility('hidden')
  phone.sleep(8 * HOUR_MS)
  emitAppVisibility('visible')
  expect(phone.errorMs()).toBeLessThanOrEqual(1000)

  // Somebody has set it in the phone's settings: nobody can tell that from a sleep, but the next answer can.
  emitAppVisibility('hidden')
  phone.set(HOUR_MS)
  emitAppVisibility('visible')
  await phone.ask()
  expect(phone.errorMs()).toBeLessThanOrEqual(1000)
})

it('counts the age of a stamp from the future from when it is first read', () => {
  const phone = posePhone({ aheadMs: 24 * HOUR_MS })
  const stampMs = Date.now()
  phone.run(MINUTE_MS)
  expect(ageMs(stampMs)).toBe(MINUTE_MS)
  phone.set(0)
  expect(ageMs(stampMs)).toBe(0)
  phone.run(HOUR_MS)
  expect(ageMs(stampMs)).toBe(HOUR_MS)
})
