/*
 * Drives an order page through visits, faults and a change of user, and checks what remains on it:
 * the order's id and the message. Opening the page waits for its first reading to end, so a test
 * that changes something afterwards starts from a settled page. Faults are set on the orders'
 * route and are met by the page's own readings.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import type { FaultOrder } from '../../../../service/fault-orders'
import { awaitPaymentCallback } from '../payments/payment-wait'
import { loadOrderDetail } from './order-detail'
import { useOrderPage } from './use-order-page'

const ORDERS = '/api/v1/promotion-orders/*'

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone('buttons', 'linwan')
})
afterEach(() => {
  closePageSetups()
  phone.close()
})

async function openOrder(id = 'promotion-completed') {
  const texts = { gone: 'gone', failed: 'failed' }
  const page = openPageSetup(() => useOrderPage({ read: () => loadOrderDetail('hot-promo', id), texts }))
  const { order, message, isReading } = page.result
  const settle = () => expect.poll(() => isReading.value).toBe(false)
  await settle()
  return {
    ...page,
    settle,
    look: () => [order.value?.id ?? null, message.value],
    async comeBack(fault: FaultOrder): Promise<void> {
      await phone.call('/dev/faults', fault)
      // The fault is already in place here, so the reading of the new visit meets it.
      page.hide()
      page.show()
      await settle()
    },
  }
}

// The failed text is set only where no order is shown, so a dropped request leaves the order and
// an empty message. A 404 clears the order.
it.each<[string, FaultOrder, (string | null)[]]>([
  ['without a network', { path: ORDERS, does: 'drop-request' }, ['promotion-completed', '']],
  ['after the order was taken away', { path: ORDERS, does: 'refuse', status: 404 }, [null, 'gone']],
])('shows what is still true when somebody comes back %s', async (_name, fault, expected) => {
  const page = await openOrder()
  expect(page.look()).toEqual(['promotion-completed', ''])
  await page.comeBack(fault)
  expect(page.look()).toEqual(expected)
})

it('reads an order while a wallet still owes another page its answer', async () => {
  let answer = (_word: string): void => undefined
  // The page under test passes no `isPaying`, so a payment open elsewhere doesn't count as
  // covering it.
  const paying = awaitPaymentCallback('', (settle) => (answer = settle))
  expect((await openOrder()).look()).toEqual(['promotion-completed', ''])
  answer('')
  await paying
})

it('says why there is nothing to see, and reads it when asked again', async () => {
  // Only one request is dropped, so the later `load` gets its answer.
  await phone.call('/dev/faults', { path: ORDERS, does: 'drop-request', times: 1 })
  const page = await openOrder()
  expect(page.look()).toEqual([null, 'failed'])
  await page.result.load()
  expect(page.look()).toEqual(['promotion-completed', ''])
})

it('shows nobody the order of whoever had the phone before, however late it comes', async () => {
  const page = await openOrder()
  await phone.call('/dev/faults', { path: ORDERS, does: 'answer-late', delayMs: 100, times: 1 })
  void page.result.load()
  await phone.signInAs('chenmo')
  // Outlasts the 100 ms of the late answer, which then belongs to a visit that is over. 'gone'
  // comes from the second person's own reading, as starting anew clears the message.
  await new Promise((resolve) => setTimeout(resolve, 150))
  await page.settle()
  expect(page.look()).toEqual([null, 'gone'])
})
