/*
 * Pins down which server records the decoders accept, what they drop and what they refuse, along
 * with the rule for a voice reply and the writing of durations. The delivery cases spread their
 * changes over one minimal valid delivery, and the state cases reuse it inside an item.
 */
import { expect, it } from 'vitest'
import { decodeCreationAnswerState, hasVoiceReply } from './creation-answer-decode'
import { decodeCreationDelivery, decodeCreationDeliveryState } from './creation-delivery-decode'
import { formatDurationMmSs } from './voice/outbox/voice-readers'

/**
 * These two fields are all that a delivery must have.
 */
const delivery = { deliveryId: 'd1', questionText: '后来呢？' }
const item = { delivery, sourceStatus: 'current', questionActive: true }

it.each<[boolean, object]>([
  [true, { target: { kind: 'outline_recap', recapId: 'r', part: 0 } }],
  [false, { target: { kind: 'outline_recap', recapId: 'r', part: 1.5 } }],
  [false, { target: { kind: 'review_item', itemId: 'i', more: 1 } }],
  [true, { kind: 'direction_clarification', topic: '方向' }],
  [false, { kind: 'direction_clarification', stage: 'outline' }],
  [true, { target: { kind: 'character_person', personId: 'p', mode: 'intro' }, question: { kind: 'explain_only' } }],
  [false, { target: { kind: 'character_person', personId: 'p', mode: 'intro' } }],
])('says %s to a delivery with %j', (isValid, changes) => {
  expect(decodeCreationDelivery({ ...delivery, ...changes }) !== null).toBe(isValid)
})

it('leaves out a reply that it can not trust, and keeps the question', () => {
  // Kind, seq and text are valid, so the upper-case digest alone makes the reply fall away.
  const renderedReply = { kind: 'message', seq: 1, textHash: 'A'.repeat(64), text: '…' }
  // toEqual passes over keys that are undefined; the unknown key has to be really gone.
  expect(decodeCreationDelivery({ ...delivery, renderedReply, unknown: 1 })).toEqual(delivery)
})

// The current id may be null but not missing, as the first two refused rows show beside a wrong
// one.
it.each<[boolean, object]>([
  [true, { status: 'found', items: [item], currentDeliveryId: 'd1', focusStoryId: null }],
  [false, { status: 'found', items: [item] }],
  [false, { status: 'found', items: [item], currentDeliveryId: 'd2' }],
  [false, { status: 'found', items: [item, item], currentDeliveryId: null }],
  [false, { status: 'unknown', message: ' ' }],
  [false, { status: 'absent', focusStoryId: 5 }],
])('says %s to the delivery state %j', (isValid, state) => {
  expect(decodeCreationDeliveryState(state) !== null).toBe(isValid)
})

it('keeps an answer whose generation failed without saying why', () => {
  const answer = { status: 'pending', message: '正在整理', generation: { status: 'failed', error: { code: 'x' } } }
  const decoded = decodeCreationAnswerState(answer)
  expect(decoded).toEqual({ ...answer, generation: { status: 'failed' } })
  // With no delivery state the message of the pending answer decides; the next case has no
  // message, hence false.
  expect(hasVoiceReply(null, decoded)).toBe(true)
  expect(hasVoiceReply({ status: 'absent' }, { status: 'pending' })).toBe(false)
  expect(decodeCreationAnswerState({ ...answer, generation: { status: 'odd' } })).toBeNull()
})

// 61 499 ms is one minute, one second and a rest that isn't shown; a negative time is written as
// zero.
it.each([
  [61_499, '1:01'],
  [-5000, '0:00'],
])('writes %s ms as %s', (durationMs, text) => expect(formatDurationMmSs(durationMs)).toBe(text))
