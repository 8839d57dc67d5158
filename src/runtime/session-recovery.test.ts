/*
 * Drives the session recovery against a stubbed refresh endpoint, on fake timers. Two flags choose
 * whether that endpoint hands out a session, refuses with 503 or never answers, and the tests move
 * the clock past the waits of the code: 2, 10 and 30 seconds between tries, 4 seconds until a
 * sign-in is offered.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { consumerLaneClients, getConsumerSession } from '@/api/consumer-auth'
import { awaitedAccount } from '@/features/account/awaited-account'
import { accessTokenOf, openAccountApp, type AccountApp } from '../../tests/support/account-app'
import { sessionRecovery } from './session-recovery'

let app: AccountApp
let isServerWell = false
let isServerSilent = false

beforeEach(() => {
  vi.useFakeTimers()
  const session = { accessToken: accessTokenOf('ana'), refreshToken: 'r2' }
  app = openAccountApp({
    '/api/v1/auth/refresh'() {
      if (isServerSilent) return new Promise(() => undefined)
      return isServerWell ? { data: session } : { status: 503, error: 'down' }
    },
  })
  app.phone.token = 'r1'
})
afterEach(() => {
  app.close()
  vi.useRealTimers()
})

it('goes on trying through minutes of trouble, and offers the sign-in meanwhile', async () => {
  const stop = sessionRecovery.start(() => undefined)
  void sessionRecovery.restore()
  expect(awaitedAccount).toMatchObject({ isAwaited: true, isLate: false })
  await vi.advanceTimersByTimeAsync(5000)
  expect(awaitedAccount).toMatchObject({ isAwaited: true, isLate: true })
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  isServerWell = true
  // The last pause of 30 seconds repeats, so 31 seconds hold at least one more try, whenever the
  // server recovers.
  await vi.advanceTimersByTimeAsync(31_000)
  expect(getConsumerSession().getAccessToken()).toBe(accessTokenOf('ana'))
  expect(awaitedAccount.isAwaited).toBe(false)
  stop()
})

it('leaves whoever signs in by themselves to the form, though the phone still tries to know them again', async () => {
  isServerSilent = true
  const welcomeBack = vi.fn()
  const stop = sessionRecovery.start(welcomeBack)
  const trying = sessionRecovery.restore()
  // Once these 800 ms are over, a later outcome counts as news, so the callback would run for a
  // session merely restored. It stays silent here since the outcome is marked as a sign-in.
  void sessionRecovery.waitFor(trying, 800)
  await vi.advanceTimersByTimeAsync(5000)
  await consumerLaneClients.capture().commit({ accessToken: accessTokenOf('ben'), refreshToken: 'r-ben' })
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await trying).toMatchObject({ state: 'authenticated' })
  expect(welcomeBack).not.toHaveBeenCalled()
  stop()
})
