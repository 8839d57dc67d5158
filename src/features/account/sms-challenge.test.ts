/*
 * Runs `sendSmsCode` against a service whose answer each test writes itself, then looks at the
 * requests in `app.sent`, the result, and what is kept of the code. The wait is kept twice, in
 * memory in `smsWaits` and in the note of the sent code, and the longer one counts. Each test has
 * a phone number of its own, so that a wait started in one can't hold up another.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { forgetServerTime, monotonicNowMs, noteServerTime } from '@/platform/clock'
import { getSmsCooldownRemaining, readSentSmsCode, sendSmsCode } from './sms-challenge'
import { createSmsCooldowns, smsWaits } from './sms-cooldowns'
import { openAccountApp, type AccountApp } from '../../../tests/support/account-app'

const PATH = '/api/v1/auth/challenges'
const challenge = {
  challengeId: ' c1 ',
  deliveryState: 'submitted',
  cooldownSeconds: 60,
  expiresAt: '2030-01-01T00:00:00Z',
}

let app: AccountApp
afterEach(() => {
  app.close()
  vi.useRealTimers()
})

it('asks for a lost code again under the same id, so that only one message goes out', async () => {
  let tries = 0
  app = openAccountApp({
    [PATH]: () => {
      tries += 1
      // Counts as a lost connection, after which `requestChallenge` sends the same body once more.
      // Failures other than network and timeout go straight to the caller.
      if (tries === 1) throw new TypeError('connection lost')
      return { data: challenge }
    },
  })
  expect(await sendSmsCode('13900000001', 'reset')).toMatchObject({ ok: true, data: { challengeId: 'c1' } })
  const [first, second] = app.sent.map(({ body }) => body)
  expect(first).toMatchObject({ purpose: 'password_reset', phoneE164: '+8613900000001' })
  expect(second?.clientRequestId).toBe(first?.clientRequestId)
})

it('sends no second code while the wait for the first one runs', async () => {
  app = openAccountApp({ [PATH]: () => ({ data: challenge }) })
  await sendSmsCode('13900000002', 'login')
  const second = await sendSmsCode('139 0000 0002', 'login')
  // Some milliseconds have passed, but part seconds round up: 59.99 becomes 60.
  expect(second).toMatchObject({ kind: 'cooldown', message: '请稍后再试', retryAfterSeconds: 60 })
  expect(app.sent).toHaveLength(1)
})

it('knows the code again on a page that is loaded anew before any answer, on a phone that is a day ahead', async () => {
  // Only the clocks are faked; timers run on as usual.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  const serverMs = Date.now() - 86_400_000
  noteServerTime(serverMs, monotonicNowMs())
  const expiresAt = new Date(serverMs + 300_000).toISOString()
  app = openAccountApp({ [PATH]: () => ({ data: { ...challenge, expiresAt } }) })
  await sendSmsCode('13900000005', 'login')
  // What lived in memory goes, as with a reload, so the answers below can only come from the note:
  // 60 - 50 leaves 10 seconds.
  forgetServerTime()
  smsWaits.byPhone = createSmsCooldowns()
  vi.advanceTimersByTime(50_000)
  expect(readSentSmsCode('login')).toMatchObject({ challengeId: 'c1' })
  expect(getSmsCooldownRemaining('13900000005')).toBe(10)
  // Makes 301 seconds in all, one past the 300 for which the code serves.
  vi.advanceTimersByTime(251_000)
  expect(readSentSmsCode('login')).toBeUndefined()
})

// Decoding fails before a wait is started or a note written, so the person may try again at once.
it.each([0, -5, 1.5, 'soon', null])('takes no code whose wait is %s', async (cooldownSeconds) => {
  app = openAccountApp({ [PATH]: () => ({ data: { ...challenge, cooldownSeconds } }) })
  expect(await sendSmsCode('13900000003', 'login')).toMatchObject({ kind: 'form_failure' })
  expect(getSmsCooldownRemaining('13900000003')).toBe(0)
})

it.each([
  ['cooldown_active', { 'retry-after': '45' }, 'cooldown', 45],
  ['ip_limit_exceeded', { 'retry-after': 'tomorrow' }, 'cooldown', undefined],
  ['daily_limit_exceeded', undefined, 'daily_limit', undefined],
])('tells how long to wait after %s', async (error, headers, kind, seconds) => {
  app = openAccountApp({ [PATH]: () => ({ status: 429, error, headers }) })
  const result = await sendSmsCode('13900000004', 'login')
  expect(result).toMatchObject({ ok: false, kind })
  expect('retryAfterSeconds' in result ? result.retryAfterSeconds : undefined).toBe(seconds)
})
