/*
 * Runs a table of small chats through createReplyTargets and compares the delivery id with the
 * expected one. Each case gets its own stubs of the visit and the room, which hold little more
 * than the fields that a target is made from, so no server or page is needed.
 */
import { expect, it } from 'vitest'
import { shallowRef } from 'vue'
import type { BoundDelivery, ChatDisplayMessage } from '../../chat/messages/display-message'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import { createReplyTargets } from './reply-targets'

/**
 * The replyBinding matters: targetOf gives null for a question without one. Fields in told replace
 * the defaults.
 */
const asked = (seq: number, told: Partial<BoundDelivery> = {}): ChatDisplayMessage => {
  const delivery = {
    deliveryId: `question-${seq}`,
    questionText: '对吗？',
    sourceStatus: 'current',
    questionActive: true,
    replyBinding: { kind: 'message', seq, textHash: `hash-${seq}` },
    ...told,
  } as BoundDelivery
  const message = { id: `row-${seq}`, role: 'assistant', content: '对吗？', timestamp: seq, seq } as const
  // Both fields hold the same object, so the single delivery and the list can't disagree.
  return { ...message, creationReplyDelivery: delivery, creationReplyDeliveries: [delivery] }
}
/**
 * A settled question that was rendered is closed, while one without renderedAt can still be open.
 */
const SEEN = { questionActive: false, renderedAt: '2026-01-01T00:00:00Z' }

it.each<[string, ChatDisplayMessage[], string | null, string | undefined]>([
  ['nothing when nothing is asked', [], null, undefined],
  ['the newest question', [asked(1), asked(2)], null, 'question-2'],
  ['the one that is being read aloud', [asked(1), asked(2)], 'message:1', 'question-1'],
  ['the newest when something else is read aloud', [asked(1), asked(2)], 'message:7', 'question-2'],
  ['no question that was answered', [asked(1), asked(2, SEEN)], null, 'question-1'],
  ['a settled question that nobody has seen yet', [asked(1, { questionActive: false })], null, 'question-1'],
  [
    'no explanation',
    [asked(1, { questionActive: false, question: { kind: 'explain_only' } } as Partial<BoundDelivery>)],
    null,
    undefined,
  ],
  ['no question about something older', [asked(1, { sourceStatus: 'stale' })], null, undefined],
])('takes for the answered question %s', (_name, rows, heardKey, expected) => {
  // Without an owner and a chat id targetOf returns null, so both refs need a value.
  const conversation = { principalUserId: shallowRef('ana'), currentChatId: shallowRef('chat') }
  // The visit has to be active for a target to be made, and its epoch becomes part of the target's
  // key.
  const visit = { activity: { active: true, epoch: 1 }, captureVisit: () => () => true } as unknown as Visit
  const room = { conversation, rows: shallowRef(rows) } as unknown as ConversationRoom
  expect(createReplyTargets(visit, room, () => heardKey).latest()?.deliveryId).toBe(expected)
})
