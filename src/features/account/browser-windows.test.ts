/*
 * Checks that the windows of one browser agree with each other, and with the service, about who is
 * signed in. The short tests start from two windows, of which just the first has signed in, and
 * move a faked clock past the end of the access token. The two seeded tests take random turns, let
 * requests fail on the way, and close each turn with `compare`, which sets what the windows
 * believe beside what the service answers. The steps taken so far are part of the compared value,
 * so a failure shows the road that led to it.
 */
import { afterAll, afterEach, expect, it, vi } from 'vitest'
import type { ApiClientError } from '@/api/api-client-error'
import { findSamplePerson } from '../../../service/people'
import { createChance, seedsOr } from '../../../tests/support/chance'
import { live, openBrowser, type BrowserWindow } from '../../../tests/support/browser-windows'

afterEach(() => vi.useRealTimers())
afterAll(() => void vi.resetModules())

/**
 * A name that the samples lack gives empty strings, so that callers need no check for undefined.
 */
const personOf = (name: string) => findSamplePerson(name) ?? { phone: '', userId: '' }
const linwan = personOf('linwan')

/**
 * The second window opens after the sign-in and never signs in itself: it has to find the user in
 * what the first one left in the browser.
 */
async function openTwoWindows() {
  const browser = openBrowser()
  const one = await browser.openWindow()
  expect(await live(one.signIn(linwan.phone))).toBe(true)
  const other = await browser.openWindow()
  expect([one.readUser(), other.readUser()]).toEqual([linwan.userId, linwan.userId])
  return { browser, one, other }
}

const endings: [string, (window: BrowserWindow) => Promise<boolean>][] = [
  ['a new password', (window) => window.changePassword(linwan.phone)],
  ['a closed account', (window) => window.closeAccount(linwan.phone)],
]

// Both windows lose the user, but just the other one is sent to the login page. The window in
// which the user ended the session opens nothing, so what it says about the ending stays in view.
it.each(endings)('stays where it says that there is %s, while the other window asks to sign in', async (_what, end) => {
  const { one, other } = await openTwoWindows()
  expect(await live(end(one))).toBe(true)
  // Gives the news a second of faked time to reach the other window.
  await vi.advanceTimersByTimeAsync(1000)
  for (const window of [one, other]) {
    await live(window.look())
    await expect(live(window.askUser())).rejects.toMatchObject({ status: 401 })
  }
  expect([one.readUser(), other.readUser()]).toEqual([undefined, undefined])
  expect(one.opened).toEqual([])
  expect(other.opened).toEqual([expect.stringContaining('/pages/auth/login?expired=1')])
})

it('knows a friend after a break in both windows, of which one has taken over the token of the other', async () => {
  const { one, other } = await openTwoWindows()
  // The window that never signed in goes first, so the one that did must then cope with a token it
  // didn't fetch. `viewerRelationship` serves as the sign that the service knew who was asking.
  for (const window of [other, one]) {
    await vi.advanceTimersByTimeAsync(16 * 60_000)
    const profile = await live(window.ask(`/api/v1/profiles/${personOf('heqingshan').userId}`))
    expect(profile).toHaveProperty('viewerRelationship')
  }
})

it('knows a friend in a window that wakes long after the other one has renewed the token', async () => {
  const { browser, one, other } = await openTwoWindows()
  await vi.advanceTimersByTimeAsync(16 * 60_000)
  // What the first window tells the other about its renewal is held back for 16 minutes. The delay
  // ends before the next wait, so it touches this one renewal alone.
  browser.channels.delayMs = 16 * 60_000
  await live(one.askUser())
  browser.channels.delayMs = 0
  await vi.advanceTimersByTimeAsync(16 * 60_000)
  const profile = await live(other.ask(`/api/v1/profiles/${personOf('heqingshan').userId}`))
  expect(profile).toHaveProperty('viewerRelationship')
})

/** Whom each window believes in, and whom the service takes it for, once each has asked it something. */
async function compare(windows: readonly BrowserWindow[]) {
  // All windows look before the first one asks, and `readUser` comes after the last answer. What a
  // window learns by asking therefore counts in `told`.
  for (const window of windows) await live(window.look())
  const known: unknown[] = []
  for (const window of windows) known.push(await live(askUser(window)))
  return { told: windows.map((window) => window.readUser()), known }
}

/**
 * Gives undefined for a 401, the same value that `readUser` has for nobody, so the two lists can
 * be compared directly. Other failures are thrown and end the test.
 */
async function askUser(window: BrowserWindow): Promise<unknown> {
  try {
    return await window.askUser()
  } catch (error) {
    const { status, code } = error as ApiClientError
    // This call has found out that the session is over.
    if (code === 'aborted') return askUser(window)
    if (status === 401) return undefined
    throw error
  }
}

/**
 * None of these says that the session is over: a lost or refused renewal must not sign anybody
 * out.
 */
const FAULTS = [{ does: 'drop-answer' }, { does: 'drop-request' }, { does: 'hang' }, { does: 'refuse', status: 503 }]

it.each(seedsOr([1]))(
  'leaves nobody signed out whose windows are closed and opened while their session is renewed (seed %i)',
  async (seed) => {
    const chance = createChance(seed)
    const { browser, one, other } = await openTwoWindows()
    const windows = [one, other]
    const steps: string[] = []
    for (let turn = 0; turn < 15; turn += 1) {
      // The access token has ended.
      await vi.advanceTimersByTimeAsync(16 * 60_000)
      const fault = chance.pick(FAULTS)
      // The waits lie close to the start of the renewal and 20 ms on either side of 15 seconds, so
      // a window is replaced both early in a renewal and around that moment.
      const passesMs = chance.pick([0, 20, 40, 60, 14_980, 15_020]) ?? 0
      steps.push(`${fault?.does}, ${passesMs} ms`)
      await browser.ask('POST', '/dev/faults', { ...fault, path: '/api/v1/auth/refresh', times: 1 })
      // Not awaited, because the window may be replaced while its request is still under way. The
      // empty catch keeps a failed request from ending the run as an unhandled rejection.
      for (const window of windows) if (chance.isIn(0.7)) void window.askUser().catch(() => undefined)
      await vi.advanceTimersByTimeAsync(passesMs)
      windows[chance.isIn(0.5) ? 0 : 1] = await browser.openWindow()
      // A fault that no request has met would otherwise strike in `compare`.
      await browser.ask('DELETE', '/dev/faults')
      const user = linwan.userId
      expect({ ...(await compare(windows)), steps }).toEqual({ told: [user, user], known: [user, user], steps })
    }
  },
)

const PEOPLE = ['linwan', 'chenmo'] as const
const PATHS = ['auth/refresh', 'auth/login/code', 'auth/session', 'auth/password/reset/current', 'account-closure']

it.each(seedsOr([1, 2, 29]))(
  'believes in each window what the service knows, through all that is done in the other one (seed %i)',
  async (seed) => {
    const chance = createChance(seed)
    const browser = openBrowser()
    const windows = [await browser.openWindow(), await browser.openWindow()]
    const steps: string[] = []
    // The test's own record of who should be signed in, undefined for nobody. It changes just when
    // an action reports success.
    let user: string | undefined

    async function signIn(window: BrowserWindow): Promise<void> {
      const as = chance.pick(PEOPLE) ?? ''
      // An account that was closed here has been taken back in the app.
      await browser.ask('POST', '/dev/account-closure', { as, state: 'cancelled' })
      if (await window.signIn(personOf(as).phone)) user = personOf(as).userId
    }

    async function act(window: BrowserWindow): Promise<void> {
      // Goes by whom this window believes in. Without a user there is no phone, and the wish can
      // only be to sign in.
      const phone = PEOPLE.map(personOf).find(({ userId }) => userId === window.readUser())?.phone
      const wish = (phone && chance.pick(['signOut', 'changePassword', 'closeAccount'] as const)) || 'signIn'
      steps.push(`${windows.indexOf(window)} ${wish}`)
      if (wish === 'signIn') return signIn(window)
      const hasLeft = await window[wish](phone ?? '')
      if (hasLeft) user = undefined
    }

    for (let turn = 0; turn < 25; turn += 1) {
      // Nobody gets two codes within a minute. After a quarter of an hour the access token has ended.
      await vi.advanceTimersByTimeAsync(chance.pick([61_000, 16 * 60_000]) ?? 0)
      // Reverses a copy, so that `windows` keeps its order and the numbers in `steps` go on
      // meaning the same window.
      const [one, other] = chance.isIn(0.5) ? windows : [...windows].reverse()
      if (!one || !other) throw new Error('no window')
      const luck = chance.pick(['all is well', 'the other one asks', 'both act', 'a call fails'])
      steps.push(luck ?? '')
      const fault = { ...chance.pick(FAULTS), path: `/api/v1/${chance.pick(PATHS)}`, times: 1 }
      if (luck === 'a call fails') await browser.ask('POST', '/dev/faults', fault)
      // This starts before `act(one)` does, and the two then overlap. When the other window has
      // nothing to do the value is false, which `Promise.all` lets through.
      const meanwhile = luck === 'both act' ? act(other) : luck === 'the other one asks' && askUser(other)
      await live(Promise.all([act(one), meanwhile]))
      await browser.ask('DELETE', '/dev/faults')
      if (chance.isIn(0.2)) windows[windows.indexOf(one)] = await browser.openWindow()
      // Where the outcome is open, the first window's user becomes the expected one, and the test
      // demands agreement alone. If the first window names linwan and the second nobody, it still
      // fails. The next turn goes on from that user.
      const { told, known } = await compare(windows)
      // Otherwise it is luck who is signed in at the end, if anybody is.
      if (luck === 'both act' || luck === 'a call fails') user = told[0]
      expect({ told, known, steps }).toEqual({ told: [user, user], known: [user, user], steps })
    }
  },
)
