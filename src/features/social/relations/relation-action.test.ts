import { expect, it } from 'vitest'
import { beginRelationAction, initialRelationAction, settleFollowAction, type RelationResult } from './relation-action'

const follow = initialRelationAction({ kind: 'follow', subjectId: 'u2' })
const submitting = beginRelationAction(follow).state

it('sends one request for two taps, and none for what is confirmed', () => {
  expect(beginRelationAction(submitting)).toMatchObject({ ok: false, reasonCode: 'duplicate_click' })
  const data = { serverConfirmed: true, state: 'following', relationshipId: 'r1' }
  const following = settleFollowAction(submitting, { ok: true, data })
  expect(following).toMatchObject({ phase: 'following', serverRequestId: 'r1' })
  expect(beginRelationAction(following)).toMatchObject({ ok: false, reasonCode: 'already_confirmed' })
})

it.each<[RelationResult, object]>([
  [
    { ok: true, data: { serverConfirmed: false, state: 'following' } },
    { phase: 'unknown', retryable: true },
  ],
  [
    { ok: false, kind: 'self', retryable: false, message: '不能关注自己' },
    { phase: 'blocked', message: '不能关注自己' },
  ],
  [
    { ok: false, kind: 'network', retryable: true, message: '网络异常' },
    { phase: 'rejected', retryable: true },
  ],
])('tells a reply without confirmation from a refusal: %o', (result, state) => {
  const settled = settleFollowAction(submitting, result)
  expect(settled).toMatchObject(state)
  expect(beginRelationAction(settled).ok).toBe(true)
  expect(settleFollowAction(settled, { ok: true, data: { serverConfirmed: true, state: 'following' } })).toBe(settled)
})
