/*
 * Tests receipt checking, the store of unresolved answers, and the reading of interviews and
 * invitations, against an app whose server replies come from a table of paths. The clock is fixed
 * before each test and the server's time is noted at the same moment, so ages can be worked out
 * exactly. The store tests share helpers that write and read under the scope in force when they
 * are called.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { storage } from '@/platform/storage'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { validateAnswerReceipt } from './answer-receipt'
import { answerRecoveryKey, answerRecoveryStore, type AnswerRecoveryRecord } from './answer-recovery'
import { captureInterviewScope } from './interview-scope'
import { fetchInterviews } from './invitation-api'
import { resolveInterviewInvite } from './resolve-invite'

const DAY_MS = 24 * 3_600_000
const NOW = Date.parse('2026-03-05T12:00:00Z')
const REQUEST = { requestId: 'iv-0123456789abcdef', invitationId: 'i1', interviewId: 'n1', questionId: 'q1' }
/**
 * The same ids as in REQUEST, with the request id under the name it has in a receipt.
 */
const TARGET = { clientRequestId: REQUEST.requestId, invitationId: 'i1', interviewId: 'n1', questionId: 'q1' }
const FILED = { ...TARGET, status: 'confirmed', answerId: 'a1', answerRevision: 1 } as const

let app: AccountApp
/**
 * Tests add their replies after the app was opened with this object, so it must stay the same
 * object. The cleanup empties it, or a reply would leak into the next test.
 */
const answers: Parameters<typeof openAccountApp>[0] = {}

beforeEach(() => {
  // Only Date and performance are faked, so real timers still run. Both clocks move together when
  // the time is advanced.
  vi.useFakeTimers({ now: NOW, toFake: ['Date', 'performance'] })
  noteServerTime(NOW, monotonicNowMs())
  app = openAccountApp(answers)
})
afterEach(() => {
  vi.useRealTimers()
  app.close()
  for (const path of Object.keys(answers)) delete answers[path]
})

it.each([
  ['a filed answer', {}, true],
  ['another request', { clientRequestId: 'iv-fedcba9876543210' }, false],
  ['another question', { questionId: 'q2' }, false],
  ['half a revision', { answerRevision: 1.5 }, false],
  ['no revision', { answerRevision: 0 }, false],
  ['a blank answer', { answerId: ' ' }, false],
  ['a refusal', { status: 'rejected', errorCode: 'capability_revoked' }, true],
  ['a refusal without a reason', { status: 'rejected' }, false],
])('reads %s', (_name, changes, isReceipt) => {
  expect(validateAnswerReceipt({ ...FILED, ...changes }, REQUEST) !== null).toBe(isReceipt)
})

const write = (changes: Partial<AnswerRecoveryRecord> = {}) => {
  const scope = captureInterviewScope()
  const { ownerScope, serviceScope } = scope
  const record: AnswerRecoveryRecord = {
    version: 1,
    inviteId: 'link',
    ...REQUEST,
    ownerScope,
    serviceScope,
    createdAt: NOW,
    text: '一把红伞',
    ...changes,
  }
  return answerRecoveryStore.write(record, scope).then(() => record)
}
const read = () => answerRecoveryStore.read('link', captureInterviewScope())

it('refuses a second answer while the first is on its way, until it is cleared', async () => {
  const first = await write()
  // The same request id may be written again. Another id is refused, and clearing with another id
  // leaves the first record alone.
  await write()
  await expect(write({ requestId: 'iv-fedcba9876543210' })).rejects.toThrow('original answer remains unresolved')
  await answerRecoveryStore.clear('link', 'iv-fedcba9876543210', captureInterviewScope())
  expect(await read()).toEqual(first)
  await answerRecoveryStore.clear('link', first.requestId, captureInterviewScope())
  expect(await read()).toBeNull()
})

it.each([
  ['a day later', DAY_MS, 0, true],
  ['a moment after that', DAY_MS + 1, 0, false],
  ['on a clock that was set back', 0, -1, true],
  ['on a clock that was behind, and is right again', 0, 2 * DAY_MS, true],
])('%s: the text is kept: %s', async (_name, laterMs, setByMs, isKept) => {
  await write()
  vi.advanceTimersByTime(laterMs)
  // This moves Date alone, while the line above moves performance too. So two days of wall clock
  // without elapsed time don't end the text, but one millisecond beyond a day of real passing
  // does.
  vi.setSystemTime(Date.now() + setByMs)
  expect('text' in ((await read()) ?? {})).toBe(isKept)
  // Looks at the raw storage, since hiding the text from readers would not be enough.
  expect(JSON.stringify(storage.get(answerRecoveryKey('link', captureInterviewScope()))).includes('红伞')).toBe(isKept)
})

it('keeps no text once the answer is confirmed, and never what opens the invitation', async () => {
  const record = await write()
  await answerRecoveryStore.confirm(record, FILED, captureInterviewScope())
  const { text: _text, ...kept } = record
  expect(await read()).toEqual({ ...kept, receipt: FILED })
  // An added token field makes the whole record unreadable, instead of being dropped on reading.
  storage.set(answerRecoveryKey('link', captureInterviewScope()), { ...record, token: 'secret' })
  await expect(read()).rejects.toThrow('interview recovery record unavailable')
})

it("shows nobody else's answer", async () => {
  const record = await write()
  const guest = captureInterviewScope()
  signInAs('ana')
  expect(await read()).toBeNull()
  // This scope was captured before the sign-in, so it has ended, and the write is refused even
  // though the record names that same scope.
  await expect(answerRecoveryStore.write(record, guest)).rejects.toThrow('interview context changed')
})

it('reads interviews that lack a list, and leaves out what has no id', async () => {
  answers['/api/v1/interviews'] = () => ({
    data: { items: [{ interviewId: 'n1', title: '红伞' }, { title: '无名' }, 7] },
  })
  const interview = { interviewId: 'n1', title: '红伞', state: '', questions: [], answers: [] }
  expect(await fetchInterviews()).toEqual({ ok: true, data: [interview] })
  answers['/api/v1/interviews'] = () => ({ data: {} })
  expect(await fetchInterviews()).toEqual({ ok: true, data: [] })
})

const INVITE = {
  interviewId: 'n1',
  title: '红伞',
  questions: [{ questionId: 'q1', prompt: '从哪里来？' }],
  state: 'open',
}

it.each([
  [{ data: { ...INVITE, inviteState: 'active' } }, 'ready', undefined],
  [{ data: { ...INVITE, inviteState: 'expired' } }, 'expired', '邀请已过期'],
  [{ data: { ...INVITE, inviteState: 'answered' } }, 'exhausted', '邀请已使用，无法再次回答'],
  [{ status: 403, error: 'capability_target_mismatch' }, 'account_mismatch', '账号不匹配'],
])('%j is "%s"', async (reply, kind, message) => {
  answers['/api/v1/interview-invites/link'] = () => reply
  const result = await resolveInterviewInvite({ inviteId: 'link' })
  // A failed result would give false here and not match, so the 403 case also shows that a closed
  // invitation comes back as a success.
  expect(result.ok && result.data.decision).toMatchObject({ kind, ...(message && { message }) })
})

it('tells invited people of a failure in their own language', async () => {
  const message = '暂时无法读取邀请，请重新打开链接'
  // No reply was set for this path, which gives not_found, and the fallback text must come out.
  expect(await resolveInterviewInvite({ inviteId: 'link' })).toMatchObject({ ok: false, kind: 'not_found', message })
})
