/*
 * Walks through a change of phone number with a test phone: the current number is proved, the new
 * one gets a code, and the submit ends in a receipt or back at the first step. proveCurrent has to
 * run before openNewNumber, because the second step leads away when no proof is stored. The tests
 * then disturb the change call or the proof and read the outcome from the form and from
 * phone.opened.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { openOwnPhone, type OwnPhone } from '../../../../tests/support/own-phone'
import { accountSecuritySnapshot } from './account-security-snapshot'
import { usePhoneChange } from './use-phone-change'
import { usePhoneChangeReceipt } from './use-phone-change-receipt'
import { usePhoneVerification } from './use-phone-verification'

const OWN = '13800010001'
const CHANGE = '/api/v1/auth/phone-change'
const VERIFY_AGAIN = 'redirect /pages/me/change-phone-verify'

let phone: OwnPhone
/** Another one for each test: a number gets one message in a minute. */
let newNumber = '13900001233'
beforeEach(async () => {
  // The first test thus uses 13900001234.
  newNumber = String(Number(newNumber) + 1)
  vi.useFakeTimers()
  phone = await openOwnPhone()
})
afterEach(() => {
  phone.close()
  vi.useRealTimers()
})

async function proveCurrent(): Promise<void> {
  const { result: step } = phone.open(usePhoneVerification)
  await vi.waitFor(() => expect(step.facts.maskedPhone).toBe('138****0001'))
  await step.sendCode()
  step.form.code = await phone.readCode(OWN)
  await step.submit()
  // Checks the log and empties it, so that later checks see only what the second step opens.
  expect(phone.opened.splice(0)).toEqual(['navigate /pages/me/change-phone-new'])
}

async function openNewNumber() {
  const { result: step, show } = phone.open(usePhoneChange)
  step.setPhone(newNumber)
  await step.sendCode()
  step.form.code = await phone.readCode(newNumber)
  return { step, show }
}

/** With the time that it takes to find out what became of a lost answer. */
async function submitAndWait({ submit }: { submit(): Promise<void> }): Promise<void> {
  const submitting = submit()
  // Waits inside the submit run on the faked clock, so it is moved on before the submit is
  // awaited.
  await vi.advanceTimersByTimeAsync(5000)
  await submitting
}

const receiptKeyIn = (address = ''): string => /^redirect \S+\?receiptKey=(phone-change-\S+)$/.exec(address)?.[1] ?? ''

it('leads to the new number, also after a wrong code, and shows once that it is theirs', async () => {
  await proveCurrent()
  const { step } = await openNewNumber()
  const right = step.form.code
  // Differs from the right code even when that happens to be 000000.
  step.form.code = right === '000000' ? '000001' : '000000'
  await step.submit()
  expect(step.form).toMatchObject({ errorField: 'code', error: '验证码不对，请核对或重新获取' })
  step.form.code = right
  await step.submit()
  const receiptKey = receiptKeyIn(phone.opened.at(-1))
  expect(phone.open(usePhoneChangeReceipt, { receiptKey }).result.receipt.value?.maskedPhone).toBe(
    `139****${newNumber.slice(-4)}`,
  )
  // The first opening used the receipt up.
  expect(phone.open(usePhoneChangeReceipt, { receiptKey }).result.receipt.value).toBeNull()
  expect(accountSecuritySnapshot.read()?.facts.maskedPhone).toBe(`139****${newNumber.slice(-4)}`)
})

it.each<[name: string, alsoLost: string[]]>([
  ['at once', []],
  ['with the next try', ['/api/v1/auth/me']],
])('finds out that the number has changed when the answer was lost: %s', async (_name, alsoLost) => {
  await proveCurrent()
  const { step } = await openNewNumber()
  // When the profile is lost as well, the check cannot compare numbers and the failure stands. The
  // next try is refused, since the proof has served, but the profile then shows the new number and
  // that counts as success.
  for (const path of [CHANGE, ...alsoLost]) await phone.fail({ path, does: 'drop-answer' })
  await submitAndWait(step)
  await phone.clearFaults()
  if (alsoLost.length > 0) await submitAndWait(step)
  expect(receiptKeyIn(phone.opened.at(-1))).not.toBe('')
})

it('finds it out, too, when the web view has sent it once more by itself', async () => {
  await proveCurrent()
  const { step } = await openNewNumber()
  // Here no answer is lost: the page gets the refusal of the second call, although the first has
  // changed the number.
  phone.repeatCalls(CHANGE)
  await submitAndWait(step)
  expect(receiptKeyIn(phone.opened.at(-1))).not.toBe('')
})

it('says so when it has not, and takes the same code once more', async () => {
  await proveCurrent()
  const { step } = await openNewNumber()
  // The request never arrives, so the account still shows the old number and the network failure
  // is passed on. The code is unused and serves again.
  await phone.fail({ path: CHANGE, does: 'drop-request' })
  await submitAndWait(step)
  expect(step.form).toMatchObject({ errorField: 'form', error: '网络异常，请稍后重试' })
  await phone.clearFaults()
  await step.submit()
  expect(receiptKeyIn(phone.opened.at(-1))).not.toBe('')
})

it('asks for a code of the new number before anything else, and keeps what was proved', async () => {
  await proveCurrent()
  const { result: step } = phone.open(usePhoneChange)
  step.setPhone(newNumber)
  step.form.code = '123456'
  // The missing code is told at its own field. Leading back to the first step would throw away a
  // good proof.
  await step.submit()
  expect(step.form).toMatchObject({ errorField: 'code', error: '验证码不对，请核对或重新获取' })
  expect(phone.opened).toEqual([])
})

// The proof lives 300 seconds, so after 300,000 ms none are left. It is also tied to the access
// token it was given for, and in the last case only the service turns it down.
it.each<[name: string, end: () => unknown]>([
  ['after five minutes', () => vi.advanceTimersByTime(300_000)],
  ['with a new access token', () => getConsumerApiClient().refreshSession()],
  [
    'when the service says so',
    () => phone.fail({ path: CHANGE, does: 'refuse', status: 400, code: 'phone_change_proof_expired' }),
  ],
])('begins anew once the proof of the present number is no longer good: %s', async (_name, end) => {
  await proveCurrent()
  const { step } = await openNewNumber()
  await end()
  await submitAndWait(step)
  expect(phone.opened).toEqual([VERIFY_AGAIN])
})

it('opens no new number without that proof', () => {
  expect(phone.open(usePhoneChange).result.isReady.value).toBe(false)
  expect(phone.opened).toEqual([VERIFY_AGAIN])
})
