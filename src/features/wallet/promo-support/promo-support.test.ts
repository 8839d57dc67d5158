/*
 * Runs the promo support of a page against a simulated phone and server, on a fake clock. Before a
 * test a buyer is signed in and a page scope is opened, whose `support` the tests press and read.
 * Timers stand still until `pass` or `visitWallet` moves them, so calls that wait for a wallet are
 * started without `await` and the clock is advanced afterwards. Opening the page again stands for
 * a restart: the scope is new, while the phone keeps what was ordered on it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { messages } from '@/platform/messages/message-state'
import type { Pose } from '../../../../dev/posed-phone/pose'
import type { FaultOrder } from '../../../../service/fault-orders'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { createPromoWants } from './promo-wants'
import { createSupportPanel } from './support-panel'
import { usePromoSupport, type PromoActionId, type PromoSupport } from './use-promo-support'

const LAMPS = 'promo-lamps'
const SWORD = 'promo-sword'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
let page: ReturnType<typeof effectScope>
let support: PromoSupport
let isSignedIn: boolean
/**
 * Shared by the whole file. Tests swipe by setting it, and `openHome` puts it back to the lamps
 * video.
 */
const watched = shallowRef<string | null>(null)

/**
 * The async variant lets promises settle between timers, so chains of calls and waits get through
 * in one go.
 */
const pass = (ms = 100) => vi.advanceTimersByTimeAsync(ms)
/** Long enough for every answer of a wallet. */
const visitWallet = () => pass(95_000)

/**
 * Stops the page before, if there is one, and sets up a new one. `phone` isn't touched, so
 * whatever the new page knows about earlier orders it has found outside its old scope.
 */
async function openHome(): Promise<void> {
  page?.stop()
  page = effectScope()
  watched.value = LAMPS
  const made = page.run(() =>
    usePromoSupport(
      () => watched.value,
      () => isSignedIn,
    ),
  )
  // `run` gives nothing when a scope is no longer active, hence the check.
  if (made) support = made
  await pass()
}

// The fake clock has to come first: `openHome` waits by advancing it.
beforeEach(async () => {
  vi.useFakeTimers()
  isSignedIn = true
  phone = await openBuyerPhone('xiaoman')
  await openHome()
})
// Real timers come back last, because the wait at the top needs the fake ones.
afterEach(async () => {
  // A wallet that still owes an answer would hold up the next test.
  await visitWallet()
  page.stop()
  phone.close()
  messages.hideToast()
  vi.useRealTimers()
})

/**
 * `open` is called before the first wait. A test that doesn't await this can therefore change
 * something while the answer is still on its way.
 */
async function tap(action: PromoActionId, releaseId = LAMPS): Promise<void> {
  support.open(action, { contentKind: 'promo_video', releaseId, title: '雨停之前' } as PublicContentCard)
  await pass()
}

/**
 * Awaiting `pay` here could block for good: the clock that its answers depend on is moved on the
 * line after it.
 */
async function chooseAndPay(): Promise<void> {
  await tap('sponsor')
  support.selectAmount(1800)
  support.confirmAmount()
  void support.pay()
  await visitWallet()
}

const toast = () => messages.state.toast?.text
/**
 * One call is hit, so the next try gets through. The two ways differ in whether the server has
 * acted on the call before the sender loses sight of it.
 */
const fail = (kind: string, does: 'drop-answer' | 'drop-request', method = 'POST') =>
  phone.fail({ path: `/api/v1/promo-support/*/${kind}`, method, does, times: 1 })

const readPayments = () => phone.readPaymentsFor('sponsorship')

// The feedback lasts 750 ms: `tap` uses up 100 of them, and the 750 that follow pass its end. Once
// muted, a wish that counts shows a toast instead of the panel, but a lost one brings the panel
// back with its error.
it('counts a wish for each tap, and says so until people have had enough of it', async () => {
  await tap('want')
  expect(support.wantFeedback.value).toMatchObject({ releaseId: LAMPS })
  expect(support.wantStatus.value).toMatchObject({ viewerCount: 1, limit: 5 })
  await pass(750)
  expect(support.wantFeedback.value).toBeNull()

  support.muteReminder()
  await tap('want')
  expect([support.visiblePanel.value, toast()]).toEqual([null, '已贡献 2/5 次我想看'])
  await fail('want', 'drop-request')
  await tap('want')
  expect(support.visiblePanel.value).not.toBeNull()
  expect(support.error.value).toBe('本次贡献暂未确认，请重试')
})

// The second tap repeats the key of the first. Where just the answer was lost, the server has
// counted already, and a new key would make it 2.
it.each(['drop-request', 'drop-answer'] as const)('counts a wish once when its call is lost: %s', async (does) => {
  await fail('want', does)
  await tap('want')
  expect(support.error.value).toBe('本次贡献暂未确认，请重试')
  support.close()
  await tap('want')
  expect(support.wantByRelease.get(LAMPS)).toMatchObject({ viewerCount: 1 })
})

it('tells whoever has swiped on for which video their wish didn’t count', async () => {
  await fail('want', 'drop-request')
  void tap('want')
  // Set while the call is still out, so the failure finds its panel gone. The toast then has to
  // name the video, with the title that `tap` passed in.
  watched.value = SWORD
  await pass()
  expect([support.panel.value, toast()]).toEqual([null, '《雨停之前》：本次贡献暂未确认，请重试'])
})

// A final refusal gives up its key, so the next tap is a wish of its own and counts as the first.
it('counts the next wish after one was refused for good', async () => {
  const refusal = { does: 'refuse', status: 422, code: 'unheard_of', isFinal: true, times: 1 } as const
  await phone.fail({ path: '/api/v1/promo-support/*/want', method: 'POST', ...refusal })
  await tap('want')
  support.close()
  await tap('want')
  expect([support.error.value, support.wantStatus.value?.viewerCount]).toEqual(['', 1])
})

// This code doesn't surface as an error. The count is fetched instead, and it is 0 since the
// refused call added nothing.
it('asks for the count when the server has lost what it answered', async () => {
  await phone.fail({
    path: '/api/v1/promo-support/*/want',
    method: 'POST',
    does: 'refuse',
    status: 409,
    code: 'want_receipt_unavailable',
    times: 1,
  })
  await tap('want')
  expect([support.error.value, support.wantStatus.value?.viewerCount]).toEqual(['', 0])
})

it('asks guests to sign in, and nobody for what isn’t there yet', async () => {
  isSignedIn = false
  await tap('endorse')
  expect(toast()).toBe('功能升级中')
  await tap('want')
  expect(support.panel.value).toBeNull()
})

// In the second case the wallet stays silent, so the paid state has to be learnt without its
// answer. Opening the sheet again leads straight to the result, not to another choice of amount.
it.each<[name: string, pose: Partial<Pose>]>([
  ['paid', {}],
  ['paid, and the wallet never says so', { walletAnswer: 'never' }],
  ['paid on an iPhone', { system: 'ios' }],
])('turns the button once a sponsorship is %s', async (_name, pose) => {
  Object.assign(phone.pose, pose)
  await chooseAndPay()
  expect(support.sponsorOrder.value).toMatchObject({ state: 'paid', amountMinor: 1800 })
  expect(support.sponsoredByRelease.get(LAMPS)).toBe(true)
  support.close()
  await tap('sponsor')
  expect([support.stage.value, support.sponsorOrder.value?.state]).toEqual(['result', 'paid'])
})

// `checkOrder()` just asks how the order stands, while `checkOrder(true)` goes back to the wallet
// to pay it.
it('goes on with an order that was left in the wallet, also after a restart and with new parameters', async () => {
  phone.pose.wallet = 'leaves'
  await chooseAndPay()
  expect(support.sponsorOrder.value).toMatchObject({ state: 'pending' })
  await openHome()
  await tap('sponsor')
  expect([support.stage.value, support.canResumePayment.value]).toEqual(['result', true])
  void support.checkOrder()
  await pass()
  expect(messages.state.toast?.text).toBe('暂未收到支付结果，请稍后再查询。')
  phone.pose.wallet = 'pays'
  void support.checkOrder(true)
  await visitWallet()
  expect(support.sponsorOrder.value?.state).toBe('paid')
  // `toMatchObject` compares the length of arrays too: there is one payment, not a second one from
  // the resumed visit.
  expect(await readPayments()).toMatchObject([{ captured: true }])
})

// The order was begun with WeChat, so having Alipay doesn't help and the advice names WeChat
// alone. Looking for wallets again is enough to clear it, without reopening the sheet.
it('says which wallet is missing for an order that was begun there', async () => {
  phone.pose.wallet = 'leaves'
  await chooseAndPay()
  phone.pose.wallets = 'alipay'
  await openHome()
  await tap('sponsor')
  expect([support.stage.value, support.resumeAdvice.value]).toEqual(['result', '请确认手机已安装微信，再回来支付。'])
  phone.pose.wallets = 'all'
  await support.findWallets()
  expect([support.canResumePayment.value, support.resumeAdvice.value]).toEqual([true, ''])
})

// The first payment is still unanswered after 1000 ms. Trying to resume then must end with a
// message and not leave the sheet busy.
it('says that no wallet can be opened while an iPhone’s still owes an answer', async () => {
  Object.assign(phone.pose, { system: 'ios', wallet: 'cancels', walletAnswer: 'late' })
  await tap('sponsor')
  support.confirmAmount()
  void support.pay()
  await pass(1000)
  support.close()
  await tap('sponsor')
  void support.checkOrder(true)
  await pass()
  expect([support.busy.value, support.error.value]).toEqual([false, '当前设备或支付方式暂不可继续付款'])
})

// The failed order is let go, so the sheet starts over at the amount.
it('offers to begin anew after a payment that has failed', async () => {
  phone.pose.wallet = 'fails'
  await chooseAndPay()
  expect(support.sponsorOrder.value?.state).toBe('failed')
  phone.pose.wallet = 'pays'
  void support.retry()
  await pass()
  expect([support.stage.value, support.sponsorOrder.value]).toEqual(['amount', null])
})

// Until the order is accounted for, the attempt is locked: choosing another wallet has no effect,
// and `pay` asks for the same order again. Whether or not the first call made an order, one
// payment comes out.
it.each<FaultOrder['does'] & ('drop-answer' | 'drop-request')>(['drop-request', 'drop-answer'])(
  'takes money once when nobody knows whether there is an order: %s',
  async (does) => {
    await fail('sponsorship', does)
    await chooseAndPay()
    expect(support.error.value).toBe('支付结果暂未确认，请查询支付结果')
    expect(support.lockedSponsorAttempt.value).toBe(true)
    support.selectProvider('alipay')
    expect(support.selectedProvider.value).toBe('wechat')
    void support.pay()
    await visitWallet()
    expect(support.sponsorOrder.value).toMatchObject({ state: 'paid', amountMinor: 1800 })
    expect(await readPayments()).toHaveLength(1)
  },
)

it('keeps an unanswered order for the next opening: same amount, same wallet, same key', async () => {
  await fail('sponsorship', 'drop-request')
  await chooseAndPay()
  support.close()
  await tap('sponsor')
  expect([support.stage.value, support.selectedAmount.value]).toEqual(['payment', 1800])
  expect(support.error.value).toBe('赞助订单暂未确认，请继续核对')
  void support.pay()
  await visitWallet()
  // Other calls to this path carry no key and are left out. A set of size 1 means that no try used
  // a different key.
  const keys = phone.sent.filter(({ path, body }) => path.endsWith('/sponsorship') && body.idempotencyKey)
  expect(new Set(keys.map(({ body }) => body.idempotencyKey)).size).toBe(1)
  expect(support.sponsorOrder.value?.state).toBe('paid')
})

/** The next order needs 3 s to the server. */
function sendLate(): void {
  // Kept so that the stub can pass calls on, and can take itself out again.
  const send = globalThis.fetch
  vi.stubGlobal('fetch', async (...call: Parameters<typeof send>) => {
    if (call[1]?.method === 'POST') {
      // Put back before the wait, otherwise further POSTs during those 3 s would be delayed as
      // well.
      vi.stubGlobal('fetch', send)
      await new Promise((resolve) => setTimeout(resolve, 3000))
    }
    return send(...call)
  })
}

// About 200 ms have gone by when the sheet is open again, so the first request still waits. After
// 3000 more it has been sent, yet the sheet stays locked to that attempt, and paying leads to the
// order.
it('asks for the same order when the sheet is opened again while the first request is on its way', async () => {
  await tap('sponsor')
  support.confirmAmount()
  sendLate()
  void support.pay()
  await pass()
  support.close()
  await tap('sponsor')
  await pass(3000)
  expect([support.stage.value, support.lockedSponsorAttempt.value]).toEqual(['payment', true])
  void support.pay()
  await visitWallet()
  expect(support.sponsorOrder.value?.state).toBe('paid')
})

// The refusal comes after about 3 s. With 5000 ms closed it arrives unseen, and the sheet opens
// without an error; with 100 ms it arrives while the sheet is open and has to be explained. In all
// three cases the attempt is unlocked.
it.each([
  ['before the sheet is opened again', 409, 5000, ''],
  ['while it is open again', 409, 100, '赞助条件已变化，请刷新后确认'],
  ['for now', 429, 100, '赞助条件已变化，请刷新后确认'],
])('lets people choose anew when their order was refused %s', async (_name, status, closedMs, told) => {
  await tap('sponsor')
  support.confirmAmount()
  await phone.fail({
    path: '/api/v1/promo-support/*/sponsorship',
    method: 'POST',
    does: 'refuse',
    status,
    code: 'unheard_of',
    times: 1,
  })
  sendLate()
  void support.pay()
  await pass()
  support.close()
  await pass(closedMs)
  await tap('sponsor')
  await pass(5000)
  const { stage, lockedSponsorAttempt, error } = support
  expect([stage.value, lockedSponsorAttempt.value, error.value]).toEqual(['amount', false, told])
})

// With no wallet at all the advice names both. As soon as one is found it is also selected, so
// `canPay` holds without another press.
it('says what to do on a phone without a wallet, and goes on as soon as there is one', async () => {
  phone.pose.wallets = 'none'
  await tap('sponsor')
  support.confirmAmount()
  expect(support.paymentObstacle.value).toBe('请确认手机已安装微信或支付宝，再回来支付。')
  phone.pose.wallets = 'alipay'
  await support.findWallets()
  expect([support.paymentObstacle.value, support.selectedProvider.value, support.canPay.value]).toEqual([
    '',
    'alipay',
    true,
  ])
})

// The channel is closed after the sheet has offered it, so it is the order that gets refused.
// `retry` then moves the choice to the wallet that is left.
it('lets people choose anew when their wallet was closed meanwhile', async () => {
  await tap('sponsor')
  support.confirmAmount()
  await phone.call('/dev/finance', { closedChannels: ['wechat'] })
  void support.pay()
  await pass()
  expect([support.stage.value, support.error.value]).toEqual(['amount', '赞助条件已变化，请刷新后确认'])
  void support.retry()
  await pass()
  expect([support.selectedProvider.value, support.lockedSponsorAttempt.value]).toEqual(['alipay', false])
})

// The swipe comes right after `pay`, before any timer has moved. The order gets made, but its
// payment stays uncaptured, and the next opening shows it as pending.
it('opens no wallet for a video that was left while the order was made, and finds the order later', async () => {
  await tap('sponsor')
  support.confirmAmount()
  void support.pay()
  watched.value = SWORD
  await visitWallet()
  expect([support.panel.value, await readPayments()]).toMatchObject([null, [{ captured: false }]])
  watched.value = LAMPS
  await tap('sponsor')
  expect([support.stage.value, support.sponsorOrder.value?.state]).toEqual(['result', 'pending'])
})

it('needs no wallet for test funds', async () => {
  await phone.call('/dev/finance', { funding: 'sandbox' })
  await chooseAndPay()
  expect([support.sandbox.value, support.sponsorOrder.value?.state]).toEqual([true, 'paid'])
})

// Counts, marks and the muted reminder are all per person. The last two lines show the muting
// gone: the panel is visible again for the next one.
it('shows the next person nothing of the last one', async () => {
  await tap('want')
  support.muteReminder()
  await chooseAndPay()
  await phone.signInAs('chenmo')
  await pass()
  expect(support.panel.value).toBeNull()
  expect(support.wantByRelease.get(LAMPS)).toMatchObject({ viewerCount: 0 })
  expect(support.sponsoredByRelease.get(LAMPS)).toBe(false)
  await tap('want')
  expect(support.visiblePanel.value).not.toBeNull()
})

// Known is 2 of 20, closed. A reply of 3 and 19 is dropped, since one smaller number is enough to
// make it older. 2 and 21 is taken but stays closed, until a reply with another deadline opens the
// video again.
it('takes an older count for what it is, and a video that takes no more wishes at its word', () => {
  const { merge } = createPromoWants(createSupportPanel(() => null))
  const status = { limit: 5, canContribute: true, deadline: 'may' }
  const closed = { ...status, viewerCount: 2, totalCount: 20, canContribute: false }
  expect(merge(LAMPS, closed)).toEqual(closed)
  expect(merge(LAMPS, { ...status, viewerCount: 3, totalCount: 19 })).toEqual(closed)
  expect(merge(LAMPS, { ...status, viewerCount: 2, totalCount: 21 })).toMatchObject({ canContribute: false })
  const extended = { ...status, viewerCount: 2, totalCount: 21, deadline: 'june' }
  expect(merge(LAMPS, extended)).toEqual(extended)
})
