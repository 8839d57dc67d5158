/*
 * These tests put launch links through resolveLink as a guest or a member and look at the page it
 * answers with. A link that waits for a sign-in is kept outside resolveLink, so one call can store
 * it and a later call with a session takes it out. The invitation tests place their own services
 * in neighbours.referrals, which is read anew on each call.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { takePendingDeepLink } from '@/features/account/pending-deep-link'
import { neighbours, type ReferralServices } from '../neighbours'
import type { LaunchSource, SessionRestoreOutcome } from './launch-types'
import { resolveLink } from './resolve-link'

const GUEST: SessionRestoreOutcome = { hasSession: false, recoveryState: 'anonymous' }
const MEMBER: SessionRestoreOutcome = { hasSession: true, recoveryState: 'authenticated' }
const cold = (rawUrl: string | null): LaunchSource => ({ kind: 'cold', rawUrl })

// Some rows leave a link waiting for a sign-in. Taking it out here keeps it from being opened by
// the first member of the next test.
beforeEach(() => void takePendingDeepLink())
afterEach(() => delete neighbours.referrals)

// In the third row the inviter code does two things: it makes add-friend ask for the sign-in at
// once, and it is dropped from the params, so the redirect keeps only targetUserId.
it.each([
  ['lumo://pages/consume/drama-detail?id=9', 'pages/consume/drama-detail', { id: '9' }],
  ['lumo://pages/me/points-tasks', 'pages/auth/login', { gate: '1', redirect: '/pages/me/points-tasks' }],
  [
    'lumo://pages/social/add-friend?targetUserId=u1&inv=123456789',
    'pages/auth/login',
    { gate: '1', redirect: '/pages/social/add-friend?targetUserId=u1' },
  ],
])('leads a guest who taps %s to %s', async (link, routePath, params) => {
  expect((await resolveLink(cold(link), GUEST)).intent).toMatchObject({ routePath, params })
})

it('keeps a link that needs a sign-in until somebody has signed in', async () => {
  expect((await resolveLink(cold('lumo://pages/me/mine-home'), GUEST)).intent).toBeNull()
  expect((await resolveLink(cold(null), MEMBER)).intent).toMatchObject({ routePath: 'pages/me/mine-home' })
  // Taking the link empties the store, so a second start finds nothing.
  expect((await resolveLink(cold(null), MEMBER)).intent).toBeNull()
})

it('opens the waiting link before the one that was just tapped', async () => {
  await resolveLink(cold('lumo://pages/me/points-tasks'), GUEST)
  const { intent } = await resolveLink(cold('lumo://pages/consume/drama-detail?id=9'), MEMBER)
  expect(intent).toMatchObject({ routePath: 'pages/me/points-tasks' })
})

it('falls back to home for a link that the app may not open', async () => {
  expect((await resolveLink(cold('lumo://pages/me/settings'), MEMBER)).intent).toBeNull()
})

// The click is reported before the check for a newer link, so the code counts although the answer
// is null. That answer is final, so no waiting link is opened in its place either.
it('counts an invitation of a link that is no longer the newest, and opens nothing', async () => {
  const codes: string[] = []
  neighbours.referrals = referrals({ reportClick: async (code) => void codes.push(code) as undefined })
  const link = 'https://m.tavlo.example/pages/h5/share-page?id=r1&inv=123456789'
  const source: LaunchSource = { kind: 'hot', rawUrl: link, receivedAt: 5, isLatest: () => false }
  expect(await resolveLink(source, GUEST)).toEqual({ intent: null })
  expect(codes).toEqual(['123456789'])
})

// Only an anonymous session gets as far as acceptReceipt; the last two rows end before it,
// whatever it would answer.
it.each([
  ['anonymous', true, { routePath: 'pages/auth/login', params: {} }],
  ['anonymous', false, null],
  ['retryable', true, null],
  ['authenticated', true, null],
] as const)('an invitation while the session is %s and accepted %s', async (recoveryState, isAccepted, intent) => {
  neighbours.referrals = referrals({ acceptReceipt: async () => isAccepted })
  const outcome = { hasSession: recoveryState === 'authenticated', recoveryState }
  expect((await resolveLink(cold('lumo://invite/abc'), outcome)).intent).toEqual(intent)
})

function referrals(changes: Partial<ReferralServices>): ReferralServices {
  // The receipt test's link begins with this prefix, so it goes to the receipt branch and isn't
  // parsed as a page link.
  return {
    receiptLinkPrefix: 'lumo://invite/',
    parseInviteReceipt: () => ({ environment: 'test', receipt: {} }),
    acceptReceipt: async () => true,
    reportClick: async () => ({}),
    finish: async () => undefined,
    beginHandoff: () => undefined,
    ...changes,
  }
}
