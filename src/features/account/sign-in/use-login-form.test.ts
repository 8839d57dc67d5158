/*
 * Opens the form in a scope of its own, as a page would, to see what a new form takes over from
 * earlier ones. A code that was sent brings back its number and tick; without one, a number that
 * was just proved is used if it is valid.
 */
import { effectScope, nextTick } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { openAccountApp, type AccountApp } from '../../../../tests/support/account-app'
import { noteProvedPhone } from '../proved-phone'
import { forgetSentSmsCode, sendSmsCode } from '../sms-challenge'
import { useLoginForm } from './use-login-form'

let app: AccountApp
afterEach(() => app.close())

function open() {
  const page = effectScope()
  const { form } = page.run(() => useLoginForm(false))!
  return { form, close: () => page.stop() }
}

it('keeps number, code and tick while somebody reads the message, but no tick that was taken back', async () => {
  const challenge = { challengeId: 'c1', deliveryState: 'submitted', cooldownSeconds: 60 }
  const expiresAt = new Date(Date.now() + 300_000).toISOString()
  app = openAccountApp({ '/api/v1/auth/challenges': () => ({ data: { ...challenge, expiresAt } }) })
  await sendSmsCode('13900000009', 'login')
  const before = open()
  expect(before.form).toMatchObject({ phone: '13900000009', challengeId: 'c1', agreed: true })
  before.form.agreed = false
  // The tick is noted by a watcher that runs later. Closing the page before that would stop the
  // watcher, and the old tick would come back.
  await nextTick()
  before.close()
  expect(open().form).toMatchObject({ phone: '13900000009', challengeId: 'c1', agreed: false })
})

it.each([
  ['the window has stood open', (ms: number) => void vi.advanceTimersByTime(ms)],
  // Only the clock that can be set goes on then.
  ['the computer has slept', (ms: number) => void vi.setSystemTime(Date.now() + ms)],
])('has the number that a guest has just proved, but not after %s for 20 minutes', (_why, pass) => {
  vi.useFakeTimers()
  app = openAccountApp()
  // The proved number is read only when no sent code can be resumed, so the code of the first test
  // has to go.
  forgetSentSmsCode('c1')
  noteProvedPhone('+8613900000008')
  pass(19 * 60_000)
  expect(open().form.phone).toBe('13900000008')
  // Makes it 20 minutes in all, the first moment at which the number is no longer offered.
  pass(60_000)
  expect(open().form.phone).toBe('')
  vi.useRealTimers()
})

it('has no number that nobody can sign in with, though a guest has just proved it', () => {
  app = openAccountApp()
  forgetSentSmsCode('c1')
  // This number fails validatePhone, so the field stays empty instead of being filled with it.
  noteProvedPhone('+85291234567')
  expect(open().form.phone).toBe('')
})
