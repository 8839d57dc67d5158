/*
 * Runs the outcome page of a points purchase against a simulated phone and service, under fake
 * timers. Each case starts with an unpaid order for 60 points, whose buyer has been to the wallet
 * and back, and with the order's note written down. The cases then make requests fail, pay without
 * the page knowing, or cancel, and compare the heading, the button labels and the notices. Time
 * moves only through `pass`, so work that waits for a timer is started first and awaited
 * afterwards.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { losses } from '@/api/own-changes'
import { messages } from '@/platform/messages/message-state'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { checkoutPointOrderWechat } from '../../payments/point-order-checkout'
import { subscribePointsArrived } from '../../points-arrived'
import { readOrderNote, writeOrderNote } from '../points-order-note'
import PointsOutcomeScreen from './PointsOutcomeScreen.vue'
import { usePointsOutcome } from './use-points-outcome'

const ORDER = '/api/v1/point-orders/*'
const CANCEL = `${ORDER}/cancel`
/**
 * The same status 409 as a plain refusal, but this code says that the request is still being
 * worked on. A cancel answered like this stays in doubt, while a plain 409 ends it.
 */
const AT_WORK = { does: 'refuse', status: 409, code: 'idempotency_key_in_use' } as const

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
let orderId: string

/** An order whose buyer came back from the wallet without having paid. */
beforeEach(async () => {
  // Comes first, so that the timers started from here on obey `pass`.
  vi.useFakeTimers()
  phone = await openBuyerPhone()
  const order = await phone.call('/api/v1/point-orders', { packageId: 'points-60', idempotencyKey: 'one-wish' })
  orderId = String(order.orderId)
  // The wallet closes without paying for this one checkout. Below it is set to pay, so a case that
  // resumes the payment succeeds unless it changes the pose itself.
  phone.pose.wallet = 'leaves'
  // Not awaited at once: the checkout waits for time that only the next line lets pass.
  const paying = checkoutPointOrderWechat({ orderId })
  await pass(5000)
  await paying
  writeOrderNote(['one-wish', 'points-60', orderId])
  phone.pose.wallet = 'pays'
})
afterEach(() => phone.finish())
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
async function payOpenOrder(): Promise<void> {
  // Takes the first pending payment, which is enough as long as a case has one open order. It is
  // paid at the service directly, so the page has to find out by itself.
  const [open] = (await phone.readBooks()).payments.filter(({ state }) => state === 'pending')
  await phone.call('/dev/payments', { paymentId: open?.paymentId, isPaid: true })
}

async function openOutcome(more: Record<string, string> = {}) {
  const page = openPageSetup(usePointsOutcome, { orderId, ...more })
  // Enough for the first read, and well short of the 2500 ms that cases allow for the page's own
  // next check.
  await pass(50)
  const { view, actions } = page.result
  // A function, so that each call reads the view as it is then. A missing second button reads as
  // an empty string.
  const says = () => [view.value.heading, view.value.primary.label, view.value.secondary?.label ?? '']
  async function cancel(): Promise<void> {
    actions.ask()
    // Left running, so that a case can look at the page while the answer is still out.
    void actions.cancel()
    await pass(50)
  }
  return { ...page, ...page.result, says, cancel }
}

it('goes on paying the same order, says that the points are there, and forgets it only then', async () => {
  const arrived = vi.fn()
  const stop = subscribePointsArrived(arrived)
  const page = await openOutcome()
  expect(page.says()).toEqual(['待付款', '取消订单', '继续支付 ¥6.00'])
  expect(readOrderNote()).not.toBeNull()
  void page.actions.resume()
  await pass(8000)
  expect(page.says()).toEqual(['积分已到账', '返回积分中心', '去创作'])
  expect(page.view.value.amount).toBe('+60 积分')
  // One arrival told, no note left, and 5060 points: the 60 bought now and 5000 from before.
  expect([arrived.mock.calls.length, readOrderNote(), await phone.readPoints()]).toEqual([1, null, 5060])
  stop()
})

it('lets the order speak for itself when its buyer is back from a wallet that has said nothing', async () => {
  phone.pose.wallet = 'leaves'
  const page = await openOutcome()
  page.followApp()
  void page.actions.resume()
  await pass(1500)
  expect([page.says()[0], messages.state.toast]).toEqual(['待付款', undefined])
})

it('asks nobody for money who has just paid while the payment service can’t be asked', async () => {
  // Without `times` the fault lasts until the faults are deleted further down, so asking again in
  // between fails as well.
  await phone.fail({ path: '/api/v1/point-orders/*/reconcile', does: 'refuse', status: 503 })
  const paying = checkoutPointOrderWechat({ orderId })
  await pass(1500)
  await paying
  const page = await openOutcome()
  const { canRefresh, notices } = page.view.value
  // Their word counts for nothing: they may have left the wallet without paying.
  expect(page.says()).toEqual(['交易结果待确认', '取消订单', '继续支付 ¥6.00'])
  expect([canRefresh, notices]).toEqual([true, ['暂时查不到支付结果，可稍后在订单记录查看。']])
  page.refresh()
  await pass(50)
  expect([page.says()[0], page.view.value.notices]).toEqual(['交易结果待确认', notices])

  // A second page, opened only to look, shows the same doubt. The failed check is therefore
  // remembered for the order and not just by the page that made it.
  const onlyLooking = await openOutcome({ from: 'points-records' })
  expect([onlyLooking.says()[0], onlyLooking.view.value.notices]).toEqual(['交易结果待确认', notices])

  // The first page is closed before the refresh, so the good news must come from the second page's
  // own question.
  await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  page.close()
  onlyLooking.refresh()
  await pass(50)
  expect(onlyLooking.says()[0]).toBe('积分已到账')
})

it('asks nobody for money who had looked back into the app before they paid', async () => {
  // The money is paid, but the service doesn't hear of it until this is switched off again.
  await phone.call('/dev/finance', { isProviderSilent: true })
  await payOpenOrder()
  const page = await openOutcome()
  await pass(2500)
  const unknown = ['交易结果待确认', '取消订单', '继续支付 ¥6.00', '暂时查不到支付结果，可稍后在订单记录查看。']
  expect([...page.says(), ...page.view.value.notices]).toEqual(unknown)
  // Looking again on return must not clear the doubt, because nothing new has been learned.
  page.hide()
  page.show()
  await pass(50)
  expect([...page.says(), ...page.view.value.notices]).toEqual(unknown)
  await phone.call('/dev/finance', { isProviderSilent: false })
  await pass(2500)
  expect(page.says()[0]).toBe('积分已到账')
})

it('takes an answer that it can’t read for a check that has failed', async () => {
  const client = getConsumerApiClient()
  // Bound before the spy takes its place; otherwise the replacement would call itself without end.
  const ask = client.request.bind(client)
  const answers = vi.spyOn(client, 'request').mockImplementation(async (path, options) => {
    // Only the answer to the check is emptied. The order itself can still be read, so the doubt
    // comes from an answer that arrived but couldn't be decoded.
    const reply = await ask(path, options)
    return path.endsWith('/reconcile') ? { ...reply, data: {} } : reply
  })
  onTestFinished(() => answers.mockRestore())
  const page = await openOutcome()
  await pass(2500)
  expect(page.says()[0]).toBe('交易结果待确认')
})

it('says so no longer once the payment service knows of no money', async () => {
  // Only the first check fails. The page's next one gets through, learns that nothing was paid,
  // and the plain wording returns.
  await phone.fail({ path: '/api/v1/point-orders/*/reconcile', does: 'refuse', status: 503, times: 1 })
  phone.pose.wallet = 'leaves'
  const paying = checkoutPointOrderWechat({ orderId })
  await pass(1500)
  await paying
  const page = await openOutcome()
  expect(page.says()[0]).toBe('交易结果待确认')
  await pass(2500)
  expect([...page.says(), ...page.view.value.notices]).toEqual(['待付款', '取消订单', '继续支付 ¥6.00'])
  // A new page starts without the old one's state, which shows that the remembered doubt is gone
  // too.
  closePageSetups()
  expect((await openOutcome()).says()[0]).toBe('待付款')
})

it.each<[string, FaultOrder | undefined, string]>([
  ['the order waits for its payment', undefined, '继续支付 ¥6.00'],
  ['it may have been paid', { path: `${ORDER}/reconcile`, does: 'refuse', status: 503 }, '重新查询'],
  ['the same check is still at work', { path: `${ORDER}/reconcile`, ...AT_WORK }, '重新查询'],
  ['its cancel got no answer', { path: CANCEL, does: 'drop-request' }, '重新查询'],
  ['it can’t be read', { path: ORDER, does: 'drop-request' }, '重新查询'],
  ['it is nobody’s to read', { path: ORDER, does: 'refuse', status: 404 }, '返回积分中心'],
])('has one red button: %s', async (_name, fault, label) => {
  // Set before the page opens, so that the first read can already meet it. The fault on cancelling
  // has no effect until the cancel is sent below.
  if (fault) await phone.fail(fault)
  const { view, cancel } = await openOutcome()
  if (fault?.path === CANCEL) await cancel()
  await pass(2500)
  const screen = mount(PointsOutcomeScreen, { props: { view: view.value, facts: [] } })
  // Compares the whole list of filled buttons, so a second red button fails the case just as a
  // wrong label does.
  expect(screen.findAll('.app-button--filled').map((button) => button.text())).toEqual([label])
})

it('remembers an order that was paid as long as its points are on their way', async () => {
  const client = getConsumerApiClient()
  const ask = client.request.bind(client)
  const answers = vi.spyOn(client, 'request').mockImplementation(async (...request) => {
    const reply = await ask(...request)
    // Marks each reply as paid and leaves the rest of the order as it was: the money is in, the
    // points are not.
    return { ...reply, data: Object.assign(reply.data as object, { paymentState: 'succeeded' }) }
  })
  onTestFinished(() => answers.mockRestore())
  const page = await openOutcome()
  // The third entry of the note is the order's id, as written before each case.
  expect([page.says()[0], readOrderNote()?.[2]]).toEqual(['交易结果待确认', orderId])
})

it.each([
  ['reads by itself that somebody has paid meanwhile', {}, '积分已到账'],
  ['doesn’t have the payment service asked for who only looks', { from: 'points-records' }, '待付款'],
])('%s', async (_name, query, heading) => {
  const page = await openOutcome(query)
  // Paid only after the first read, so the heading can change only if the page has the payment
  // checked by itself. Opened from the records it doesn't, and the order still waits for payment.
  await payOpenOrder()
  await pass(2500)
  expect(page.says()[0]).toBe(heading)
})

const IN_DOUBT = ['交易结果待确认', '重新查询', '']
const CANCELLED = ['订单已取消', '返回积分中心', '重新购买']
const PAYABLE = ['待付款', '取消订单', '继续支付 ¥6.00']
/**
 * Searches by the start of the key, as the rest of it holds the origin, the user and the order.
 */
const cancelNotes = () => Object.keys(localStorage).filter((key) => key.startsWith('lumo.points.cancel'))

// When only the answer is lost, the order is already cancelled and the new page reads that at
// once. When the request is lost or still at work, the page stays in doubt until the cancel has
// been sent again.
it.each([
  ['nothing is lost', undefined, CANCELLED],
  ['the answer is lost', { does: 'drop-answer' }, CANCELLED],
  ['the request is lost', { does: 'drop-request' }, IN_DOUBT],
  ['the server is still at work on it', AT_WORK, IN_DOUBT],
] as const)(
  'offers nothing else while a cancel may have worked, and sends it again: %s',
  async (_name, fault, says) => {
    const first = await openOutcome()
    if (fault) await phone.fail({ path: CANCEL, times: 1, ...fault })
    await first.cancel()
    // Takes away the page's own state, so the later page can know of the cancel only from the
    // stored note.
    closePageSetups()
    const later = await openOutcome({ from: 'points-records' })
    expect(later.says()).toEqual(says)
    await pass(2500)
    expect([later.says(), cancelNotes()]).toEqual([CANCELLED, []])
  },
)

// After a lost try only a clear refusal settles the matter: 409 makes the order payable again,
// while 429 says nothing of the first try and leaves the doubt. The refused case keeps the unclear
// heading, because a cancel also counts as a check for money and this one failed.
it.each<[string, Partial<FaultOrder> | undefined, string[]]>([
  ['is refused', { does: 'refuse', status: 409 }, ['交易结果待确认', ...PAYABLE.slice(1)]],
  ['isn’t taken now', { does: 'refuse', status: 429 }, IN_DOUBT],
  ['is still at work', AT_WORK, IN_DOUBT],
  ['finds money', undefined, ['积分已到账', '返回积分中心', '去创作']],
])('sends a lost cancel again when its buyer looks again: the second one %s', async (_name, fault, says) => {
  const page = await openOutcome()
  // Used up by the first cancel, so the fault set after it meets the second one.
  await phone.fail({ path: CANCEL, does: 'drop-request', times: 1 })
  await page.cancel()
  if (fault) await phone.fail({ path: CANCEL, times: 1, ...fault } as FaultOrder)
  else await payOpenOrder()
  page.refresh()
  await pass(50)
  expect(page.says()).toEqual(says)
  // Compares the array itself and not its contents: a case in doubt has to pass IN_DOUBT, not a
  // copy of it.
  expect(messages.state.toast?.text).toBe(says === IN_DOUBT ? '订单状态暂无变化，请稍后再查询。' : undefined)
})

// The last number counts all cancels sent, the buyer's own included. A note that names another
// payment or can't be read matches nothing, so the count stays at 1.
it.each<[string, Partial<FaultOrder>, string | undefined, number]>([
  ['while the first one is on its way', { does: 'answer-late', delayMs: 10_000 }, undefined, 1],
  ['for another payment', { does: 'drop-request' }, '["another-payment","real"]', 1],
  ['for a note that can’t be read', { does: 'drop-request' }, 'spoiled', 1],
  ['but one that was lost, each time', { does: 'drop-request' }, undefined, 3],
])('sends no cancel again %s', async (_name, fault, note, times) => {
  const calls = vi.spyOn(getConsumerApiClient(), 'request')
  const page = await openOutcome()
  await phone.fail({ path: CANCEL, ...fault } as FaultOrder)
  await page.cancel()
  const [key = ''] = cancelNotes()
  // The note is a JSON text that is stored as a JSON string, hence the second encoding. The
  // spoiled one is valid JSON but no string.
  if (note) localStorage.setItem(key, note === 'spoiled' ? '{}' : JSON.stringify(note))
  // Long enough for two repeats, which with the first cancel make 3, and shorter than the 10,000
  // ms of the late answer, so that one is still on its way.
  await pass(7000)
  expect(calls.mock.calls.filter(([path]) => path.endsWith('/cancel'))).toHaveLength(times)
  calls.mockRestore()
})

it('says that it has found nothing of a cancel only once it has looked', async () => {
  // These values are shared by the whole module, so they are put back when the case ends. With
  // 1000 ms here the page goes on saying that it is confirming, and admits that it found nothing
  // only after that second.
  Object.assign(losses, { atWorkMs: 1000, lastLossMs: -Infinity })
  onTestFinished(() => void Object.assign(losses, { atWorkMs: 0, lastLossMs: -Infinity }))
  const page = await openOutcome()
  await phone.fail({ path: '/api/v1/point-orders/*/cancel', does: 'drop-request', times: 1 })
  await page.cancel()
  // While the cancel is being confirmed there is no offer to ask again, since the page is already
  // doing so.
  expect([page.view.value.notices, page.view.value.canRefresh]).toEqual([['正在确认取消结果…'], false])
  await pass(1000)
  expect(page.view.value.notices).toEqual(['暂未查到取消结果，可稍后在订单记录查看。'])
})

it('shows nothing of it to the next person, and keeps its note for its buyer', async () => {
  const page = await openOutcome()
  await phone.signInAs('xiaoman')
  await pass(50)
  // The next person reads no note, yet the buyer finds it again below: it is kept for its owner
  // and not deleted when the account changes.
  expect([page.view.value.notices, page.facts.value, readOrderNote()]).toEqual([['这笔订单已不可访问。'], [], null])
  await phone.signInAs('chenmo')
  await pass(50)
  expect([page.says()[0], readOrderNote()?.[2]]).toEqual(['待付款', orderId])
})
