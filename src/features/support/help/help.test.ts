/*
 * Runs the composables for the feedback form, the ticket list and one ticket as pages on a test
 * phone, and checks their state together with what the phone's server holds. A fault is set
 * through `/dev/faults` just before the request it should hit. With `times: 1` it is used up by
 * one request, so the next try gets through. Words and tickets belong to an account, so several
 * tests sign in as somebody else midway.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { clearLocalAccountData } from '@/features/settings/clear-local-account-data'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { feedbackReceipts, useFeedbackForm } from './use-feedback-form'
import { summarizeFeedbackTickets } from './use-help-page'
import { useTicketList } from './use-ticket-list'
import { useTicket } from './use-ticket'

const TICKETS = '/api/v1/support/tickets'
let phone: CreationPhone
// Each test gets its own phone. The exact ticket counts below, such as 0 and 1, rely on nothing
// being left over from the test before.
beforeEach(async () => {
  phone = await openCreationPhone('buttons', 'xiaoman')
})
// Pages go first, while the phone they talk to is still open.
afterEach(() => {
  closePageSetups()
  phone.close()
})

/**
 * Opens a form that would pass its checks, so a test changes just what it is about. `form` is
 * reactive and `isLocked` a ref, so both stay live after the spread.
 */
function openForm() {
  const filed = vi.fn<(receipt: { ticketId: string; receiptKey: string }) => void>()
  const { result } = openPageSetup(() => useFeedbackForm(filed))
  Object.assign(result.form, { description: '输入框里的字没了', contact: '13800010001' })
  return { ...result, filed }
}
/**
 * Asks the server rather than the form, and counts for whoever is signed in at that moment.
 */
const countTickets = async () => ((await phone.call(`${TICKETS}/mine`)).items as unknown[]).length

// The first try is stored but its answer is dropped, so the form stays locked on that request. The
// second try repeats it with the same key, which is why the server counts one ticket and not two.
// The receipt can be taken once; a second take gives null.
it('files one ticket, also when the answer to it was lost', async () => {
  const { form, isLocked, submit, filed } = openForm()
  await phone.call('/dev/faults', { path: TICKETS, method: 'POST', does: 'drop-answer', times: 1 })
  await submit()
  expect([form.message, isLocked.value]).toEqual(['工单提交结果未知，请重试', true])
  await submit()
  expect([form.message, filed.mock.calls.length, await countTickets()]).toEqual(['', 1, 1])
  const { ticketId = '', receiptKey = '' } = filed.mock.lastCall?.[0] ?? {}
  expect([feedbackReceipts.take(receiptKey), feedbackReceipts.take(receiptKey)]).toEqual([{ ticketId }, null])
})

// Both forms share the kept words. The one that sent nothing learns of the open request through
// its watcher, and is freed again once the other has its answer.
it('says on every page why a ticket whose answer was lost can not be changed', async () => {
  const [{ submit }, other] = [openForm(), openForm()]
  await phone.call('/dev/faults', { path: TICKETS, method: 'POST', does: 'drop-answer', times: 1 })
  await submit()
  expect([other.form.message, other.isLocked.value]).toEqual(['工单提交结果未知，请重试', true])
  await submit()
  expect([other.form.message, other.isLocked.value]).toEqual(['', false])
})

// Three stages: words survive a closed page, an unanswered request survives it too and is sent
// again as the same ticket, and a change of account empties an open form without losing the words
// of the first account.
it('keeps a long story while its page is left, also over a sign-out, and shows it to nobody else', async () => {
  openForm()
  await flushPromises()
  closePageSetups()
  const openAgain = () => openPageSetup(() => useFeedbackForm(vi.fn())).result
  const { form, submit } = openAgain()
  expect(form.description).toBe('输入框里的字没了')
  await phone.call('/dev/faults', { path: TICKETS, method: 'POST', does: 'drop-answer', times: 1 })
  await submit()
  closePageSetups()
  // The server has the ticket. What is sent again is the same one.
  const again = openAgain()
  expect([again.form.message, again.isLocked.value]).toEqual(['工单提交结果未知，请重试', true])
  await again.submit()
  expect([await countTickets(), openAgain().form.description]).toEqual([1, ''])

  const open = openForm()
  // A finished screenshot is set by hand, without an upload, to see that it is dropped together
  // with the words when the account changes.
  open.form.screenshot = { path: 'a.png', mediaId: 'm1', status: 'done', message: '' }
  await clearLocalAccountData()
  await phone.signInAs('linwan')
  expect([open.form.description, open.form.contact, open.form.screenshot.path]).toEqual(['', '', ''])
  await phone.signInAs('xiaoman')
  expect(openAgain().form.description).toBe('输入框里的字没了')
})

// `invalid_contact` becomes the kind "invalid", a definite no. The request is dropped and the lock
// opens, so the second submit builds a new request, and that one is stored.
it('lets a refused ticket be changed', async () => {
  const { form, isLocked, submit } = openForm()
  const refusal = { does: 'refuse', status: 422, code: 'invalid_contact', times: 1 }
  await phone.call('/dev/faults', { path: TICKETS, method: 'POST', ...refusal })
  await submit()
  expect([form.message, isLocked.value]).toEqual(['提交内容不合法，请检查后重试', false])
  await submit()
  expect(await countTickets()).toBe(1)
})

// Each row spoils one field of a valid form. The emoji takes two UTF-16 units, so 501 of them have
// a length of 1002 but count as 501 characters, one over the limit. The count of 0 shows that the
// check stops the form before anything is sent.
it.each([
  [{ description: '  ' }, '请填写问题描述'],
  [{ description: '😀'.repeat(501) }, '问题描述不能超过 500 字'],
  [{ contact: ' ' }, '请填写联系方式'],
  [{ screenshot: { path: 'a.png', status: 'failed' } }, '截图尚未上传成功，请重新选择截图'],
])('says what is missing: %o', async (typed, message) => {
  const { form, submit } = openForm()
  Object.assign(form, typed)
  await submit()
  expect([form.message, await countTickets()]).toEqual([message, 0])
})

// Needs an account with more than 50 tickets, for 50 is the page size when the list names no
// limit.
it('keeps the rows of each filter, and a ticket that cannot be read again just now', async () => {
  await phone.signInAs('linwan')
  const { result, hide, show } = openPageSetup(useTicketList)
  await vi.waitFor(() => expect(result.list.value.items).toHaveLength(50))
  result.loadMore()
  await vi.waitFor(() => expect(result.list.value.items.length).toBeGreaterThan(50))
  const count = result.list.value.items.length
  hide()
  show()
  await vi.waitFor(() => expect(result.list.value.running).toBeNull())
  result.filter.value = 'resolved'
  await vi.waitFor(() => expect(result.list.value.items.every(({ status }) => status === 'resolved')).toBe(true))
  // Going back to "all" is checked without waiting: the rows must be there at once, not read anew.
  result.filter.value = 'all'
  expect(result.list.value.items).toHaveLength(count)

  const { result: one } = openPageSetup(useTicket, { ticketId: 'ticket-sample-1' })
  await vi.waitFor(() => expect(one.ticket.value).not.toBeNull())
  // The failure has to come out as retryable, since `load` drops the shown ticket otherwise. With
  // a ticket on show the message stays empty and a toast tells of the failure.
  await phone.call('/dev/faults', { path: `${TICKETS}/*`, does: 'refuse', status: 503, times: 1 })
  await one.load()
  expect([one.ticket.value?.ticketNumber, one.message.value]).toEqual([2, ''])
})

// The page is hidden while a second load is under way. That load may not leave the spinner on, and
// showing the page starts no new one, as a ticket is already there.
it('waits no more for a ticket whose page was left meanwhile', async () => {
  await phone.signInAs('linwan')
  const { result, hide, show } = openPageSetup(useTicket, { ticketId: 'ticket-sample-1' })
  await vi.waitFor(() => expect(result.ticket.value).not.toBeNull())
  const again = result.load()
  hide()
  show()
  await again
  expect(result.isLoading.value).toBe(false)
})

// One of two tickets is open, so "1 条处理中". With a next cursor the same two rows give "2+ 条",
// whatever their status.
it('counts what is still with the support', () => {
  const items = [{ status: 'resolved' }, { status: 'open' }] as never[]
  const count = (nextCursor: number | null, some = items) => summarizeFeedbackTickets({ items: some, nextCursor })
  expect([count(null), count(3), count(null, [])]).toEqual(['1 条处理中', '2+ 条', '0 条'])
})
