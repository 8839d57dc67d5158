/*
 * Follows the button that leads a tester back to the page inspector: where it stands, when it
 * disappears, what a tap does and whose it is. The page stack and the navigator are replaced, so a
 * test decides which pages are open and how a navigation ends. Each test starts with a signed-in
 * tester and an armed way back; `comeTo` then announces a page, which is what makes the button
 * appear.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { h } from 'vue'
import { messages } from '@/platform/messages/message-state'
import { overPages } from '@/platform/over-pages'
import { pageEvents, pageNavigator } from '@/platform/page-host/host'
import type { NavigationCall, NavigationOutcome, OpenPage } from '@/platform/page-host/page-types'
import * as systemInfo from '@/platform/system-info'
import { accessTokenOf, poseSecureStore, signInAs, signOut } from '../../../../tests/support/account-app'
import { getConsumerSession } from '@/api/consumer-auth'
import { armInspectorReturn, clearInspectorReturn } from './inspector-return'

const INSPECTOR = 'pages/me/page-inspector'
const LAB = 'pages/debug/premiere-v3-lab'

let stack: OpenPage[]
let calls: NavigationCall[]
/**
 * Ends the navigation begun last, with the outcome that a test chooses.
 */
let answer: (outcome: NavigationOutcome) => void

/** The tester comes to a page; those below it are named first. */
function comeTo(...routes: string[]): void {
  stack = routes.map((route, id) => ({
    id,
    route,
    fullPath: route,
    options: {},
    isTabRoot: false,
    component: {},
    entryNumber: 0,
  }))
  const top = stack.at(-1)
  if (top) pageEvents.emit('show', top)
}

function pose(statusBarHeight: number, windowWidth = 390): void {
  vi.spyOn(systemInfo, 'readWindowInfo').mockReturnValue({ statusBarHeight, windowWidth, windowHeight: 844 })
}

/** The button as it is drawn. */
function button() {
  // Mounts the button anew at each call. Two taps therefore reach two instances, and what stops
  // the second must live outside the button.
  const shown = overPages.value
  return shown && mount(() => h(shown)).get('button')
}
const placeOfButton = () => {
  const style = button()?.element.style
  return style && [style.top, style.left]
}

beforeEach(() => {
  stack = []
  calls = []
  vi.spyOn(pageNavigator, 'stack').mockImplementation(() => stack)
  vi.spyOn(pageNavigator, 'run').mockImplementation((call) => {
    calls.push(call)
    // Stays open until `answer` is called, so a second tap can arrive while the first is under
    // way.
    return new Promise((resolve) => (answer = resolve))
  })
  poseSecureStore({ canStore: true })
  pose(24)
  // Has to come before arming, which notes the tester's id and does nothing without one.
  signInAs('tester')
  armInspectorReturn()
})
afterEach(() => {
  clearInspectorReturn()
  signOut()
  messages.hideToast()
  delete window.tavloShell
  vi.restoreAllMocks()
})

// On the player the top is 24 + 8 = 32. Elsewhere it is the larger of 100 and the bar + 72: 96
// gives way to 100, but 40 + 72 = 112 stands. The left is 390 - 100 = 290, and with a width of 90
// it stops at 0.
it.each([
  ['pages/consume/player', 24, 390, ['32px', '290px']],
  ['pages/me/settings', 24, 390, ['100px', '290px']],
  ['pages/me/settings', 40, 90, ['112px', '0px']],
])('stands clear of the header on %s below a status bar of %i px, %i px wide', (route, bar, width, place) => {
  pose(bar, width)
  comeTo(route)
  expect(placeOfButton()).toEqual(place)
})

it('keeps its place from page to page, and makes room for the lab', () => {
  comeTo('pages/consume/player')
  comeTo('pages/me/settings')
  // Still the player's place, as a button that is there isn't placed again. The lab removes it, so
  // the next page works out a new place.
  expect(placeOfButton()).toEqual(['32px', '290px'])
  comeTo(LAB)
  expect(button()).toBeUndefined()
  comeTo('pages/me/settings')
  expect(placeOfButton()).toEqual(['100px', '290px'])
  comeTo(INSPECTOR)
  comeTo('pages/me/settings')
  // Coming to the inspector ends the way back altogether, unlike the lab, which just hides the
  // button.
  expect(button()).toBeUndefined()
})

// The inspector is at index 1 of five pages, so 5 - 1 - 1 = 3 lie above it. In the second row it
// isn't in the stack, and going back can't reach it.
it.each([
  ['back over the pages above it', ['pages/me/mine-home', INSPECTOR, 'a', 'b', 'c'], { kind: 'back', count: 3 }],
  ['anew when a tab has closed it', ['pages/create/create-entry'], { kind: 'relaunch', url: `/${INSPECTOR}` }],
])('opens the inspector %s, once for two taps', async (_name, routes, call) => {
  comeTo(...routes)
  await button()?.trigger('click')
  await button()?.trigger('click')
  expect(calls).toEqual([expect.objectContaining(call)])
})

it.each(['failed', 'intercepted', 'cancelled'] as const)(
  'can be tapped again after a way back that was %s',
  async (reason) => {
    comeTo('pages/me/settings')
    await button()?.trigger('click')
    answer({ ok: false, reason })
    await vi.waitFor(() => expect(messages.state.toast?.text).toBe('返回目录失败，请重试'))
    await button()?.trigger('click')
    // The second call shows that the failure has released the lock against double taps.
    expect(calls).toHaveLength(2)
  },
)

it('says nothing to whoever signs out on the way back', async () => {
  comeTo('pages/me/settings')
  await button()?.trigger('click')
  signInAs('somebody-else')
  answer({ ok: false, reason: 'cancelled' })
  // Lets the waiting promise steps run first; otherwise the missing toast would prove nothing.
  await new Promise((resolve) => setTimeout(resolve))
  expect(messages.state.toast).toBeUndefined()
})

it('belongs to the tester who opened the page', () => {
  comeTo('pages/me/settings')
  // The token is new but the tester is the same, so the button has to survive it.
  getConsumerSession().setSession({ accessToken: `${accessTokenOf('tester')}2`, refreshToken: 'newer' })
  expect(button()).toBeDefined()
  signInAs('somebody-else')
  expect(button()).toBeUndefined()
  // The newcomer gets a button only by arming again, not by inheriting the earlier one.
  armInspectorReturn()
  comeTo('pages/me/settings')
  expect(button()).toBeDefined()
  getConsumerSession().emitInvalidated('signed_out')
  getConsumerSession().clearSession()
  expect(button()).toBeUndefined()
})
