import { effectScope, nextTick, reactive } from 'vue'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import type { SupportTicketRequest } from './support-client'
import { supportFailure, type SupportResult } from './support-failure'
import type { SupportTicket } from './support-records'
import { useContentReport, type ReportTarget } from './use-content-report'

const filed: SupportResult<SupportTicket> = { ok: true, data: { ticketId: 't1', ticketNumber: 7 } as SupportTicket }
const lost = supportFailure('unknown', '工单提交结果未知，请重试')
let comments = 0

/**
 * Each call gets a new comment unless one is named, so that what one test has typed can't turn up
 * in another.
 */
function openReport(conversationId = `r1/c${++comments}`) {
  const target: ReportTarget = reactive({ open: true, source: 'comment', conversationId })
  const server = { answer: filed as SupportResult<SupportTicket>, sent: [] as SupportTicketRequest[] }
  const events: string[] = []
  // Takes the place of the component: `leave` stops the watchers in it, as taking the dialog down
  // would.
  const scope = effectScope()
  const report = scope.run(() =>
    useContentReport({
      // Copying reads every field of the reactive target, so whoever watches this getter notices a
      // change in any of them.
      target: () => ({ ...target }),
      close: () => events.push('close'),
      submit: async (request) => {
        server.sent.push(request)
        return server.answer
      },
      // Uploads fail in all these tests. That is what the screenshot test relies on.
      upload: async () => ({ ok: false, message: '截图上传失败，请重试', blocked: false }),
    }),
  )
  if (!report) throw new Error('no scope')
  return { ...report, target, server, events, leave: () => scope.stop() }
}

beforeEach(() => getAccountState().login('ana'))
// Logging out alone is not enough: reports with an unknown outcome outlive the dialog, so the
// storage is emptied as well.
afterEach(() => {
  getAccountState().logout()
  window.localStorage.clear()
})

it('says what is missing, and keeps the form open', async () => {
  const { form, send, server, isLocked } = openReport()
  await send()
  expect(form.message).toBe('请填写举报说明，指出需要核实的内容')
  expect([isLocked.value, server.sent.length]).toEqual([false, 0])
  form.explanation = '辱'
  // The message is cleared by a watcher, which runs only on the next tick.
  await nextTick()
  expect(form.message).toBe('')
})

it('sends the very same report again after a lost answer, also when the dialog was taken down', async () => {
  const first = openReport('r1/lost')
  first.server.answer = lost
  first.form.explanation = '辱骂'
  first.form.reasonIndex = 2
  await first.send()
  expect(first.form.message).toContain('请重试确认原举报，或在“我的举报”中核对。')
  expect(first.isLocked.value).toBe(true)
  first.leave()

  const again = openReport('r1/lost')
  expect(again.form).toMatchObject({
    reasonIndex: 2,
    explanation: '辱骂',
    message: '上次举报的提交结果尚未确认，请重试确认原举报。',
  })
  await again.send()
  // Compares the whole request including its idempotency key, by which a repeated report can be
  // told from a second one.
  expect(again.server.sent).toEqual(first.server.sent)
  expect(again.form.ticketNumber).toBe(7)

  // The next report on it is a new one.
  expect(openReport('r1/lost').form).toMatchObject({ explanation: '', request: null })
})

it('offers a report again whose answer nobody was there to see', async () => {
  const { form, send, leave } = openReport('r1/left')
  form.explanation = '辱骂'
  // Not awaited until the dialog is gone. The report is filed, but nobody took in the answer, so
  // the next dialog still offers to confirm it.
  const answer = send()
  leave()
  await answer
  expect(openReport('r1/left').form.message).toBe('上次举报的提交结果尚未确认，请重试确认原举报。')
})

it('lets a refused report be changed', async () => {
  const { form, send, server, isLocked } = openReport()
  server.answer = supportFailure('invalid', '提交内容不合法，请检查后重试')
  form.explanation = '辱骂'
  await send()
  expect([form.message, isLocked.value]).toEqual(['提交内容不合法，请检查后重试', false])
  server.answer = filed
  await send()
  const [before, after] = server.sent
  // A refusal settles the first attempt. The next one is a new report with its own key even though
  // the words are the same, unlike after a lost answer.
  expect(after?.idempotencyKey).not.toBe(before?.idempotencyKey)
})

it('does not send while a chosen screenshot has not arrived', async () => {
  const { form, send, server, attachScreenshot, removeScreenshot } = openReport()
  form.explanation = '辱骂'
  await attachScreenshot('blob:x#/a.png')
  await send()
  expect([form.message, server.sent.length]).toEqual(['截图上传失败，请重试', 0])
  // Taking the failed screenshot away is enough to send, and the explanation needn't be typed
  // again.
  removeScreenshot()
  await send()
  expect(server.sent).toHaveLength(1)
})

it('keeps what was typed for the same target only', async () => {
  const { form, target } = openReport()
  form.explanation = '辱骂'
  target.open = false
  await nextTick()
  target.open = true
  await nextTick()
  expect(form.explanation).toBe('辱骂')
  // The dialog stays open here and only its target changes, which must not carry the words over to
  // another comment.
  target.conversationId = 'r1/other'
  await nextTick()
  expect(form.explanation).toBe('')
})

it('shows nothing any more when the session ends, and has it again for the same person', async () => {
  getConsumerSession().setSession({ accessToken: 'a' })
  const { form, send, server, events } = openReport('r1/ended')
  server.answer = lost
  form.explanation = '辱骂'
  await send()
  // The account has expired before the session's end is announced, so the report has to be kept
  // for "ana" although she is no longer signed in.
  getAccountState().expire()
  getConsumerSession().emitInvalidated('refresh_failed')
  // Checked before the next tick: the form has to be empty at once, not after a watcher has run.
  expect([form.explanation, form.request, events]).toEqual(['', null, ['close']])
  await nextTick()
  getAccountState().login('ben')
  expect(openReport('r1/ended').form).toMatchObject({ explanation: '', request: null })
  getAccountState().login('ana')
  // The report comes back with the request that was sent, so repeating it uses the same key.
  expect(openReport('r1/ended').form).toMatchObject({ explanation: '辱骂', request: server.sent[0] })
})
