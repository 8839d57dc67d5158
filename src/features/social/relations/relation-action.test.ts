/*
 * Checks the state machine of one relation action without a server: begin it, settle it with a
 * made-up result, then look at the phase and at whether it may begin again. The shared states are
 * never changed in place, so the cases can use them in any order.
 */
import { expect, it } from 'vitest'
import {
  beginRelationAction,
  describeRelationFailure,
  initialRelationAction,
  settleFollowAction,
  settleFriendAcceptAction,
  settleFriendRequestAction,
  type RelationResult,
} from './relation-action'
import { relationshipFailure } from './relationship-failure'

const follow = initialRelationAction({ kind: 'follow', subjectId: 'u2' })
const submitting = beginRelationAction(follow).state
/**
 * Carries both ids, so one answer serves all three kinds and shows which id each of them picks.
 */
const confirmed = (state: string): RelationResult => ({
  ok: true,
  data: { serverConfirmed: true, state, relationshipId: 'r1', requestId: 'q1' },
})

it.each([
  ['follow', settleFollowAction, 'following', 'r1'],
  ['friend-request', settleFriendRequestAction, 'pending', 'q1'],
  ['friend-accept', settleFriendAcceptAction, 'accepted', 'q1'],
] as const)('sends one request for two taps, and none for what is confirmed: %s', (kind, settle, phase, id) => {
  const begun = beginRelationAction(initialRelationAction({ kind, subjectId: 's' })).state
  // The second begin is refused and the attempt stays at 1.
  expect(beginRelationAction(begun)).toMatchObject({ ok: false, reasonCode: 'duplicate_click', state: { attempt: 1 } })
  const done = settle(begun, confirmed(phase))
  expect(done).toMatchObject({ phase, serverRequestId: id, retryable: false, message: null })
  expect(beginRelationAction(done)).toMatchObject({ ok: false, reasonCode: 'already_confirmed' })
  // Settles `begun` a second time, which works because settling returns a new object. 'rejected'
  // isn't the state any of the three waits for, so the outcome is 'unknown'.
  expect(settle(begun, confirmed('rejected'))).toMatchObject({ phase: 'unknown', retryable: true })
})

it.each<[RelationResult, object]>([
  [relationshipFailure('privacy', '不允许'), { phase: 'blocked', retryable: false, message: '不允许' }],
  [relationshipFailure('duplicate', '你们已经是好友'), { phase: 'rejected' }],
  [relationshipFailure('unknown', '关注结果未知，请重试'), { phase: 'unknown', retryable: true }],
])('lets somebody try again after %o', (result, state) => {
  const settled = settleFollowAction(submitting, result)
  expect(settled).toMatchObject(state)
  // Even the 'blocked' case with `retryable: false` may begin again: beginning looks at the phase
  // alone.
  expect(beginRelationAction(settled)).toMatchObject({ ok: true, state: { attempt: 2, message: null } })
})

it('changes nothing by the answer to another action, or one that comes too late', () => {
  // `toBe` asks for the same object back, first for a wrong kind and then for an action that was
  // never begun.
  expect(settleFriendRequestAction(submitting, confirmed('pending'))).toBe(submitting)
  expect(settleFollowAction(follow, confirmed('following'))).toBe(follow)
})

it('never shows a code', () => {
  const settled = settleFollowAction(submitting, relationshipFailure('unknown', 'follow_ack_unexpected_state'))
  expect(describeRelationFailure(settled)).toBe('关注结果未知，请重试')
})
