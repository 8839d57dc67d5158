/*
 * Checks two gates that can stop a navigation. The back gate gives the user's way back to whatever
 * lies on top before the page itself closes. The minor mode gate holds a page until the server has
 * said whether it may open. Both tests run on a real page host with empty pages, and remove their
 * gate at the end so that it doesn't reach the next test.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { createMinorModeState, minorMode } from '@/features/minor-mode/minor-mode-state'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { MessageLayer, showModal } from '@/platform/messages'
import { openPage, relaunchPage, repeatNavigation, startPageHost, topPage } from '@/platform/page-host'
import { registerPagePresenter } from '@/platform/permission-notice'
import { signInAs, signOut } from '../../tests/support/account-app'
import { installBackGate, installMinorModeGate } from './navigation-gates'

it("closes a question, then a permission notice, then the page by the user's way back", async () => {
  const messageLayer = mount(MessageLayer)
  const removeGate = installBackGate()
  startPageHost({ pages: () => () => Promise.resolve({ default: {} }), hooks: {} })
  await relaunchPage('/pages/me/settings')
  await openPage('/pages/social/scan-code')
  const page = topPage()!
  let hasNotice = true
  const forgetPresenter = registerPagePresenter({
    page,
    present: () => undefined,
    isPresenting: () => hasNotice,
    // With a notice this clears it and returns true, so the step back is used up; without one it
    // returns false and the page may close.
    goBack: () => hasNotice && !(hasNotice = false),
  })
  const answer = showModal({ title: '离开？' })

  // The origin matters: these steps count as the user's own way back.
  const goBackAsUser = () => repeatNavigation({ kind: 'back', count: 1, origin: 'user' })
  expect(await goBackAsUser()).toEqual({ ok: false, reason: 'intercepted' })
  // The first step answers the question alone; the notice below it is still there.
  expect({ answer: await answer, hasNotice }).toEqual({ answer: 'cancelled', hasNotice: true })
  expect(await goBackAsUser()).toEqual({ ok: false, reason: 'intercepted' })
  expect({ hasNotice, page: topPage() }).toEqual({ hasNotice: false, page })
  // Nothing lies above the page any more, so the third step goes through.
  expect(await goBackAsUser()).toEqual({ ok: true })

  forgetPresenter()
  removeGate()
  messageLayer.unmount()
})

it('opens what a guest has tapped who has just become known, as soon as they may', async () => {
  // The promise hands its resolver over at once, so tell is ready before the first fetch and
  // decides when the server answers.
  let tell = (_reply: Response): void => undefined
  const reply = new Promise<Response>((resolve) => (tell = resolve))
  vi.stubGlobal('fetch', () => reply)
  startPageHost({ pages: () => () => Promise.resolve({ default: {} }), hooks: {} })
  await relaunchPage('/pages/me/settings')
  const removeGate = installMinorModeGate()
  signInAs('ana')
  void refreshMinorModeStatus()
  // Ana is signed in, but her status is still unanswered, so the page is held back.
  expect(await openPage('/pages/consume/search')).toMatchObject({ reason: 'intercepted' })
  tell(Response.json({ data: { enabled: false } }))
  // Nobody opens the page a second time: the gate has kept the request and carries it out once
  // minor mode turns out to be off.
  await vi.waitFor(() => expect(topPage()?.route).toBe('pages/consume/search'))

  removeGate()
  signOut()
  // The state is shared by the whole module, so it is put back to a fresh one.
  Object.assign(minorMode.state, createMinorModeState().state)
  vi.unstubAllGlobals()
})
