/*
 * Checks that signing in and out touches just the account it was meant for. Both wait for the
 * service, and somebody else may sign in meanwhile; the tests bring that about with an old lease
 * or from inside the service's answer. The account state must then still name the newcomer.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'
import { accountConnections, type AiConsentConnection } from './account-connections'
import { getAccountState } from './account-state'
import { completeSignIn, expireAccountState, logoutAndResetAccount } from './complete-sign-in'

const SESSION = '/api/v1/auth/session'
/**
 * Runs while the service answers the session request. A test puts in its own function to change
 * the session at that moment.
 */
let endSession = () => {}

let app: AccountApp
beforeEach(() => {
  endSession = () => {}
  app = openAccountApp({ [SESSION]: () => (endSession(), {}) })
})
afterEach(() => app.close())

it('says who has signed in, by phone number when the token does not tell', async () => {
  signInAs('ana')
  await completeSignIn('139 0000 1234', getConsumerSession().captureSession())
  expect(getAccountState().getAccountId()).toBe('ana')
  // No subject can be read from this token, so the id is made from the phone number without its
  // spaces. The lease is captured anew, because it has to belong to the session just set.
  getConsumerSession().setSession({ accessToken: 'opaque' })
  await completeSignIn('139 0000 1234', getConsumerSession().captureSession())
  expect(getAccountState().getAccountId()).toBe('acct-13900001234')
})

it('leaves the account alone when somebody else has signed in since', async () => {
  signInAs('ana')
  // Taken for ana, so it is no longer current once ben has signed in, and `completeSignIn` returns
  // before it touches the account.
  const lease = getConsumerSession().captureSession()
  signInAs('ben')
  getAccountState().login('ben')
  await completeSignIn('13900001234', lease)
  expect(getAccountState().getAccountId()).toBe('ben')
})

it('prepares no recommendations without the AI consent', async () => {
  signInAs('ana')
  accountConnections.nextDayRecommendation = vi.fn(async () => undefined)
  accountConnections.aiConsent = { ensure: async () => false } as Partial<AiConsentConnection> as AiConsentConnection
  await completeSignIn('13900001234', getConsumerSession().captureSession())
  expect(accountConnections.nextDayRecommendation).not.toHaveBeenCalled()
})

it('leaves a guest behind, not somebody whose session has ended by itself', async () => {
  // Signing out may also announce an invalidated session, which marks the account as expired. The
  // guest state has to win.
  const stop = getConsumerSession().subscribe(({ type }) => type === 'session_invalidated' && expireAccountState())
  signInAs('ana')
  getAccountState().login('ana')
  await logoutAndResetAccount()
  stop()
  expect(getAccountState().getMode()).toBe('guest')
})

it('signs nobody out who has signed in while the service was asked', async () => {
  signInAs('ana')
  getAccountState().login('ana')
  endSession = () => {
    // Clears without telling subscribers. Ben's token is then in place when
    // `logoutAndResetAccount` looks for one, and that keeps him signed in.
    getConsumerSession().clearSession({ notify: false })
    signInAs('ben')
    getAccountState().login('ben')
  }
  await logoutAndResetAccount()
  expect(getAccountState().getAccountId()).toBe('ben')
})
