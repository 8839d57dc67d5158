/*
 * Runs the shared page hooks on a real page host and looks at where the user ends up. The first
 * two tests answer the minor mode status by a stubbed fetch and follow a session that arrives
 * late, once through the check on showing a page and once through the watch on the status. The
 * last one covers, closes and hides pages with questions open. Each removes its hooks at the end,
 * or they would act in the next test too.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { writeMinorModeSubject } from '@/features/minor-mode/marker'
import { createMinorModeState, minorMode } from '@/features/minor-mode/minor-mode-state'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { messages } from '@/platform/messages/message-state'
import { goBack, openPage, PageStack, relaunchPage, startPageHost, topPage } from '@/platform/page-host'
import { signInAs, signOut } from '../../tests/support/account-app'
import { installSharedPageHooks } from './page-hooks'

afterEach(() => {
  signOut()
  writeMinorModeSubject('')
  // The state object is shared, so a fresh state is copied into it; whoever watches the object
  // keeps watching the right one.
  Object.assign(minorMode.state, createMinorModeState().state)
})

function answerMinorMode(enabled: boolean): void {
  const status = { enabled, roundStartedAtMs: 0, remainingMs: 600_000, serverTimeMs: Date.now() }
  vi.stubGlobal('fetch', async () => Response.json({ data: status }))
}

it.each([
  [false, 'pages/consume/search'],
  [true, 'pages/consume/home'],
])('judges who becomes known during the start by their own minor mode (%s)', async (enabled, route) => {
  // A promise runs its function at once, so finishStart is the real resolver from the next line
  // on.
  let finishStart = (): void => undefined
  const isFinished = new Promise<void>((resolve) => (finishStart = resolve))
  vi.spyOn(getStartupGate(), 'whenFinished').mockReturnValue(isFinished)
  answerMinorMode(enabled)
  startPageHost({ pages: () => () => Promise.resolve({ default: {} }), hooks: {} })
  const removeHooks = installSharedPageHooks()
  await relaunchPage('/pages/consume/search')
  // The page was shown while nobody was known, and its check still waits for the start. It must
  // judge by who is there when the start ends.
  signInAs('ana')
  minorMode.state.subject = 'ana'
  finishStart()
  // The search page is on top from the beginning. Without this wait the row with minor mode off
  // would pass before anything was judged.
  await vi.waitFor(() => expect(minorMode.state.status).toBeDefined())
  await vi.waitFor(() => expect(topPage()?.route).toBe(route))
  removeHooks()
})

it.each([
  ['pages/consume/search', 'pages/consume/home'],
  // Its form leads on by itself.
  ['pages/auth/login', 'pages/auth/login'],
])('leads a child whose session comes late from %s to %s', async (route, shownInTheEnd) => {
  answerMinorMode(true)
  startPageHost({ pages: () => () => Promise.resolve({ default: {} }), hooks: {} })
  const removeHooks = installSharedPageHooks()
  await relaunchPage(`/${route}`)
  // The check from the first showing goes as far as it can while nobody is signed in.
  await flushPromises()
  signInAs('ana')
  await refreshMinorModeStatus()
  await flushPromises()
  expect(topPage()?.route).toBe(shownInTheEnd)
  removeHooks()
})

function leaveApp(isHidden: boolean): void {
  // The browser's own value can't be assigned. It has to be configurable, as it is defined a
  // second time when the user returns.
  Object.defineProperty(document, 'hidden', { configurable: true, value: isHidden })
  document.dispatchEvent(new Event('visibilitychange'))
}

it('answers a question with no once its page is covered or closed, and keeps it for who has only left the app', async () => {
  // Nobody is led away for their minor mode.
  vi.spyOn(getStartupGate(), 'whenFinished').mockReturnValue(new Promise(() => undefined))
  startPageHost({ pages: () => () => Promise.resolve({ default: { render: () => null } }), hooks: {} })
  const stack = mount(PageStack)
  messages.setDrawn(true)
  const removeHooks = installSharedPageHooks()
  await relaunchPage('/pages/me/settings')
  await openPage('/pages/consume/drama-detail')

  // Not awaited yet: both questions come up while the next page is still on its way, as after a
  // quick second tap.
  const opening = openPage('/pages/consume/author-profile')
  const episode = messages.showActionSheet(['第 1 集', '第 2 集'])
  const update = messages.showModal({ title: '发现新版本', isDeed: true })
  // Leaving the app doesn't change the top page, and that is what cancelQuestionOf goes by, so
  // both questions stay.
  leaveApp(true)
  leaveApp(false)
  expect(messages.state.modals).toHaveLength(2)
  await opening
  expect(await episode).toBeUndefined()
  expect(messages.state.modals.map(({ title }) => title)).toEqual(['发现新版本'])

  // The same on the way back: the question is asked of a page that is about to close.
  const closing = goBack()
  const deletion = messages.showModal({ title: '删除？' })
  await closing
  expect(await deletion).toBe('cancelled')
  messages.setDrawn(false)
  // The question marked as a deed has outlived both changes of page. It is answered only when
  // nothing draws messages any more.
  expect(await update).toBe('unavailable')
  removeHooks()
  stack.unmount()
})
