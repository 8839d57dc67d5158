/*
 * Drives the presenter with fake timers and a stubbed offer, and judges it by the shared
 * welcomePresentation ref and by how often the offer was read. Each test arms an offer through
 * pose, walks through pages with show, and lets time pass. Because the ref belongs to the module
 * and outlives a test, it is emptied after each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { PageRecord } from '@/platform/page-host'
import { welcomePresentation } from './welcome-presentation'
import { createWelcomeRewardPresenter } from './welcome-reward-presenter'

const pageOf = (route: string): PageRecord => ({ id: 1, route, fullPath: route, options: {} })
const login = pageOf('pages/auth/login')
const home = pageOf('pages/consume/home')
const credited = { state: 'credited', amount: 100, newcomerDays: 7 }

function pose(answers: unknown[]) {
  const stage = { isCurrent: true, mustConfirm: false, reads: 0 }
  const readyPages = new Set<PageRecord>()
  const presenter = createWelcomeRewardPresenter({
    mustConfirmLegalTexts: async () => stage.mustConfirm,
    isPageReady: (page) => readyPages.has(page),
  })
  const show = (page: PageRecord) => {
    presenter.pageShow(page)
    // The page becomes ready after it is shown, so it is the pageReady call that starts the first
    // attempt.
    readyPages.add(page)
    presenter.pageReady()
  }
  presenter.arm({
    userId: 'ana',
    isCurrent: () => stage.isCurrent,
    // The last answer repeats once the list runs out, so a single pending answer stays pending for
    // good.
    read: async () => answers[Math.min(stage.reads++, answers.length - 1)],
  })
  return { stage, presenter, show }
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  welcomePresentation.value = undefined
})

it('waits until the new user has arrived, and until the points have', async () => {
  const { stage, presenter, show } = pose([{ state: 'pending' }, credited])
  show(login)
  // The sign-in page isn't festive, so no timer is set there, however long the user stays.
  await pass(60_000)
  expect(stage.reads).toBe(0)
  presenter.pageHide(login)
  show(home)
  // The first read is due at once and says pending; the second follows after the first delay of
  // 500 ms.
  await pass(0)
  expect(welcomePresentation.value).toBeUndefined()
  await pass(500)
  expect(welcomePresentation.value).toMatchObject({ page: home, amount: 100, newcomerDays: 7 })
})

it('asks nine times, and once more whenever the app comes back', async () => {
  const { stage, presenter, show } = pose([{ state: 'pending' }])
  show(home)
  await pass(600_000)
  // One read at once plus one after each of the eight delays, which add up to 146.5 s, well within
  // the ten minutes.
  expect(stage.reads).toBe(9)
  presenter.setForeground(false)
  // Coming back makes one read due at once. No delay is left after it, so the count stops at ten.
  presenter.setForeground(true)
  await pass(600_000)
  expect(stage.reads).toBe(10)
})

it('is seen once', async () => {
  const { presenter, show } = pose([credited])
  show(home)
  await pass(0)
  const shown = welcomePresentation.value
  if (!shown) throw new Error('nothing is shown')
  presenter.presented(shown)
  expect(presenter.close(shown)).toBe(true)
  expect(presenter.close(shown)).toBe(false)
  await pass(600_000)
  expect(welcomePresentation.value).toBeUndefined()
})

it('comes back when the app went away before it was seen, and stays when it was', async () => {
  const { presenter, show } = pose([credited])
  show(home)
  await pass(0)
  presenter.setForeground(false)
  expect(welcomePresentation.value).toBeUndefined()
  presenter.setForeground(true)
  await pass(0)
  const shown = welcomePresentation.value
  if (!shown) throw new Error('nothing is shown')
  presenter.presented(shown)
  // Once presented, the candidate is forgotten, and going to the background no longer hides what
  // is shown.
  presenter.setForeground(false)
  expect(welcomePresentation.value).toBe(shown)
})

it('lets legal texts go first, and tries again on the next page', async () => {
  const { stage, show } = pose([credited])
  stage.mustConfirm = true
  show(home)
  await pass(60_000)
  // The page was suppressed before the offer was read, so waiting there doesn't help; another page
  // does.
  expect(stage.reads).toBe(0)
  stage.mustConfirm = false
  show(pageOf('pages/me/mine-home'))
  await pass(0)
  expect(welcomePresentation.value).toBeDefined()
})

it('is not for whoever signs in next', async () => {
  const { stage, presenter, show } = pose([credited])
  show(home)
  await pass(0)
  stage.isCurrent = false
  presenter.refresh()
  expect(welcomePresentation.value).toBeUndefined()
})
