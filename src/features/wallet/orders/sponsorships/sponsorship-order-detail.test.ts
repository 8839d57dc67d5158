/*
 * Drives `useSponsorshipOrder` against a simulated buyer's phone, through reading, checking,
 * paying, and leaving and coming back. Time is faked, so an action only gets its answer once
 * `pass` has moved the clock. Where buttons or wording matter, the screen is mounted with the
 * values the composable holds at that moment; otherwise its refs are read directly.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { openPageSetup } from '../../../../../tests/support/page-setup'
import SponsorshipOrderDetailScreen from './SponsorshipOrderDetailScreen.vue'
import { useSponsorshipOrder } from './use-sponsorship-order'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
/**
 * The async variant also lets promises settle between timers, which replies that come in several
 * steps need.
 */
const pass = (ms = 50) => vi.advanceTimersByTimeAsync(ms)
beforeEach(async () => {
  // Comes before the phone is opened, so that timers set while it opens run on the fake clock,
  // too.
  vi.useFakeTimers()
  phone = await openBuyerPhone('linwan')
})
afterEach(() => phone.finish())

/**
 * Hands back the page's `hide` and `show` together with all that the composable returns, after the
 * first read has had time to end.
 */
async function openOrder(id: string) {
  const page = openPageSetup(useSponsorshipOrder, { id })
  page.followApp()
  await pass()
  return { ...page, ...page.result }
}

const OPEN_RULE = '若视频发布满 72 小时，作者仍未支付承制订单，尚未抵用的赞助金将原路退回。'
// Each name is the end of an order id: `paid` opens `sponsorship-paid`. The buttons are compared
// as a whole list, so one too many fails as well.
it.each<[order: string, status: string, amount: string, rule: string, buttons: string[]]>([
  ['pending', '支付结果确认中', '¥18.00', OPEN_RULE, ['查询支付结果', '继续付款']],
  ['unknown', '支付结果确认中', '¥6.00', OPEN_RULE, ['查询支付结果']],
  ['paid', '已赞助', '¥66.00', OPEN_RULE, []],
  ['failed', '支付失败', '¥18.00', OPEN_RULE, []],
  ['review', '待人工处理退款', '¥6.00', OPEN_RULE, ['查询退款进度']],
  ['refunding', '赞助金退款中', '¥66.00', OPEN_RULE, ['查询退款进度']],
  ['refunded', '已退款', '¥168.00', '赞助金已原路退回。', []],
  ['disputed', '已冲正', '¥18.00', '已冲正，尚有款项待退。', ['查询退款进度']],
  ['charged-back', '已冲正', '¥6.00', '支付争议冲正已入账。', []],
])('tells of a sponsorship how it stands, and what can be done: %s', async (name, status, amount, rule, buttons) => {
  const { order, canResume } = await openOrder(`sponsorship-${name}`)
  const screen = mount(SponsorshipOrderDetailScreen, { props: { item: order.value, canResume: canResume.value } })
  const [text, offered] = [screen.text(), screen.findAll('.action-bar button').map((button) => button.text())]
  screen.unmount()
  // The screen's text has no gaps between elements, so status, amount and label run together, as
  // in 已赞助¥66.00赞助金额.
  expect(text).toContain(`${status}${amount}赞助金额`)
  expect(text).toContain(`不可提现。${rule}`)
  expect(offered).toEqual(buttons)
})

it('says what to do while the wallet of the order is missing, and lets whoever comes back with it pay', async () => {
  phone.pose.wallets = 'alipay'
  const { actionMessage, canResume, hide, show } = await openOrder('sponsorship-pending')
  expect([canResume.value, actionMessage.value]).toEqual([false, '请确认手机已安装微信，再回来支付。'])
  hide()
  phone.pose.wallets = 'all'
  // Coming back reads the order and the wallets on the phone anew, which is what clears the
  // advice.
  show()
  await pass()
  expect([canResume.value, actionMessage.value]).toEqual([true, ''])
})

/**
 * Asks the server directly, so that the page's state can be held against what is really recorded.
 */
const paid = async () => (await phone.call('/api/v1/promo-sponsorships/sponsorship-pending')).state
const RECONCILE = '/api/v1/promo-sponsorships/*/reconcile'

it.each([
  ['answers', {}],
  ['answers before the sponsor is back', { walletAnswer: 'before' as const }],
  ['never answers', { walletAnswer: 'never' as const }],
])('shows what was paid in a wallet that covers the page and %s', async (_name, pose) => {
  Object.assign(phone.pose, pose)
  const { resume, order, updating, canResume } = await openOrder('sponsorship-pending')
  resume()
  // Long enough that even the wallet that never answers must have been given up: `updating` has to
  // be null again by then.
  await pass(95_000)
  expect([order.value?.state, updating.value, canResume.value]).toEqual(['paid', null, false])
})

const UNCLEAR = '暂时无法确认订单状态，请稍后查询。'
it.each([
  ['before a wallet is open', 0, ['pending', UNCLEAR]],
  // It is asked again by itself.
  ['after it was', 100, ['paid', '']],
])('keeps the order when the server can’t be asked %s, and pays it once', async (_name, delayMs, told) => {
  const { resume, check, order, actionMessage } = await openOrder('sponsorship-pending')
  // Set only after the order is open, because reading a pending order runs this check as well and
  // would use up the single loss.
  const lose = () => phone.fail({ path: RECONCILE, does: 'drop-request', times: 1 })
  if (delayMs === 0) await lose()
  resume()
  await pass(delayMs)
  if (delayMs > 0) await lose()
  await pass(95_000)
  expect([order.value?.state, actionMessage.value]).toEqual(told)
  // In the first case this press pays. In the second the order is paid already, so the press must
  // do nothing.
  resume()
  await pass(95_000)
  check()
  await pass()
  expect([order.value?.state, await paid()]).toEqual(['paid', 'paid'])
})

it('asks no sponsor for money who may have paid while the payment service can’t be asked', async () => {
  const page = await openOrder('sponsorship-pending')
  // Mounts the screen afresh for each look, since the props are plain values taken at that moment.
  // The filled button is the one the sponsor is led to.
  const findRedButton = (): string => {
    const [item, canResume, unclear] = [page.order.value, page.canResume.value, page.isUnclear.value]
    const screen = mount(SponsorshipOrderDetailScreen, { props: { item, canResume, unclear } })
    const label = screen.find('.action-bar .app-button--filled').text()
    screen.unmount()
    return label
  }
  const lookElsewhere = async (): Promise<void> => {
    page.hide()
    page.show()
    await pass()
  }
  expect(findRedButton()).toBe('继续付款')
  // Also an order that was paid before a restart.
  await phone.fail({ path: RECONCILE, does: 'refuse', status: 503, times: 1 })
  // The order itself can still be read; only the check of its payment is refused. The page keeps
  // the order but must no longer offer paying first.
  await lookElsewhere()
  expect(findRedButton()).toBe('查询支付结果')
  page.check()
  await pass()
  expect(findRedButton()).toBe('继续付款')

  phone.pose.wallet = 'leaves'
  page.resume()
  await pass(100)
  await phone.fail({ path: RECONCILE, does: 'refuse', status: 503 })
  await pass(5000)
  await lookElsewhere()
  expect([page.order.value?.state, findRedButton()]).toEqual(['pending', '查询支付结果'])
})

it.each([
  ['sponsorship-pending', '暂未收到支付结果，请稍后再查询。'],
  ['sponsorship-refunding', '退款正在处理中，请稍后再查询。'],
])('answers whoever asks after %s, also when nothing has changed', async (id, answer) => {
  const { check, actionMessage } = await openOrder(id)
  check()
  // The old message goes at once, before any reply, so it can't be taken for the new answer.
  expect(actionMessage.value).toBe('')
  await pass()
  expect(actionMessage.value).toBe(answer)
})

it('says why an order can’t be shown', async () => {
  // The underscore isn't allowed in an order id, so this is turned down without asking the server.
  const nameless = await openOrder('an_order')
  expect([nameless.message.value, nameless.order.value]).toEqual(['找不到这笔赞助订单。', null])
  await phone.fail({ path: '/api/v1/promo-sponsorships/*', does: 'refuse', status: 503, times: 1 })
  const { message, load, check, order } = await openOrder('sponsorship-refunding')
  expect(message.value).toBe('暂时无法读取这笔赞助订单，请重试。')
  load()
  await pass()
  expect([message.value, order.value?.state]).toEqual(['', 'refunding'])
  // Both have to be refused: a 404 to the check alone only makes the page read the order again,
  // and that reading decides whether it is gone.
  for (const path of [RECONCILE, '/api/v1/promo-sponsorships/*']) {
    await phone.fail({ path, does: 'refuse', status: 404 })
  }
  check()
  await pass()
  expect([message.value, order.value]).toEqual(['这笔赞助订单已不可访问。', null])
})

it('keeps an order of whose payment the server knows nothing', async () => {
  const { resume, message, order, actionMessage } = await openOrder('sponsorship-pending')
  // Refused once only, so the order can be read and checked normally afterwards.
  await phone.fail({ path: RECONCILE, does: 'refuse', status: 404, times: 1 })
  resume()
  await pass()
  expect([message.value, order.value?.state]).toEqual(['', 'pending'])
  expect(actionMessage.value).toBe('暂时无法确认订单状态，请稍后查询。')
})

it('opens no wallet that was closed meanwhile', async () => {
  const { resume, order, actionMessage } = await openOrder('sponsorship-pending')
  // Closed after the order was read, so the button still works. `resume` reads the ways to pay
  // again before it opens a wallet, and finds none.
  await phone.call('/dev/finance', { closedChannels: ['wechat'] })
  resume()
  await pass()
  expect([order.value?.state, actionMessage.value]).toEqual(['pending', '当前设备或支付方式暂不可继续付款。'])
})

it('shows nothing of one person to another, also when a wallet was open', async () => {
  phone.pose.walletAnswer = 'never'
  const { resume, order, message, updating } = await openOrder('sponsorship-pending')
  resume()
  await pass(10)
  await phone.signInAs('xiaoman')
  // Waits far past the change of person, so that a late end of the first one's payment would show
  // up if it brought the order back.
  await pass(95_000)
  expect([order.value, message.value, updating.value]).toEqual([null, '这笔赞助订单已不可访问。', null])
})
