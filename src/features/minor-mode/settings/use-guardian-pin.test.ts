/*
 * Drives the form for the guardian's PIN against a phone with a service behind it, through wrong
 * and incomplete PINs, another phone that switches first, and answers that get lost. The helper
 * `type` reads the status before it opens a form, so the form begins knowing whether the mode is
 * on. `done` adds up how often the forms of a test have reported that they are finished.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { nextTick } from 'vue'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { minorModeStatus } from '../minor-mode-state'
import { refreshMinorModeStatus } from '../minor-mode-status'
import { useGuardianPin } from './use-guardian-pin'

let phone: CreationPhone
let done: number
beforeEach(async () => {
  phone = await openCreationPhone()
  done = 0
})
afterEach(() => phone.close())

async function type(isDisabling: boolean, pin: string, confirmation = '') {
  await refreshMinorModeStatus()
  const form = useGuardianPin(isDisabling, () => (done += 1))
  Object.assign(form.pin, { value: pin })
  Object.assign(form.confirmation, { value: confirmation })
  // The watcher that strips the typed text down to four digits runs with the next tick, so submit
  // has to wait for it.
  await nextTick()
  await form.submit()
  return { error: form.error.value, pin: form.pin.value, isOn: form.isOn.value, isDisabling: form.isDisabling.value }
}

it('begins the mode with a new PIN, and ends it with the same one', async () => {
  // Of `1a2b3c4d5` the digits 12345 stay, cut to 1234, which matches the confirmation.
  expect(await type(false, '1a2b3c4d5', '1234')).toMatchObject({ error: '', isOn: true })
  expect(await type(true, '4321')).toMatchObject({ error: '监护密码不正确，请重新输入', pin: '4321' })
  expect([await type(true, '1234'), done]).toMatchObject([{ error: '' }, 2])
})

it('asks who opens the form for a new PIN while the mode is on for the one that is set', async () => {
  await type(false, '1234', '1234')
  const answer = { error: '监护密码不正确，请重新输入', isDisabling: true }
  expect(await type(false, '4321', '4321')).toMatchObject(answer)
  // Ending the mode needs no confirmation. The finished form keeps `isDisabling`, so it doesn't
  // turn into one for a new PIN.
  expect(await type(false, '1234')).toMatchObject({ error: '', isDisabling: true, isOn: false })
  expect(minorModeStatus.value?.enabled).toBe(false)
})

it('asks for the PIN that is set as soon as it is known that the mode is on', async () => {
  await refreshMinorModeStatus()
  const form = useGuardianPin(false, () => (done += 1))
  await phone.call('/api/v1/minor-mode/enable', { pin: '1234', confirmation: '1234' })
  Object.assign(form.pin, { value: '4321' })
  await nextTick()
  // Nothing was sent from this form, so the news empties it and turns it round instead of
  // finishing it.
  await refreshMinorModeStatus()
  expect([done, form.isDisabling.value, form.pin.value]).toEqual([0, true, ''])
  expect(await type(true, '1234')).toMatchObject({ error: '' })
})

it('tells nobody that the mode is on with the PIN they chose while another phone has switched it on with its own', async () => {
  await refreshMinorModeStatus()
  await phone.call('/api/v1/minor-mode/enable', { pin: '1234', confirmation: '1234' })
  const form = useGuardianPin(false, () => (done += 1))
  Object.assign(form.pin, { value: '4321' })
  Object.assign(form.confirmation, { value: '4321' })
  await nextTick()
  // The failure counts as a wrong PIN and takes `hasTried` back. Otherwise the form would take the
  // other phone's switch for its own and show `isOn`.
  await form.submit()
  await nextTick()
  expect([done, form.isOn.value, form.isDisabling.value, form.pin.value]).toEqual([0, false, true, ''])
  expect(await type(true, '1234')).toMatchObject({ error: '' })
})

it.each<[string, boolean, string[]]>([
  ['was switched on, and every answer got lost', false, ['']],
  ['was switched on, and only its PIN could not be checked', false, ['/enable', '/manage']],
  ['was switched off, and every answer got lost', true, ['']],
])('has done its work once it is known that the mode %s', async (_name, wasOn, lost) => {
  if (wasOn) await type(false, '1234', '1234')
  await refreshMinorModeStatus()
  // Setting the mode up has called `done` already.
  done = 0
  for (const path of lost) {
    // An empty entry becomes `/api/v1/minor-mode*`, which covers the reading as well as the
    // changes.
    await phone.call('/dev/faults', { path: `/api/v1/minor-mode${path}${path ? '' : '*'}`, does: 'drop-answer' })
  }
  const form = useGuardianPin(false, () => (done += 1))
  Object.assign(form.pin, { value: '1234' })
  Object.assign(form.confirmation, { value: '1234' })
  await nextTick()
  await form.submit()
  await phone.call('/dev/faults', {}, 'DELETE')
  // Typing takes the message away.
  Object.assign(form.pin, { value: '123' })
  await nextTick()
  await refreshMinorModeStatus()
  // The form is finished by the reading alone, because it had tried. After switching off it calls
  // `done` by itself; after switching on it waits for another submit.
  expect([minorModeStatus.value?.enabled, form.isOn.value, done]).toEqual([!wasOn, !wasOn, wasOn ? 1 : 0])
  // A finished form skips the check, or this submit would fail on the short PIN.
  await form.submit()
  await refreshMinorModeStatus()
  expect([minorModeStatus.value?.enabled, form.error.value]).toEqual([!wasOn, ''])
})

it.each([
  ['123', '123', '请输入 4 位数字密码'],
  ['1234', '1235', '两次输入的监护密码不一致'],
])('sends nothing that is not whole: %s, %s', async (pin, confirmation, error) => {
  expect([await type(false, pin, confirmation), done]).toMatchObject([{ error }, 0])
})
