/*
 * Checks which action and message a failed generation leads to, and whether its outcome counts as
 * open. The cases lean on the order of the rows.
 */
import { expect, it } from 'vitest'
import { mapCoverGenerationFailure } from './map-cover-generation-failure'

// The 404 in the first case wins over its code, because the row for missing works comes before the
// one for expired quotes.
it.each<[string, number | undefined, string, boolean]>([
  ['quote_expired', 404, 'reload', false],
  [' UNAUTHORIZED ', undefined, 'login', false],
  ['insufficient_balance', 422, 'points', false],
  ['model_billing_terminal_replay', 409, 'refresh', true],
  ['idempotency_key_in_use', 409, 'refresh', true],
  ['object_store_odd', undefined, 'upload', false],
  ['', 422, 'upload', false],
  ['unheard_of', 410, 'upload', false],
  ['unheard_of', 500, 'refresh', true],
  ['timeout', undefined, 'refresh', true],
  ['', undefined, 'refresh', true],
])('after "%s" with status %s the page offers "%s" (open: %s)', (code, status, action, outcomeUnknown) => {
  expect(mapCoverGenerationFailure({ code, status })).toMatchObject({ action, outcomeUnknown })
})

it('says that a price has changed, or that there is none', () => {
  const quoted = (code: string) => mapCoverGenerationFailure({ code }).message
  expect(quoted('policy_changed')).toBe('封面报价已变化，请重新获取报价后再试')
  expect(quoted('quote_expired')).toBe('封面报价暂未获取，本次未开始生成封面，请稍后重试')
  // The same 422 outside the quote phase would offer an upload.
  expect(mapCoverGenerationFailure({ status: 422, phase: 'quote' })).toMatchObject({ action: 'retry' })
})
