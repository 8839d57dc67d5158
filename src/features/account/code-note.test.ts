/*
 * Checks what the phone remembers of a text message code while its user is away reading it. The
 * pages are used as a user would, then `endApp` takes away all but the lasting storage, and the
 * reopened page must go on from there. The note belongs to whoever asked for the code, never
 * contains the code, and goes once it has served or ended.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useDeletionRequest } from '@/features/settings/closure/use-deletion-request'
import { signOut } from '../../../tests/support/account-app'
import { openOwnPhone, type OwnPhone } from '../../../tests/support/own-phone'
import { closePageSetups } from '../../../tests/support/page-setup'
import { forgetEndedCodes } from './code-note'
import { usePasswordChange } from './security/use-password-change'
import { usePasswordRecovery } from './security/use-password-recovery'
import { usePhoneVerification } from './security/use-phone-verification'
import { forgetSentSmsCode, readSentSmsCode, sendSmsCode } from './sms-challenge'
import { createSmsCooldowns, smsWaits } from './sms-cooldowns'

const OWN = '13800010001'

let phone: OwnPhone
beforeEach(async () => {
  // Other timers stay real, so that work waiting on them goes on by itself. `setSystemTime` moves
  // the date without firing the intervals.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  phone = await openOwnPhone()
})
afterEach(() => {
  phone.close()
  window.localStorage.clear()
  vi.useRealTimers()
})

/**
 * The whole storage as one text, so that a test can look for a value without knowing its key.
 */
const readStorage = (): string => JSON.stringify(window.localStorage)

/** As a phone does while its user reads a message: only the storage outlives that. */
function endApp(): void {
  closePageSetups()
  window.sessionStorage.clear()
  // The waits are held in memory. With fresh ones, a countdown that goes on must come from the
  // stored note.
  smsWaits.byPhone = createSmsCooldowns()
}

interface CodePage {
  form: { code: string; challengeId?: string }
  countdown: { value: number }
  sendCode(): Promise<unknown>
  submit(): Promise<void>
}

it.each<[what: string, use: () => CodePage, road: string]>([
  ['a new number', usePhoneVerification, 'navigate /pages/me/change-phone-new'],
  ['a new password', usePasswordChange, 'redirect /pages/me/password-success'],
  ['leaving', useDeletionRequest, 'relaunch /pages/me/account-closure'],
])('takes the code for %s from its owner, also when the phone has ended the app', async (_what, use, road) => {
  await phone.open(use).result.sendCode()
  const code = await phone.readCode(OWN)
  vi.setSystemTime(Date.now() + 20_000)
  endApp()
  await phone.signInAs('chenmo')
  const { form: othersForm, countdown: othersCountdown } = phone.open(use).result
  // Somebody else on the same phone sees neither the challenge nor the wait.
  expect([othersForm.challengeId, othersCountdown.value]).toEqual([undefined, 0])
  endApp()
  await phone.signInAs('linwan')
  const page = phone.open(use).result
  // The wait is 60 seconds, and 20 have passed since the code was sent.
  expect(page.countdown.value).toBe(40)
  expect(readStorage()).not.toContain(code)
  Object.assign(page.form, { code, password: 'rain2026', confirmPassword: 'rain2026' })
  await page.submit()
  expect(phone.opened.at(-1)).toContain(road)
  expect(readStorage()).not.toContain('sentSmsCode')
})

it('knows the number and the code again of somebody who has forgotten their password', async () => {
  signOut()
  const { setPhone, sendCode } = phone.open(usePasswordRecovery).result
  setPhone(OWN)
  await sendCode()
  endApp()
  const page = phone.open(usePasswordRecovery).result
  expect([page.form.phone, page.countdown.value]).toEqual([OWN, 60])
  page.form.code = await phone.readCode(OWN)
  await page.submit()
  expect(phone.opened.at(-1)).toContain('navigate /pages/auth/forgot-set?token=')
})

// The second login code replaces the first, and the number given for `phone_change` is never
// written down. So just the number ending in 3 may be found in the storage.
it('keeps the newest code until it has served or ended, and none that went to a new number', async () => {
  await sendSmsCode('13900000001', 'login')
  const { challengeId } = readSentSmsCode('login') ?? {}
  await sendSmsCode('13900000002', 'phone_change')
  await sendSmsCode('13900000003', 'login')
  expect(readStorage()).not.toMatch(/1390000000[12]/)
  // This is the id of the first login code. Forgetting it late must leave the newer note alone.
  forgetSentSmsCode(challengeId)
  // The two steps reach 299 and 301 seconds, on either side of a life of five minutes.
  vi.setSystemTime(Date.now() + 299_000)
  forgetEndedCodes()
  expect(readSentSmsCode('login')).toMatchObject({ phone: '13900000003' })
  vi.setSystemTime(Date.now() + 2000)
  forgetEndedCodes()
  expect(readStorage()).not.toContain('13900000003')
})
