/*
 * Drives the code form with made-up replies in place of the service, under fake timers and inside
 * a scope that ends with each test. The cases follow a reply into the form, its error field and
 * the countdown, and check when a reply or a tap is ignored.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { accountFailure } from '../account-result'
import { useSmsChallenge } from './use-sms-challenge'

let app: AccountApp
let page = effectScope()
const open = () => page.run(useSmsChallenge)!

beforeEach(() => {
  vi.useFakeTimers()
  page = effectScope()
  app = openAccountApp()
  signInAs('lin')
})
afterEach(() => {
  page.stop()
  app.close()
  vi.useRealTimers()
})

it('counts down as long as the service says, and tells when a message may not have gone out', async () => {
  const { form, countdown, sendCode } = open()
  await sendCode(async () => ({
    ok: true,
    data: { challengeId: 'first', cooldownSeconds: 45, deliveryState: 'unknown' },
  }))
  expect(form).toMatchObject({ challengeId: 'first', errorField: 'form', isSendingCode: false })
  expect(form.error).toContain('发送状态暂未确认')
  // The 45 seconds of the reply replace the default of 60.
  expect(countdown.value).toBe(45)
})

it('shows a refusal at its field, takes over the wait, and lets the message go with the next digit', async () => {
  const { form, countdown, sendCode } = open()
  await sendCode(async () => accountFailure('cooldown', '请稍后再试', 20))
  expect(form).toMatchObject({ challengeId: undefined, errorField: 'code', error: '请稍后再试' })
  expect(countdown.value).toBe(20)
  // Typing clears only an error that belongs to the code field, and the watcher that does it runs
  // later, hence the wait.
  form.code = '1'
  await vi.waitFor(() => expect(form.error).toBe(''))
})

it('sends one message for two taps, and none while the form is on its way', async () => {
  const { sendCode, submit } = open()
  const request = vi.fn(async () => ({ ok: true as const, data: { challengeId: 'first' } }))
  // The first call sets isSendingCode before it awaits anything, so the second already sees it and
  // returns undefined.
  await Promise.all([sendCode(request), sendCode(request)])
  // submit sets isSubmitting before it runs the work, so this third attempt sends nothing either.
  await submit(async () => void (await sendCode(request)))
  expect(request).toHaveBeenCalledOnce()
})

it("leaves nothing of one person's code to the next", async () => {
  const { form, countdown, sendCode } = open()
  await sendCode(async () => {
    // The owner of the session changes while the request is under way. sendCode compares the
    // owners afterwards and drops the reply, but resets isSendingCode first so that the next
    // person can ask for a code.
    signInAs('zhou')
    return { ok: true, data: { challengeId: 'of lin' } }
  })
  expect(form).toMatchObject({ challengeId: undefined, isSendingCode: false })
  expect(countdown.value).toBe(0)
})
