/*
 * Runs the fallback for permission notices on a page host with empty pages and a posed alert in
 * `window.tavloShell`. `ask` collects the answers in an array, so a test also sees when one comes
 * twice. The dialog is opened in a microtask, which is why the tests wait before they look at the
 * phone.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from './messages/message-state'
import { openPage, PageStack, relaunchPage, startPageHost } from './page-host'
import { installPermissionAlertFallback } from './permission-fallback-android'
import { presentPermissionNotice } from './permission-notice'
import type { AlertModule } from './shell'

let stack: VueWrapper

beforeEach(async () => {
  installPermissionAlertFallback()
  startPageHost({ pages: () => () => Promise.resolve({ default: { render: () => null } }), hooks: {} })
  stack = mount(PageStack)
  await relaunchPage('/pages/social/scan-code')
})
afterEach(() => {
  stack.unmount()
  vi.useRealTimers()
  delete window.tavloShell
})

/** Android's dialog, which reports its dismissal also after a button. */
function poseAlert(show?: AlertModule['show']) {
  const phone = { shown: 0, tap: (_isConfirmed: boolean): void => undefined }
  const usual: AlertModule['show'] = (_alert, answer) => {
    phone.shown += 1
    // Answers twice for one tap, first with the button and then with false for the dismissal. Only
    // the first may reach the notice.
    phone.tap = (isConfirmed) => {
      answer(isConfirmed)
      phone.shown -= 1
      answer(false)
    }
    return () => phone.tap(false)
  }
  window.tavloShell = { ready: Promise.resolve(), modules: { alert: { show: show ?? usual } } }
  return phone
}

function ask(): string[] {
  const answers: string[] = []
  presentPermissionNotice({
    title: '相机',
    content: '',
    confirmText: '继续',
    success: (isConfirmed) => answers.push(isConfirmed ? 'yes' : 'no'),
    fail: () => answers.push('failed'),
  })
  return answers
}

it('takes one answer from a dialog, and shows one at a time', async () => {
  const phone = poseAlert()
  const [first, second] = [ask(), ask()]
  await Promise.resolve()
  // The second notice has failed at once because the first one holds the only place; it never
  // reaches the phone.
  expect([phone.shown, second]).toEqual([1, ['failed']])
  phone.tap(true)
  expect(first).toEqual(['yes'])
})

it('takes the dialog away with the page that asked', async () => {
  const phone = poseAlert()
  const answers = ask()
  await Promise.resolve()
  expect(phone.shown).toBe(1)
  await openPage('/pages/social/my-qr-code')
  // Dismissing the dialog makes the phone report false as well, but the attempt is already over by
  // then, so "failed" stays the only answer.
  expect([phone.shown, answers]).toEqual([0, ['failed']])
})

it('gives up after three dialogs that could not be shown, and says so', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  const show = vi.fn(() => {
    throw new Error('no window')
  })
  poseAlert(show)
  const answers = ask()
  // The first try runs in a microtask, the second after 50 ms and the third 100 ms later: 150 ms
  // in all. The third failure ends it.
  await vi.advanceTimersByTimeAsync(150)
  expect([show.mock.calls.length, answers]).toEqual([3, ['failed']])
  expect(messages.state.toast?.text).toBe('暂时无法显示权限说明，请稍后重试')
})
