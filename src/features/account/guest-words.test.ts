/*
 * Checks who gets to see what a guest typed before leaving the sign-in to look for a code. Most
 * tests write as a guest, send a code, load the modules anew and then sign somebody in. The words
 * are to come back only for the number and the code they were stored with. Date and storage are
 * shared by the page loads of one test, while everything the modules remember starts afresh.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { accessTokenOf, openAccountApp, type AccountApp } from '../../../tests/support/account-app'

const [MOTHER, SON] = ['13900000001', '13900000002']
const TYPED = '伞下的那场戏，我看了三遍。'
const DAY_MS = 86_400_000
/**
 * Has to be the key under which kept-words stores them, as one test edits the stored note.
 */
const KEY = 'account.guestWords'

let app: AccountApp
/**
 * Goes on counting across tests, so no two challenges have the same id. The words are tied to that
 * id.
 */
let codes = 0
/** It looks for a code by the number alone. */
const answerSignIn = ({ body }: { body: Record<string, unknown> }) => {
  // A success without a session in it: the code is taken, but nobody can be signed in from the
  // answer.
  if (body.code === 'unreadable') return { data: {} }
  if (body.code === 'wrong') return { status: 400, error: 'invalid_credentials' }
  return { data: { session: { accessToken: accessTokenOf(String(body.phoneE164)), refreshToken: 'refresh' } } }
}

beforeEach(() => {
  // Only the clocks are faked. Real timers and promises go on, so the awaited calls finish, and
  // the date moves only when a test advances it.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  vi.stubGlobal('__PHONE__', false)
  app = openAccountApp({
    '/api/v1/auth/challenges': () => {
      const expiresAt = new Date(Date.now() + 300_000).toISOString()
      return { data: { challengeId: `code-${++codes}`, cooldownSeconds: 60, expiresAt } }
    },
    '/api/v1/auth/login/code': answerSignIn,
    '/api/v1/auth/login/password': answerSignIn,
  })
})
afterEach(() => {
  app.close()
  window.sessionStorage.clear()
  vi.unstubAllGlobals()
  vi.useRealTimers()
  vi.resetModules()
})

type Page = Awaited<ReturnType<typeof loadPage>>

/** As after a reload: nothing but the storage remembers anything. */
async function loadPage() {
  // The fresh copy of kept-words has no guest notes and reads the stored ones once, while it is
  // loaded.
  vi.resetModules()
  const [{ getConsumerSession }, { restoreLoginIdentity }, { logoutAndResetAccount }] = await Promise.all([
    import('@/api/consumer-auth'),
    import('./session-guard'),
    import('./complete-sign-in'),
  ])
  const [{ forgetOldGuestWords, keptText }, { readSentSmsCode, sendSmsCode }, { loginWithCode, loginWithPassword }] =
    await Promise.all([import('./kept-words'), import('./sms-challenge'), import('./sign-in-service')])
  // As the app does.
  getConsumerSession().subscribe(() => void restoreLoginIdentity())
  // Calling keptText also registers how the field joins two texts. Until a page has read or
  // written, a guest's text replaces an older draft instead of being put behind it.
  const openReview = () => keptText('review', () => 'umbrella')
  return {
    /** The code of the field comes with it. */
    read: () => openReview().value,
    write: (text: string) => void (openReview().value = text),
    /** As the app does soon after its start, when the server has often not told the time yet. */
    tidyUp(): void {
      if (__PHONE__) forgetOldGuestWords()
    },
    async sendCode(phone: string): Promise<void> {
      // Checked here, so that a code refused during the cooldown fails at once and not as a
      // puzzling text later.
      expect(await sendSmsCode(phone, 'login')).toMatchObject({ ok: true })
    },
    // Takes the challenge of the last code, whichever number it went to. With the son's number and
    // his mother's code the challenge fits but the phone doesn't.
    enterCode: (phone: string, code = 'right') =>
      loginWithCode({ phone, code, challengeId: readSentSmsCode('login')?.challengeId }),
    enterPassword: (phone: string) => loginWithPassword({ phone, password: 'abcd1234' }),
    /** Somebody has signed in in another window. */
    becomeKnown: (phone: string) => getConsumerSession().setSession({ accessToken: accessTokenOf(`+86${phone}`) }),
    signOut: logoutAndResetAccount,
  }
}

/** A mother has written a review as a guest, and leaves the sign-in to look for her code. */
async function leaveForCode(): Promise<void> {
  const page = await loadPage()
  // Has to come before the code: sending it is what copies the guest's notes to the storage.
  page.write(TYPED)
  await page.sendCode(MOTHER)
}

/**
 * Who comes, what they are to see, and what they do on the page loaded after the mother left.
 */
const CASES: [string, string, (page: Page) => Promise<unknown>][] = [
  ['the mother with her code', TYPED, (page) => page.enterCode(MOTHER)],
  ['a guest before that', '', async () => undefined],
  ['a guest after a wrong code', '', (page) => page.enterCode(MOTHER, 'wrong')],
  [
    'the mother after a wrong code and the right one',
    TYPED,
    async (page) => {
      // Signs nobody in, so the words wait on for the right code.
      await page.enterCode(MOTHER, 'wrong')
      await page.enterCode(MOTHER)
    },
  ],
  ['her son with his password', '', (page) => page.enterPassword(SON)],
  ['whoever knows her password', '', (page) => page.enterPassword(MOTHER)],
  ['her son, who is known from another window', '', async (page) => page.becomeKnown(SON)],
  ['her son with his number in place of hers', '', (page) => page.enterCode(SON)],
  [
    'her son with a code of his own',
    '',
    async (page) => {
      await page.sendCode(SON)
      await page.enterCode(SON)
    },
  ],
  [
    'her son, once her session could not begin',
    '',
    async (page) => {
      // The next account to begin is her son's, and it must not pass for the writer's.
      await page.enterCode(MOTHER, 'unreadable')
      page.becomeKnown(SON)
    },
  ],
  [
    'the mother, who has sent them and is known again later',
    '',
    async (page) => {
      await page.enterCode(MOTHER)
      // An empty text deletes her note, as sending does. The stored guest copy went when she
      // signed in, so nothing is left to return.
      page.write('')
      await page.signOut()
      page.becomeKnown(MOTHER)
    },
  ],
  [
    'her son after her',
    '',
    async (page) => {
      await page.enterCode(MOTHER)
      // The words are hers by now and stay under her account's key, where her son's field doesn't
      // look.
      await page.signOut()
      page.becomeKnown(SON)
    },
  ],
]

it.each(CASES)('shows to %s, after a reload, of what a guest has typed: "%s"', async (_who, shown, signIn) => {
  await leaveForCode()
  const page = await loadPage()
  await signIn(page)
  expect(page.read()).toBe(shown)
})

it('deletes them with a code for another number', async () => {
  await leaveForCode()
  // Another number drops what was left, and this page has no notes of its own, so the stored entry
  // is removed.
  await (await loadPage()).sendCode(SON)
  expect(JSON.stringify(window.sessionStorage)).not.toContain(TYPED)
  const page = await loadPage()
  // The cooldown of 60 seconds has to pass before her number gets another code.
  vi.advanceTimersByTime(60_000)
  await page.sendCode(MOTHER)
  await page.enterCode(MOTHER)
  expect(page.read()).toBe('')
})

it('keeps them from somebody whom the phone knows again while it stores the session of their writer', async () => {
  vi.stubGlobal('__PHONE__', true)
  await leaveForCode()
  const page = await loadPage()
  // Signs the son in whenever canStore is read, which puts him in the middle of his mother's
  // sign-in.
  const storing = vi.spyOn(app.phone, 'canStore', 'get').mockImplementation(() => {
    page.becomeKnown(SON)
    return true
  })
  await page.enterCode(MOTHER)
  // Without this the test could pass although he never came in between.
  expect(storing).toHaveBeenCalled()
  page.becomeKnown(SON)
  expect(page.read()).toBe('')
})

it('takes them along with each further code for the same number, however old the first one is', async () => {
  await leaveForCode()
  // 0.1 days are 2.4 hours, and 40 days are far beyond the one day that the app allows. Age
  // doesn't matter here, as nothing calls tidyUp. Each round puts its line behind those already
  // stored.
  for (const days of [0.1, 40]) {
    vi.advanceTimersByTime(days * DAY_MS)
    const page = await loadPage()
    page.write(`${days} 天后又看了一遍。`)
    await page.sendCode(MOTHER)
  }
  vi.advanceTimersByTime(DAY_MS)
  const page = await loadPage()
  // Nothing was typed on this page. The code only ties the three stored lines to a new challenge.
  await page.sendCode(MOTHER)
  await page.enterCode(MOTHER)
  expect(page.read()).toBe(`${TYPED}\n0.1 天后又看了一遍。\n40 天后又看了一遍。`)
})

// 0.9 and 1.1 days lie on either side of the one-day limit, which is for the app alone.
it.each([
  ['in the app, which was ended', true, 0.9, TYPED],
  ['in the app with its first start after a day', true, 1.1, ''],
  ['in a browser window that has been open since notes had no date', false, 1.1, TYPED],
])('has for the mother %s: "%s"', async (_where, isPhone, days, shown) => {
  vi.stubGlobal('__PHONE__', isPhone)
  await leaveForCode()
  // Ending the app loses the session storage, so there the words have to come from elsewhere.
  if (isPhone) window.sessionStorage.clear()
  else {
    const note = JSON.parse(window.sessionStorage.getItem(KEY) ?? '') as object
    // JSON leaves out a key that is undefined. The schema then reads the date as 0, which would be
    // far too old if a browser tidied up.
    window.sessionStorage.setItem(KEY, JSON.stringify({ ...note, keptAt: undefined }))
  }
  vi.advanceTimersByTime(days * DAY_MS)
  const page = await loadPage()
  // Has to come before the next code, which would give the words a new date.
  page.tidyUp()
  await page.sendCode(MOTHER)
  await page.enterCode(MOTHER)
  expect(page.read()).toBe(shown)
})

it('has them once when nothing was loaded anew, as they were typed last', async () => {
  const page = await loadPage()
  page.write(TYPED)
  await page.sendCode(MOTHER)
  // The storage has held the first text since the code was sent, but this page never reads it
  // back. So only its own note is taken over, and the two aren't joined.
  page.write('两遍。')
  await page.enterCode(MOTHER)
  expect(page.read()).toBe('两遍。')
  page.write('')
  await page.signOut()
  const next = await loadPage()
  vi.advanceTimersByTime(60_000)
  await next.sendCode(MOTHER)
  await next.enterCode(MOTHER)
  expect(next.read()).toBe('')
})

it.each([
  ['takes the place of an older draft', false, TYPED],
  ['stands behind an older draft whose field is open', true, `昨天写的\n${TYPED}`],
])('%s', async (_name, isOpen, shown) => {
  const before = await loadPage()
  before.becomeKnown(MOTHER)
  before.write('昨天写的')
  await before.signOut()
  await leaveForCode()
  const page = await loadPage()
  // Reading registers how the field joins, which makes the difference between the two cases.
  if (isOpen) page.read()
  await page.enterCode(MOTHER)
  expect(page.read()).toBe(shown)
})
