/*
 * Opens the withdrawal pages' composables and screens on a simulated phone whose server calls can
 * be dropped, refused or delayed, and checks what a creator then reads and whether the note of a
 * pending request survives. The composable tests set a fault, submit or hide and show the page,
 * and wait with `vi.waitFor` until the reactive state has settled. The later tests mount the
 * components directly, with props that come from the calls or from the record decoder.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { accountConnections } from '@/features/account/account-connections'
import { fetchConsumerProfile } from '@/features/account/fetch-consumer-profile'
import { messages } from '@/platform/messages/message-state'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useShownWithdrawal } from './use-shown-withdrawal'
import { useWithdrawalApplication } from './use-withdrawal-application'
import { useWithdrawalPageLoad } from './use-withdrawal-page-load'
import { fetchOneWithdrawal, fetchWithdrawalBook, readWithdrawalCapability } from './withdrawal-calls'
import { decodeWithdrawalRecord } from './withdrawal-record'
import { readPendingWithdrawal } from './withdrawal-requests'
import WithdrawalCapabilityNotice from './WithdrawalCapabilityNotice.vue'
import WithdrawalDetailScreen from './WithdrawalDetailScreen.vue'
import WithdrawalRecordsScreen from './WithdrawalRecordsScreen.vue'
import WithdrawalSuccessScreen from './WithdrawalSuccessScreen.vue'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
beforeEach(async () => {
  phone = await openBuyerPhone('linwan')
  accountConnections.fetchConsumerProfile = fetchConsumerProfile
})
afterEach(() => {
  // Pages go first, so that none is still in use when the phone closes.
  closePageSetups()
  phone.close()
})

/**
 * Gives the page only once its first load has brought data, so a fault that is set afterwards can
 * hit nothing but later reads. `false` leaves out the two earnings requests.
 */
async function openBook() {
  const page = openPageSetup(() => useWithdrawalPageLoad(() => fetchWithdrawalBook(false)))
  await vi.waitFor(() => expect(page.result.data.value).not.toBeNull())
  return page
}
/**
 * Waits for the reload that showing the page sets off to end, well or badly, so callers can
 * compare data and error at once.
 */
async function comeBack({ hide, show, result }: Awaited<ReturnType<typeof openBook>>): Promise<void> {
  hide()
  show()
  await vi.waitFor(() => expect(result.isLoading.value).toBe(false))
}

// The first pattern cuts off the withdrawal calls, the second everything below `/api/v1`,
// `/api/v1/auth/me` included. A lost request says nothing about whether somebody may still see the
// page, so the data stays and no error is shown.
it.each(['/api/v1/withdrawals*', '/api/v1/*'])('keeps what it shows when somebody returns without %s', async (path) => {
  const page = await openBook()
  await phone.fail({ path, does: 'drop-request' })
  await comeBack(page)
  expect([page.result.data.value !== null, page.result.error.value]).toEqual([true, ''])
})

// Unlike the case above, the first page has nothing to fall back on, so it has to show an error.
// `times: 1` is used up by that page, which lets the second one load. Its 403 is an answer and not
// a lost request: what was already shown has to go.
it('offers another try when nothing could be read, and hides what somebody may not see any more', async () => {
  await phone.fail({ path: '/api/v1/auth/me', does: 'drop-request', times: 1 })
  const first = openPageSetup(() => useWithdrawalPageLoad(() => fetchWithdrawalBook(false)))
  await vi.waitFor(() => expect(first.result.error.value).toBe('暂时无法读取，请重试'))
  const page = await openBook()
  await phone.fail({ path: '/api/v1/withdrawals', does: 'refuse', status: 403 })
  await comeBack(page)
  expect([page.result.data.value, page.result.error.value]).toEqual([null, '当前暂时无法读取，请验证登录后重试'])
})

it('shows nobody what belongs to somebody else, not even late', async () => {
  const page = await openBook()
  await phone.fail({ path: '/api/v1/withdrawals', does: 'answer-late', delayMs: 100 })
  page.hide()
  page.show()
  await phone.signInAs('chenmo')
  // The wait of 200 ms outlasts the delay of 100 ms. Checked sooner, the test would pass before
  // the late answer for linwan had a chance to turn up on chenmo's screen.
  await new Promise((resolve) => void setTimeout(resolve, 200))
  const { data, error } = page.result
  expect([data.value, error.value]).toEqual([null, '登录状态已更新，请验证登录后重试'])
})

/**
 * The callback takes the place of navigation: it keeps the id, and as `push` returns the new
 * length, it reports success. The form is locked until its first load is over, so the amount (500
 * fen, ¥5) is filled in after that.
 */
async function openApplication() {
  const opened: string[] = []
  const page = openPageSetup(() => useWithdrawalApplication(async ({ withdrawalId }) => opened.push(withdrawalId) > 0))
  const { amountCents, canSubmit, isLocked, submit } = page.result
  await vi.waitFor(() => expect(isLocked.value).toBe(false))
  amountCents.value = 500
  expect(canSubmit.value).toBe(true)
  return { ...page, opened, submit }
}

// Losing the capability read ends the submit before any money is asked for. The page is hidden by
// then, so the message has to be there when it is shown again.
it('tells at the next look that nothing was sent while the page was hidden', async () => {
  const { result, submit, hide, show } = await openApplication()
  await phone.fail({ path: '/api/v1/withdrawals/request-capability', does: 'drop-request', times: 1 })
  submit()
  hide()
  await vi.waitFor(() => expect(result.deed.value).toBeNull())
  show()
  await vi.waitFor(() => expect(result.message.value).toContain('本次未提交'))
})

// A confirmed request isn't enough to drop the note, and neither is opening a receipt that fails
// to load. Only the reload, which works because the 500 is sent once, shows the withdrawal and
// clears it.
it('remembers a request until somebody has seen what came of it', async () => {
  const { opened, submit, hide } = await openApplication()
  submit()
  await vi.waitFor(() => expect(opened).toHaveLength(1))
  hide()
  expect(await readPendingWithdrawal()).not.toBeNull()
  await phone.fail({ path: '/api/v1/withdrawals/*', does: 'refuse', status: 500, times: 1 })
  const receipt = openPageSetup(useShownWithdrawal, { id: opened[0] ?? '' })
  await vi.waitFor(() => expect(receipt.result.error.value).not.toBe(''))
  expect(await readPendingWithdrawal()).not.toBeNull()
  void receipt.result.reload()
  await vi.waitFor(async () => expect(await readPendingWithdrawal()).toBeNull())
})

it('holds nobody up who goes back before they see the receipt: the list shows what was paid out', async () => {
  const { result, opened, submit, hide, show } = await openApplication()
  // Leaves and returns, then gives the message and the note, so one comparison tells whether the
  // request still counts as unseen.
  const read = async (): Promise<unknown[]> => {
    hide()
    show()
    await vi.waitFor(() => expect(result.isLocked.value).toBe(false))
    return [result.message.value, await readPendingWithdrawal()]
  }
  submit()
  await vi.waitFor(() => expect(opened).toHaveLength(1))
  await phone.fail({ path: '/api/v1/withdrawals', does: 'drop-request', times: 1 })
  expect(await read()).toEqual(['', expect.anything()])
  // The list couldn't be read: nobody knows whether they have seen it, so another wish leads to it.
  result.amountCents.value = 900
  // The wish for 900 meets the note of the first request, so it only brings up the open request.
  submit()
  await vi.waitFor(() => expect(result.hasOpenRequest.value).toBe(true))
  // This time the list loads with the paid withdrawal in it, which counts as having seen it, and
  // the note goes.
  expect(await read()).toEqual(['', null])
  expect([opened.length, result.snapshot.value?.records[0]?.withdrawalId]).toEqual([1, opened[0]])
})

// The POST is dropped each time, so there is nothing for a look-up to find. `check` is called only
// after the submit has ended, and must answer with a toast although the state stays the same.
it('answers whoever asks after an open request, also when nothing has changed', async () => {
  const { result, submit } = await openApplication()
  await phone.fail({ path: '/api/v1/withdrawals', method: 'POST', does: 'drop-request' })
  submit()
  await vi.waitFor(() => expect(result.hasOpenRequest.value).toBe(true))
  await vi.waitFor(() => expect(result.deed.value).toBeNull())
  result.check()
  await vi.waitFor(() => expect(messages.state.toast?.text).toBe('暂未查到申请结果，请稍后再查询。'))
})

// With real funds the reason code is `payout_provider_unavailable`, yet readiness is `ready`, so
// just the message is shown. When the read fails, the text is the title, the blocked message and
// the label of the retry button run together.
it('says "unavailable" only over a form that takes no request, and offers to ask again when nobody could tell', async () => {
  const notice = async () => {
    const shown = mount(WithdrawalCapabilityNotice, { props: { capability: await readWithdrawalCapability() } })
    return shown.text()
  }
  await phone.call('/dev/finance', { funding: 'multi' })
  expect(await notice()).toBe('提现申请与进度以服务端回执为准。')
  await phone.fail({ path: '/api/v1/withdrawals/request-capability', does: 'drop-request', times: 1 })
  expect(await notice()).toBe('提现服务暂不可用暂时无法确认提现申请能力，请稍后重试重试')
})

// Each row gives the states, the funding, and then the list tag, the detail heading, the status
// fact and the last button. `succeeded` is there twice because its wording depends on whose funds
// they are; states that share a row must read exactly alike.
it.each([
  [['succeeded'], 'sandbox', '内部沙箱处理完成（零真实出金）', '内部资金沙箱已处理', '服务端已处理', '再次提现'],
  [['succeeded'], 'multi', '内部处理完成（外部到账未确认）', '提现处理已确认', '服务端已处理', '再次提现'],
  [['created', 'risk_review', 'frozen'], 'multi', '内部处理中', '内部处理中', '内部审核中', '再次提现'],
  [['submitted', 'unknown', 'reconciling'], 'sandbox', '内部处理中', '内部处理中', '内部审核中', '再次提现'],
  [['failed', 'cancelled'], 'sandbox', '打款失败', '提现失败', '打款失败', '重新申请'],
])('tells of withdrawals that are %s, with "%s"', async (states, funding, tag, heading, status, next) => {
  await phone.call('/dev/finance', { funding })
  const capability = await readWithdrawalCapability()
  const told = states.map((state) => {
    const record = decodeWithdrawalRecord({
      withdrawalId: 'w',
      amountMinor: 200_075,
      destinationType: 'alipay',
      state,
      createdAt: '2026-03-07T09:05:00Z',
    })
    const list = mount(WithdrawalRecordsScreen, { props: { records: record && [record], capability, filter: 'all' } })
    const detail = mount(WithdrawalDetailScreen, { props: { withdrawal: { record, capability } } })
    // Pairs the text of each `dt` with that of the node right after it, so `facts['提现金额']` holds
    // 200075 fen as ¥2,000.75.
    const facts = Object.fromEntries(
      detail.findAll('dt').map((name) => [name.text(), name.element.nextSibling?.textContent]),
    )
    const ways = detail.findAll('.action-bar button').map((button) => button.text())
    const shown = [list.find('.withdrawal .state-tag').text(), detail.find('h2').text()]
    return [...shown, facts['当前状态'], facts['提现金额'], ...ways]
  })
  expect(told).toEqual(states.map(() => [tag, heading, status, '¥2,000.75', '返回记录', next]))
})

// The success screen has to go by the record's status and not by having been opened. For `gone`,
// `fetchWithdrawal` swallows the failure and gives null, which `fetchOneWithdrawal` turns into the
// error expected here.
it('finds the samples of the back end by their id, and calls nothing a success that has failed since', async () => {
  const { snapshot } = await fetchWithdrawalBook(true)
  const failed = snapshot.records.find(({ status }) => status === 'failed')
  const withdrawal = await fetchOneWithdrawal(failed?.withdrawalId ?? '')
  const result = mount(WithdrawalSuccessScreen, { props: { withdrawal } })
  expect(result.text()).toContain('提现结果未确认')
  expect(result.text()).toContain('当前状态：未成功')
  await expect(fetchOneWithdrawal('gone')).rejects.toThrow('unavailable')
})
