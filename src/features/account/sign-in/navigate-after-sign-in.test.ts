/*
 * The tests sign somebody in, set up where the target comes from (the argument, a stashed page or
 * a waiting deep link) and compare the recorded navigation calls, in order, with strings such as
 * "relaunch /pages/...". The last one looks at the requests sent instead. Minor mode state is
 * shared by the module, so it is put back after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { applyMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { createMinorModeState, minorMode } from '@/features/minor-mode/minor-mode-state'
import { parseDeepLink } from '@/lib/routes/deep-link'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { getAccountState } from '../account-state'
import { storePendingDeepLink } from '../pending-deep-link'
import { navigateAfterSignIn } from './navigate-after-sign-in'
import { CONFERENCE_APPLY_ROUTE, pendingLaunchTarget } from './pending-launch-target'

const HOME = 'switchTab /pages/consume/home'
const PROMO = '/pages/consume/promo-video-detail'
const SETTINGS = '/pages/me/settings?from=share'

let app: AccountApp
beforeEach(() => {
  app = openAccountApp()
  signInAs('ana')
})
afterEach(() => {
  app.close()
  // Copies fresh values into the existing object instead of replacing it, so whoever holds a
  // reference to the state sees the reset too.
  Object.assign(minorMode.state, createMinorModeState().state)
})

/**
 * The time goes into the parsed link, which lets a test age it. A link that doesn't parse is
 * silently not stored.
 */
function leaveWaiting(link: string, now = Date.now()): void {
  const parsed = parseDeepLink(`lumo:/${link}`, { source: 'scheme', now })
  if (parsed.ok) storePendingDeepLink(parsed.intent)
}

it.each([
  ['the page that asked for the sign-in', SETTINGS, `relaunch ${SETTINGS}`],
  ['a tab, which takes no query', '/pages/me/mine-home?tab=works', 'switchTab /pages/me/mine-home'],
  ['a chat of the create tab', '/pages/create/create-entry?chatId=7', 'relaunch /pages/create/create-entry?chatId=7'],
  ['a promo video that a friend has shared', `${PROMO}?releaseId=r1`, `relaunch ${PROMO}?releaseId=r1`],
  ['the invitation to act', '/pages/cast/cast-accept?id=1', 'relaunch /pages/cast/cast-accept?id=1'],
  ['home instead of a page outside the list', '/pages/cast/role-invite?id=1', HOME],
])('leads to %s', async (_name, redirect, opened) => {
  await navigateAfterSignIn(redirect)
  expect(app.opened).toEqual([opened])
})

// The second call finds neither source left and therefore ends at home. Had the stashed page
// survived the first call, it would open here.
it('prefers a link that has waited, and uses up the stashed page with it', async () => {
  getAccountState().stashRedirect(SETTINGS)
  leaveWaiting('/pages/me/points-tasks')
  await navigateAfterSignIn()
  await navigateAfterSignIn()
  expect(app.opened).toEqual(['relaunch /pages/me/points-tasks', HOME])
})

it('falls back to the stashed page when the link has waited too long', async () => {
  getAccountState().stashRedirect(SETTINGS)
  // 900,000 ms put the link 15 minutes into the past.
  leaveWaiting('/pages/me/points-tasks', Date.now() - 900_000)
  await navigateAfterSignIn()
  expect(app.opened).toEqual([`relaunch ${SETTINGS}`])
})

// Both ways of opening the tab fail here: the relaunch is tried after the tab switch, and then the
// generation that was set before them is cleared.
it('forgets a premiere application when the premiere tab does not open', async () => {
  await navigateAfterSignIn(CONFERENCE_APPLY_ROUTE)
  expect(app.opened).toEqual(['switchTab /pages/launch/conference', 'relaunch /pages/launch/conference'])
  expect(pendingLaunchTarget.generation).toBeUndefined()
})

// A page that isn't allowed gives way to its replacement, or to home where it has none.
it.each([
  [CONFERENCE_APPLY_ROUTE, HOME],
  ['/pages/consume/drama-detail?id=7', 'relaunch /pages/consume/player?releaseId=7'],
])('keeps to what minor mode allows for %s', async (redirect, opened) => {
  applyMinorModeStatus({ enabled: true, roundStartedAtMs: 1, remainingMs: 60_000, serverTimeMs: 2 }, 'ana')
  await navigateAfterSignIn(redirect)
  expect(app.opened).toEqual([opened])
})

it('then asks whether the legal documents have to be confirmed again', async () => {
  getAccountState().login('ana')
  await navigateAfterSignIn(SETTINGS)
  // The check is scheduled without being awaited, so its request may go out after the navigation
  // has resolved.
  await vi.waitFor(() => expect(app.sent.map(({ path }) => path)).toContain('/api/v1/auth/legal-consent'))
})
