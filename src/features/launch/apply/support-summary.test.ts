/*
 * Feeds answers to a support summary and checks the next step it offers, and which failures make
 * it forget what it knew.
 */
import { expect, it } from 'vitest'
import { applicationFailure } from './application-result'
import { sampleLockSnapshot } from './preview-samples'
import { createSupportSummary } from './support-summary'

const snapshot = { ...sampleLockSnapshot('p'), threshold: 60 }

// With a threshold of 60, 75 supporters leave 0 missing, not -15. The 12 missing in the second row
// mean that the sample snapshot has 48.
it.each([
  [{ assistCount: 75 }, { remain: 0, action: 'invite-support', actionsEnabled: true }],
  [{ state: 'scheduled' as const }, { remain: 12, action: 'invite-watch' }],
  [{ state: 'cancelled' as const }, { action: 'reapply' }],
  [{ state: 'live' as const }, { action: 'enter', actionsEnabled: true, loaded: true }],
])('tells the next step of a premiere with %j', (changes, expected) => {
  const summary = createSupportSummary()
  summary.accept({ ok: true, data: { ...snapshot, ...changes } })
  expect(summary.value).toMatchObject(expected)
})

it('forgets what it told when the premiere is refused, not when the question was given up', () => {
  const summary = createSupportSummary()
  summary.accept({ ok: true, data: snapshot })
  // An aborted question says nothing about the premiere, so the earlier summary stays; 'forbidden'
  // empties it.
  summary.accept(applicationFailure('aborted', ''))
  expect(summary.value.loaded).toBe(true)
  summary.accept(applicationFailure('forbidden', ''))
  expect(summary.value).toMatchObject({ loaded: false, status: 'unknown' })
})
