/*
 * Checks who is let into guarded pages and where everybody else is led. Each test opens its own
 * app, whose `opened` list records navigations as a way and a URL, so a test can compare both the
 * guard's answer and the route taken. Consent and profile answers are put into
 * `accountConnections`, where the guards look them up.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { clearAccountClosureRecovery, enterAccountClosureRecovery } from '@/api/consumer-auth'
import { accountConnections, type AiConsentConnection } from './account-connections'
import { getAccountState } from './account-state'
import { decodeConsumerProfile } from './consumer-profile'
import { navigateRequiringSession, requireConsumerSession, requireCreatorSession } from './session-guard'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../tests/support/page-setup'

let app: AccountApp
beforeEach(() => (app = openAccountApp()))
afterEach(() => app.close())

describe('a page that needs a signed-in user', () => {
  it('sends a guest to sign in and names itself as the way back', () => {
    expect(requireConsumerSession('/pages/me/privacy-settings')).toBe(false)
    // The return route travels as a query value, so its slashes are encoded as %2F.
    expect(app.opened).toEqual(['relaunch /pages/auth/login?gate=1&redirect=%2Fpages%2Fme%2Fprivacy-settings'])
  })

  it('lets a guest read the legal documents', () => {
    expect(requireConsumerSession('/pages/me/privacy-policy?from=login')).toBe(true)
    expect(app.opened).toEqual([])
  })

  it('leads to the closure page while the account is being closed', async () => {
    await enterAccountClosureRecovery()
    expect(requireConsumerSession('/pages/me/settings')).toBe(false)
    expect(requireConsumerSession('/pages/me/account-closure')).toBe(true)
    // Two calls but one navigation: the closure page is admitted as it is, or it would keep
    // relaunching itself.
    expect(app.opened).toEqual(['relaunch /pages/me/account-closure'])
    await clearAccountClosureRecovery()
  })

  it('opens for a signed-in user, whom the account state then knows', () => {
    signInAs('ana')
    expect(requireConsumerSession('/pages/create/create-entry')).toBe(true)
    expect(getAccountState().getAccountId()).toBe('ana')
  })

  // The guard answers at once and cannot wait for the consent. It gives false first, and the
  // relaunch follows after `ensure` resolves, hence the `waitFor`. The me tab opens although
  // `isReady` gives false, because its route does not call for consent.
  it('waits for the consent when it works with AI, and opens once it is given', async () => {
    signInAs('ana')
    const ensure = vi.fn(async () => true)
    accountConnections.aiConsent = {
      isReady: () => false,
      ensure,
    } as Partial<AiConsentConnection> as AiConsentConnection
    expect(requireConsumerSession('/pages/me/mine-home')).toBe(true)
    expect(requireConsumerSession('/pages/create/create-entry')).toBe(false)
    await vi.waitFor(() => expect(app.opened).toEqual(['relaunch /pages/create/create-entry']))
    expect(ensure).toHaveBeenCalledWith(expect.objectContaining({ returnUrl: '/pages/create/create-entry' }))
  })
})

// `navigateToLogin` relaunches only when opening ended with the reason "failed". A single navigate
// entry shows that this second try was not made.
it('does not repeat a navigation to the sign-in page that was refused on purpose', async () => {
  await navigateRequiringSession('/pages/me/settings')
  expect(app.opened).toEqual(['navigate /pages/auth/login?gate=1&redirect=%2Fpages%2Fme%2Fsettings'])
})

it('opens the earnings only for creators', async () => {
  const route = '/pages/me/earnings-center'
  signInAs('ana')
  const answerWith = (isCreator: boolean) => {
    accountConnections.fetchConsumerProfile = async () => ({ ok: true, data: decodeConsumerProfile({ isCreator }) })
  }
  answerWith(true)
  expect(await requireCreatorSession(route)).toBe('creator')
  answerWith(false)
  expect(await requireCreatorSession(route)).toBe('away')
  // The one entry comes from the second call; admitting a creator navigates nowhere.
  expect(app.opened).toEqual(['relaunch /pages/me/mine-home'])
})

// On a page still open, the first answer would relaunch to the me tab and the second would show a
// toast. Once the page is gone, both must end as "unread" with neither.
it.each([
  ['the earnings are not for them', { ok: true, data: decodeConsumerProfile({ isCreator: false }) }],
  ['nobody knows who they are', { ok: false, kind: 'network', message: '网络异常' }],
] as const)('leaves alone whoever has gone on from the earnings when %s', async (_name, profile) => {
  signInAs('ana')
  openPageSetup(() => true)
  let answer: (read: typeof profile) => void = () => undefined
  // Holds the profile back until the test hands it over. The guard runs as far as this request
  // before it first waits, so `answer` is already the resolver when `admission` is assigned.
  accountConnections.fetchConsumerProfile = (() => new Promise((resolve) => (answer = resolve))) as never
  const admission = requireCreatorSession('/pages/me/earnings-center')
  // Closing has to come between the request and its answer, as the guard looks at `isHere` only
  // after the profile has arrived.
  closePageSetups()
  answer(profile)
  expect([await admission, app.opened, messages.state.toast]).toEqual(['unread', [], undefined])
})
