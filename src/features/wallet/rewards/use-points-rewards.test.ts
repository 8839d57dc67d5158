/*
 * Runs the rewards page and the welcome against an app with posed answers. A test changes the
 * answers between requests and then reads what the page shows. Covered are paging over a list that
 * shifts, a failed read after a good one, and a change of person.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { claimTasksWelcome, readWelcomeKey } from './tasks-welcome'
import { usePointsRewards } from './use-points-rewards'

const progress = {
  day: '2026-12-24',
  earnedPoints: 12,
  newcomer: false,
  loginGranted: false,
  watchGranted: false,
  watchMs: 0,
  watchMinutes: 0,
  loginPoints: 0,
  watchPoints: 0,
  signupPoints: 0,
  promoPoints: 0,
  viewThreshold: 0,
  viewFirst: 0,
  viewEach: 0,
  viewCap: 0,
}
/**
 * A full page of 20, numbered from the given place, so two pages overlap when their starts are
 * less than 20 apart.
 */
const friendsFrom = (first: number) =>
  Array.from({ length: 20 }, (_, place) => ({
    publicUserId: String(100_000_000 + first + place),
    registeredAt: '2026-12-24T09:05:00Z',
    generatedPromo: false,
  }))

let app: AccountApp
let answers: Record<'progress' | 'referrals', { data?: unknown; status?: number; error?: string }>
// The handlers look up answers at each request, so a test can replace one entry midway. Reset
// here, no test inherits another's answers.
beforeEach(() => {
  answers = { progress: { data: progress }, referrals: { data: { items: friendsFrom(0) } } }
  app = openAccountApp({
    '/api/v1/points/rewards/progress': () => answers.progress,
    '/api/v1/points/rewards/referrals': () => answers.referrals,
  })
  signIn('chenmo')
})
afterEach(() => {
  closePageSetups()
  app.close()
})
/**
 * Both the session and the account state have to name the new person.
 */
function signIn(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}

it('counts each friend once, though somebody new has moved the pages', async () => {
  const { result: page } = openPageSetup(() => usePointsRewards({ hasReferrals: true }))
  await vi.waitFor(() => expect(page.referrals.value.items).toHaveLength(20))
  // Places 17 to 36 repeat 17, 18 and 19 of the first page, so 20 + 20 received friends leave 37
  // different ones.
  answers.referrals = { data: { items: friendsFrom(17) } }
  page.loadMore()
  await vi.waitFor(() => expect(page.referrals.value.items).toHaveLength(37))
  // The cursor counts what was received, not what was kept. At 37 the next request would ask for
  // the wrong offset.
  expect(page.referrals.value.nextCursor).toBe(40)
})

it('keeps what is known when a later answer fails, and shows nobody the numbers of another', async () => {
  const { result: page, hide, show } = openPageSetup(usePointsRewards)
  await vi.waitFor(() => expect(page.progress.value?.earnedPoints).toBe(12))
  hide()
  // A negative count breaks the schema, so the read fails although the request succeeds.
  answers.progress = { data: { ...progress, earnedPoints: -1 } }
  show()
  // Both expected values also hold before the answer is in, so the failed read needs time to
  // finish first.
  await new Promise((resolve) => setTimeout(resolve, 5))
  expect([page.progress.value?.earnedPoints, page.progressFailed.value]).toEqual([12, false])
  signIn('linwan')
  // Checked without waiting: the old numbers have to go at once, not when the next answer comes.
  // That answer is still the broken one, and with nothing known it now counts as a failure.
  expect(page.progress.value).toBeNull()
  await vi.waitFor(() => expect(page.progressFailed.value).toBe(true))
})

it('welcomes each person once', () => {
  const own = readWelcomeKey()
  // The second claim with the same key is refused.
  expect([claimTasksWelcome(own), claimTasksWelcome(own)]).toEqual([true, false])
  signIn('linwan')
  expect([claimTasksWelcome(readWelcomeKey()), claimTasksWelcome('')]).toEqual([true, false])
})
