/*
 * Follows an invitation from the tap on a link to the sign-in that carries its token. Each test
 * opens a fake account app, whose recorded requests show what was reported, and connects the
 * referrals anew. A tap reaches the code in two ways: through reportClick, or through the note
 * that steadyStorage keeps under REFERRAL_TAP.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { loginWithCode } from '@/features/account/sign-in-service'
import { REFERRAL_TAP } from '@/features/referral/referral-tap'
import { ENVIRONMENT_ORIGINS } from '@/lib/environments'
import { forgetServerTime, monotonicNowMs, noteServerTime } from '@/platform/clock'
import { steadyStorage } from '@/platform/steady-storage'
import { accessTokenOf, openAccountApp, signInAs, type AccountApp } from '../../tests/support/account-app'
import { connectReferrals } from './connect-referrals'
import { neighbours, type ReferralServices } from './neighbours'

const CLICK = '/api/v1/points/rewards/referral-click'
const SIGN_IN = '/api/v1/auth/login/code'
const INVITER = '123456789'
const OUR_PAGES = ENVIRONMENT_ORIGINS.production.share
const token = '11111111-0000-4000-8000-000000000000'

const DAY_MS = 24 * 3_600_000

/** Each test comes a month after the one before: a sign-in ends what was tapped earlier. */
let todayMs = Date.now()
let app: AccountApp
let answerClick: () => { status?: number; data?: object; error?: string }
beforeEach(() => {
  // Only Date is faked, so timers still run by themselves and awaited work can finish.
  vi.useFakeTimers({ toFake: ['Date'], now: (todayMs += 30 * DAY_MS) })
  // Server time is set to the faked date too, so that both clocks agree on the age of a tap.
  noteServerTime(todayMs, monotonicNowMs())
  answerClick = () => ({ data: { token, expiresAt: new Date(Date.now() + 60_000).toISOString() } })
  app = openAccountApp({
    // Looks answerClick up at each request, so a test can replace it after the app has been
    // opened.
    [CLICK]: () => answerClick(),
    [SIGN_IN]: () => ({ data: { session: { accessToken: accessTokenOf('ana'), refreshToken: 'refresh-ana' } } }),
  })
  connectReferrals()
})
afterEach(() => {
  app.close()
  delete neighbours.referrals
  forgetServerTime()
  vi.useRealTimers()
})

/**
 * The defaults describe a valid tap made right now on one of our own pages; a test overrides just
 * what its case is about.
 */
const tap = (origin = OUR_PAGES, options: Partial<Parameters<ReferralServices['reportClick']>[2]> = {}) =>
  neighbours.referrals?.reportClick(INVITER, origin, { clickedAt: Date.now(), ...options })

it('sends an invitation along with the next sign-in, and with no other', async () => {
  await tap()
  await loginWithCode({ phone: '13800138000', code: '1' })
  await loginWithCode({ phone: '13800138000', code: '2' })
  const signIns = app.sent.filter(({ path }) => path === SIGN_IN)
  // The first sign-in uses the token up, so the second one carries none.
  expect(signIns.map(({ body }) => body.referralToken)).toEqual([token, undefined])
})

it('lets a sign-in wait for an invitation whose code is still on its way', async () => {
  // Not awaited on purpose: the sign-in starts while the report is still open. reportClick begins
  // its handoff before it loads anything, which gives the sign-in something to wait for.
  void tap()
  await loginWithCode({ phone: '13800138000', code: '1' })
  expect(app.sent.find(({ path }) => path === SIGN_IN)?.body.referralToken).toBe(token)
})

/** The start of a browser's page writes it down: its address tells it only once. */
function noteTap(clickedAt: number): number {
  steadyStorage.set(REFERRAL_TAP, { code: INVITER, clickedAt })
  return clickedAt
}
const readNotedTap = () => steadyStorage.get<{ clickedAt: number }>(REFERRAL_TAP)?.clickedAt

// No reportClick runs here, so the token can come only from the noted tap, and the note must be
// gone afterwards.
it('sends an invitation along whose report got lost before', async () => {
  noteTap(Date.now() - DAY_MS)
  await loginWithCode({ phone: '13800138000', code: '1' })
  expect(app.bodyOf(SIGN_IN)?.referralToken).toBe(token)
  expect(readNotedTap()).toBeUndefined()
})

// The columns are the age of the tap in days, the status of the answer (undefined for a receipt),
// whether the note stays, and how many requests go out. At 8 days the tap is dropped without a
// request, hence 0.
it.each<[string, number, number | undefined, boolean, number]>([
  ['goes with a receipt', 1, undefined, false, 1],
  ['goes with a refusal', 1, 404, false, 1],
  ['stays while the server is in trouble', 1, 503, true, 1],
  ['stays while it asks for patience', 1, 429, true, 1],
  ['is dropped after a week', 8, undefined, false, 0],
])('a tap that was written down %s', async (_name, days, status, isLeft, reports) => {
  if (status) answerClick = () => ({ status, error: 'no' })
  const clickedAt = noteTap(Date.now() - days * DAY_MS)
  await tap(OUR_PAGES, { clickedAt })
  expect([readNotedTap(), app.sent.length]).toEqual([isLeft ? clickedAt : undefined, reports])
})

it('leaves a newer tap written down that another window has met meanwhile', async () => {
  const clickedAt = noteTap(Date.now() - 1000)
  const answer = answerClick
  // Writes the newer tap while the older one is being answered, and then gives the usual answer.
  // The receipt for the older tap must not remove a note whose time is 500 ms later.
  answerClick = () => (noteTap(clickedAt + 500), answer())
  await tap(OUR_PAGES, { clickedAt })
  expect(readNotedTap()).toBe(clickedAt + 500)
})

// Each case ends before a request is sent. The first signs in and then taps; the last has a valid
// link, but its authorize promise resolves to false.
it.each<[string, () => unknown]>([
  ['somebody is signed in', () => (signInAs('ana'), tap())],
  ['the link is not ours', () => tap('https://elsewhere.example')],
  ['a browser turns out to be signed in', () => tap(OUR_PAGES, { authorize: Promise.resolve(false) })],
])('reports no invitation when %s', async (_case, open) => {
  expect(await open()).toBeUndefined()
  expect(app.sent).toEqual([])
})
