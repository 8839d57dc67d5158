/*
 * Covers the parts of a closure that need no server: decoding the wire form, turning failures into
 * words, choosing whose recordings are deleted, and showing the time. WIRE holds just the fields
 * that decoding insists on, and the cases add to it or spoil it.
 */
import { expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { decodeAccountClosure } from './account-closure'
import { mapClosureFailure } from './closure-failures'
import { cleanupClosureRecordings } from './closure-recordings'
import { formatClosureTime } from './closure-time'

const WIRE = { closureId: ' c1 ', state: 'cooling_off', coolingOffEndsAt: '2026-12-27T01:05:00Z', revision: '2' }

it('reads a closure, whatever else comes with it', () => {
  // None of this makes decoding fail: the text 'true' isn't taken as true, the number 7 becomes
  // null, and the unknown field is dropped.
  const rest = { policySnapshot: { policyVersionId: 'p1' }, piiAnonymized: 'true', blockedReason: 7, more: 1 }
  expect(decodeAccountClosure({ ...WIRE, ...rest })).toEqual({
    ...WIRE,
    closureId: 'c1',
    revision: 2,
    userId: '',
    policyVersionId: 'p1',
    reason: null,
    blockedReason: null,
    commercialCommandsBlocked: false,
    piiAnonymized: false,
  })
})

// The row with COMPLETED spoils both state and revision, and expects the state's code. State names
// must match in case.
it.each([
  [[], 'closure_wire_missing_root'],
  [{ ...WIRE, state: 'COMPLETED', revision: 0 }, 'closure_state_unknown'],
  [{ ...WIRE, revision: 1.5 }, 'closure_meta_invalid'],
  [{ ...WIRE, revision: undefined }, 'closure_meta_invalid'],
  [{ ...WIRE, closureId: ' ' }, 'closure_meta_invalid'],
  [{ ...WIRE, coolingOffEndsAt: 'soon' }, 'closure_meta_invalid'],
])('refuses %o', (wire, code) => {
  expect(() => decodeAccountClosure(wire)).toThrow(code)
})

// The rows follow the order in mapClosureFailure: special kinds, then the table, then the server's
// trimmed words, and the fallback when these are blank.
it.each([
  ['RECENT_AUTH_FAILED', 'x', 'reauth', '请重新登录后再提交注销申请'],
  ['no_permission_here', 'x', 'forbidden', '请先登录后操作'],
  ['unsafe_business_hold', 'x', 'rejected', '存在未完成的资金或交易事项，暂无法注销账号'],
  ['new_code', ' 稍后再来 ', 'rejected', '稍后再来'],
  ['new_code', ' ', 'rejected', '请重试'],
])('tells in words what %s means', (serverCode, words, kind, message) => {
  const error = new ApiClientError('conflict', words, { status: 409, serverCode })
  expect(mapClosureFailure(error, '请重试')).toMatchObject({ kind, message })
})

it('deletes recordings only for an account that it knows', async () => {
  const clear = vi.fn(async () => ({ ok: true, deletedFiles: 0, deletedDrafts: 0, deletedSubmitted: 0 }) as const)
  const closure = decodeAccountClosure(WIRE)
  expect(await cleanupClosureRecordings(closure, '', clear)).toMatchObject({
    kind: 'local_cleanup',
    closure,
    message: '无法确认当前账号，首映录音未清理，请重试',
  })
  // WIRE has no userId, so the trimmed fallback is used; a closure that names its owner wins over
  // it. The call above has neither and doesn't reach clear.
  await cleanupClosureRecordings(closure, ' me ', clear)
  await cleanupClosureRecordings({ ...closure, userId: 'owner' }, 'me', clear)
  expect(clear.mock.calls).toEqual([['me'], ['owner']])
})

it('shows when the wait is over on the clock of this phone', () => {
  // Month 11 is December. The date is built and shown in local time, so the machine's time zone
  // doesn't matter.
  expect(formatClosureTime(new Date(2026, 11, 7, 9, 5).toISOString())).toBe('2026-12-07 09:05')
  expect(formatClosureTime('soon')).toBe('soon')
})
