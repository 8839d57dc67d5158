/*
 * Runs the sign-in gate with a page host, a stubbed back end and a session recovery whose answer
 * the tests give by hand. A call for the sign-in form is held back while that answer is open; then
 * the page it was meant for opens, or the form does, or nothing when the user has moved on. The
 * page loader waits for a promise that tests can replace, which lets them act while a page is
 * still coming. The gate and the session are undone after every test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { loginUrlWithRedirect } from '@/lib/routes/login-redirect'
import { goBack, openPage, pageStack, relaunchPage, startPageHost, switchTab, topPage } from '@/platform/page-host'
import { signOut } from '../../tests/support/account-app'
import { openBackEnd } from '../../tests/support/back-end'
import { openWaitingLink } from './app-bootstrap'
import { navigateFirstPage } from './app-bootstrap/first-navigation'
import { navigateFirst } from './app-bootstrap/navigate-first'
import { resolveLink } from './app-bootstrap/resolve-link'
import { sessionRecovery } from './session-recovery'
import { installSignInGate, leaveSignInForm, passSignInGate } from './sign-in-gate'

const HOME = 'pages/consume/home'
const SIGN_IN = 'pages/auth/login'
const ABOUT = 'pages/me/settings-about'
const TICKET = 'pages/launch/my-launch-invite-watch'
const route = (): string | undefined => topPage()?.route

/** The session could not be restored so far. */
let knowAgain: () => void
let stayUnknown: () => void
let signIn: () => void
let removeGate: () => void
let isCodeThere: Promise<void>

beforeEach(async () => {
  const { send, signInAs } = openBackEnd()
  const { accessToken = '' } = await signInAs('chenmo')
  signIn = () => getConsumerSession().setSession({ accessToken })
  vi.stubGlobal('fetch', (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address)
    const body = init.body ? (JSON.parse(init.body as string) as object) : undefined
    return send(init.method ?? 'GET', pathname + search, body, Object.fromEntries(new Headers(init.headers)))
  })
  isCodeThere = Promise.resolve()
  startPageHost({ pages: () => () => isCodeThere.then(() => ({ default: {} })), hooks: {} })
  for (const page of [HOME, SIGN_IN, TICKET]) getStartupGate().pageReady(page, {})
  await relaunchPage(`/${HOME}`)
  // Without this the gate would let a guest's call through to the form at once: the mocked restore
  // below never marks the account as awaited.
  vi.spyOn(sessionRecovery, 'isWorthAsking').mockReturnValue(true)
  // All calls of restore in a test share this promise, and the first of the two functions to be
  // called settles it for good.
  const isKnown = new Promise<boolean>((resolve) => {
    knowAgain = () => resolve(true)
    stayUnknown = () => resolve(false)
  })
  vi.spyOn(sessionRecovery, 'restore').mockImplementation(async () => {
    if (!(await isKnown)) return { state: 'anonymous', reason: 'missing_credential' }
    signIn()
    return { state: 'authenticated' }
  })
  removeGate = installSignInGate()
})
afterEach(() => {
  removeGate()
  signOut()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

/** As a page does that needs a session. */
const askForSignIn = () => relaunchPage(loginUrlWithRedirect(`/${ABOUT}`, { gate: true }))

it('leads on who waits until it is known whether they are signed in', async () => {
  await askForSignIn()
  expect(route()).toBe(HOME)
  knowAgain()
  await vi.waitFor(() => expect(route()).toBe(ABOUT))
})

/** No real sign-in leads there. */
const CASTING = 'pages/cast/role-invite'
const stack = () => pageStack().map((page) => page.route)

it.each([
  ['a page that asks for itself', relaunchPage, [ABOUT, CASTING], CASTING],
  ['a page that something on another one leads to', openPage, [ABOUT], CASTING],
  ['the page on which they have tapped', openPage, [ABOUT, CASTING], CASTING],
])('opens %s once it is known who they are, and keeps what lies below', async (_name, open, before, asked) => {
  for (const page of before) await openPage(`/${page}`)
  const last = topPage()
  await open(loginUrlWithRedirect(`/${asked}`, { gate: true }))
  knowAgain()
  await vi.waitFor(() => expect(stack()).toEqual([HOME, ABOUT, CASTING]))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(stack()).toEqual([HOME, ABOUT, CASTING])
  // Only in the third case does the very same page record stay on top: the user asked from
  // CASTING, so nothing needs opening. A relaunch replaces its record, and the second case adds
  // one above ABOUT.
  expect(topPage()?.id === last?.id).toBe(open === openPage && before.length === 2)
})

it.each([
  ['returns from the form to the page that lies below it', [CASTING], [HOME, CASTING]],
  ['opens the page that was asked for in place of the form', [], [HOME, CASTING]],
])('%s', async (_name, below, after) => {
  for (const page of below) await openPage(`/${page}`)
  // Lets the form open although recovery is worth asking, giving HOME, CASTING, form in the first
  // case and HOME, form in the second.
  await passSignInGate(() => openPage(loginUrlWithRedirect(`/${CASTING}`, { gate: true })))
  signIn()
  leaveSignInForm()
  await vi.waitFor(() => expect(stack()).toEqual(after))
})

it('leaves the form also when the session comes back while that is loading', async () => {
  await openPage(`/${CASTING}`)
  let bringCode = (): void => undefined
  isCodeThere = new Promise((resolve) => (bringCode = resolve))
  // The session arrives before the form is on top, so leaving it at that moment does nothing. The
  // gate noted on interception that the form was for a guest, and its ready hook leaves the form
  // once loaded.
  const opening = passSignInGate(() => openPage(loginUrlWithRedirect(`/${CASTING}`, { gate: true })))
  signIn()
  leaveSignInForm()
  bringCode()
  await opening
  await vi.waitFor(() => expect(stack()).toEqual([HOME, CASTING]))
})

it('asks nobody to sign in without a network, and leaves no empty page behind', async () => {
  vi.spyOn(window.navigator, 'onLine', 'get').mockReturnValue(false)
  await openPage(`/${ABOUT}`)
  await openPage(`/${CASTING}`)
  // A relaunch back to the route on top means that page shows guests nothing, so it closes and
  // ABOUT is left. The plain open further down also names the route on top, but comes from a page
  // with content and closes nothing.
  await relaunchPage(loginUrlWithRedirect(`/${CASTING}`, { gate: true }))
  stayUnknown()
  await vi.waitFor(() => expect(stack()).toEqual([HOME, ABOUT]))
  await openPage(loginUrlWithRedirect(`/${ABOUT}`, { gate: true }))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(stack()).toEqual([HOME, ABOUT])
})

it('asks for a sign-in, once, when nothing helps', async () => {
  // Both calls wait, but the second becomes the newest one, so only that one repeats its
  // navigation to the form.
  await Promise.all([askForSignIn(), askForSignIn()])
  stayUnknown()
  await vi.waitFor(() => expect(route()).toBe(SIGN_IN))
  const { id } = topPage() ?? {}
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(topPage()?.id).toBe(id)
})

it.each(['known', 'unknown'])('carries nobody off who has gone back meanwhile (%s)', async (outcome) => {
  await openPage(`/${ABOUT}`)
  await askForSignIn()
  // The wait began on ABOUT. With HOME on top the whereabouts no longer match, and neither outcome
  // may navigate.
  await goBack()
  if (outcome === 'known') knowAgain()
  else stayUnknown()
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(route()).toBe(HOME)
})

it('carries nobody off who goes back while the script that leads on is loaded', async () => {
  await openPage(`/${ABOUT}`)
  await askForSignIn()
  const script = '@/features/account/sign-in/navigate-after-sign-in'
  // Runs at the gate's dynamic import, after its first check has passed, so only the check behind
  // the import can stop the navigation.
  vi.doMock(script, async (load) => {
    await goBack()
    return load<object>()
  })
  knowAgain()
  await vi.waitFor(() => expect(route()).toBe(HOME))
  await new Promise((resolve) => setTimeout(resolve, 50))
  vi.doUnmock(script)
  expect(route()).toBe(HOME)
})

it('carries nobody off who has asked for another page, though that is still loading', async () => {
  await askForSignIn()
  let bringCode = (): void => undefined
  isCodeThere = new Promise((resolve) => (bringCode = resolve))
  // HOME is still on top until the code arrives, so comparing pages would find nobody gone. It is
  // the page still coming that tells the gate to keep still.
  const asking = openPage(`/${CASTING}`)
  knowAgain()
  await new Promise((resolve) => setTimeout(resolve, 50))
  bringCode()
  await asking
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(stack()).toEqual([HOME, CASTING])
})

it('opens the sign-in at once for a start that has just asked', async () => {
  // Neither answer is given here, so a call held by the gate would leave HOME on top.
  await navigateFirstPage(`/${SIGN_IN}`)
  expect(route()).toBe(SIGN_IN)
})

it('opens no first page for who has asked for another one, though that is still loading', async () => {
  let bringCode = (): void => undefined
  isCodeThere = new Promise((resolve) => (bringCode = resolve))
  const asking = switchTab('/pages/social/messages')
  await navigateFirst({ url: '/pages/auth/app-startup', reason: 'app-startup' }, 'cold')
  bringCode()
  await asking
  expect(route()).toBe('pages/social/messages')
})

it('asks once more for a start whose one answer got lost', async () => {
  vi.spyOn(sessionRecovery, 'hasLostOneAnswer').mockReturnValue(true)
  const starting = navigateFirstPage(loginUrlWithRedirect(`/${ABOUT}`, { gate: true }))
  knowAgain()
  await starting
  await vi.waitFor(() => expect(route()).toBe(ABOUT))
})

it.each([
  ['opens a link that needs a session when that comes back', false, TICKET],
  ['leaves them alone who have gone on meanwhile', true, 'pages/social/messages'],
])('%s', async (_name, hasGoneOn, page) => {
  const source = { kind: 'cold', rawUrl: `lumo://${TICKET}?premiereId=p${hasGoneOn}` } as const
  // With the session merely retryable the link isn't dropped: it yields no intent now and waits
  // for openWaitingLink.
  expect(await resolveLink(source, { hasSession: false, recoveryState: 'retryable' })).toEqual({ intent: null })
  if (hasGoneOn) await switchTab('/pages/social/messages')
  signIn()
  await openWaitingLink()
  expect(route()).toBe(page)
})
