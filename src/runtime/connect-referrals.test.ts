import { afterEach, beforeEach, expect, it } from 'vitest'
import { loginWithCode } from '@/features/account/sign-in-service'
import { ENVIRONMENT_ORIGINS } from '@/lib/environments'
import { accessTokenOf, openAccountApp, signInAs, type AccountApp } from '../../tests/support/account-app'
import { connectReferrals } from './connect-referrals'
import { neighbours, type ReferralServices } from './neighbours'

const CLICK = '/api/v1/points/rewards/referral-click'
const SIGN_IN = '/api/v1/auth/login/code'
const INVITER = '123456789'
const OUR_PAGES = ENVIRONMENT_ORIGINS.production.share
const token = '11111111-0000-4000-8000-000000000000'

let app: AccountApp
beforeEach(() => {
  app = openAccountApp({
    [CLICK]: () => ({ data: { token, expiresAt: new Date(Date.now() + 60_000).toISOString() } }),
    [SIGN_IN]: () => ({ data: { session: { accessToken: accessTokenOf('ana'), refreshToken: 'refresh-ana' } } }),
  })
  connectReferrals()
})
afterEach(() => {
  app.close()
  delete neighbours.referrals
})

const tap = (origin = OUR_PAGES, options: Partial<Parameters<ReferralServices['reportClick']>[2]> = {}) =>
  neighbours.referrals?.reportClick(INVITER, origin, { clickedAt: Date.now(), ...options })

it('sends an invitation along with the next sign-in, and with no other', async () => {
  await tap()
  await loginWithCode({ phone: '13800138000', code: '1' })
  await loginWithCode({ phone: '13800138000', code: '2' })
  const signIns = app.sent.filter(({ path }) => path === SIGN_IN)
  expect(signIns.map(({ body }) => body.referralToken)).toEqual([token, undefined])
})

it('lets a sign-in wait for an invitation whose code is still on its way', async () => {
  void tap()
  await loginWithCode({ phone: '13800138000', code: '1' })
  expect(app.sent.find(({ path }) => path === SIGN_IN)?.body.referralToken).toBe(token)
})

it.each<[string, () => unknown]>([
  ['somebody is signed in', () => (signInAs('ana'), tap())],
  ['the link is not ours', () => tap('https://elsewhere.example')],
  ['a browser turns out to be signed in', () => tap(OUR_PAGES, { authorize: Promise.resolve(false) })],
])('reports no invitation when %s', async (_case, open) => {
  expect(await open()).toBeUndefined()
  expect(app.sent).toEqual([])
})
