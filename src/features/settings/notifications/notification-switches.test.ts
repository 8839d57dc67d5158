/*
 * Tests the shared notification switches on a phone from the test support, whose '/dev/faults'
 * call makes chosen requests go wrong. The switches live outside any single call of
 * `useNotificationSwitches`, so the helper `isOn` can call it anew and still see what a test has
 * just done.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { openPageSetup } from '../../../../tests/support/page-setup'
import { useNotificationSwitches } from './notification-switches'

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone()
})
afterEach(() => phone.close())

const isOn = (kind: string) =>
  useNotificationSwitches().switches.value.data?.items.find((one) => one.kind === kind)?.subscribed
/**
 * Only PUT is hit, so the switches can still be read after the fault is set.
 */
const lose = (does: string) =>
  phone.call('/dev/faults', { path: '/api/v1/notifications/preferences', method: 'PUT', does })

it('switches what the server has confirmed', async () => {
  const { switches, load, save, saveMaster } = useNotificationSwitches()
  await load()
  await save('system', false)
  expect([isOn('system'), isOn('interaction'), switches.value.status]).toEqual([false, true, 'ready'])
  await saveMaster(false)
  expect(switches.value.data?.enabled).toBe(false)
})

it('locks all switches after a lost answer, until they are read again', async () => {
  const { switches, load, save } = useNotificationSwitches()
  await load()
  await lose('drop-answer')
  await save('system', false)
  expect([switches.value.status, switches.value.message]).toEqual(['error', '保存结果暂未确认，请重新读取后再操作。'])
  // The server has taken the change, as the reading below shows, but without an answer the old
  // value stays on display.
  expect(isOn('system')).toBe(true)
  // Nothing comes of this one, because the state is still 'error' from the lost answer.
  await save('earnings', false)
  expect(isOn('earnings')).toBe(true)
  await load(true)
  expect([isOn('system'), switches.value.status]).toEqual([false, 'ready'])
})

it('tells who has left the page that a switch may stand as before', async () => {
  const page = openPageSetup(useNotificationSwitches)
  await page.result.load()
  await lose('drop-request')
  // Not awaited yet: the page has to close while the save is under way, so that its failure has no
  // page left and goes to a toast.
  const saving = page.result.save('system', false)
  page.close()
  await saving
  expect(messages.state.toast?.text).toBe('通知设置：保存结果暂未确认，请重新读取后再操作。')
})

it('keeps the switches when reading them again fails', async () => {
  const { switches, load } = useNotificationSwitches()
  await load()
  await phone.call('/dev/faults', { path: '/api/v1/notifications/preferences', does: 'refuse', status: 503 })
  await load(true)
  expect([switches.value.status, isOn('system')]).toEqual(['ready', true])
})

it("shows nobody somebody else's switches", async () => {
  const { load } = useNotificationSwitches()
  // Begun for one person and finished after another has signed in, so its answer must reach
  // neither of them.
  const reading = load()
  await phone.signInAs('xiaoman')
  await reading
  expect(useNotificationSwitches().switches.value.data).toBeNull()
  await load()
  expect(isOn('system')).toBe(true)
})
