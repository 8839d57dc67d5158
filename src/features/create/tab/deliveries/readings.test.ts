/*
 * Checks which question an answer is taken to belong to, by handing questionAt two readings of
 * small invented chats. The helpers build rows for replies, questions and the user's own messages,
 * and reading wraps them into what could be seen at one moment. In the big table both readings
 * hold the same rows, so the rules on open, settled and overtaken questions decide alone. The two
 * tests after it let the readings differ: a reply that grew, and a chat whose questions could not
 * be fetched.
 */
import { expect, it } from 'vitest'
import type { BoundDelivery, ChatDisplayMessage } from '../../chat/messages/display-message'
import { questionAt, type Reading } from './readings'

/**
 * Without a number the row counts as 0 in newestSeq, so it can't close a settled question above
 * it.
 */
const said = (seq: number | undefined, content = '后来呢？'): ChatDisplayMessage => ({
  id: `row-${seq}-${content}`,
  role: 'assistant',
  content,
  timestamp: 1,
  seq,
})
/**
 * The question is open and current unless told says otherwise, as told is spread last and wins
 * over the defaults.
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
  return { ...said(seq, '对吗？'), creationReplyDelivery: delivery, creationReplyDeliveries: [delivery] }
}
const own = (more: Partial<ChatDisplayMessage>): ChatDisplayMessage => ({
  id: 'own',
  role: 'user',
  content: '对',
  timestamp: 1,
  ...more,
})
/**
 * A confirmed wait counts as being answered and hides every question above it. An unconfirmed one
 * hides nothing.
 */
const waiting = (isUnconfirmed: boolean) =>
  own({ status: { kind: 'waiting', label: '', requestId: 'own', unconfirmedSend: isUnconfirmed } })
/**
 * With recoveryPending set, isBeingAnswered gives false although agentProcessing is true.
 */
const spoken = (recoveryPending: boolean) =>
  own({ voice: { voiceMessageId: 'own', durationMs: 1, state: 'sending', agentProcessing: true, recoveryPending } })

const reading = (rows: ChatDisplayMessage[], heardKey: string | null = null): Reading => ({
  rows,
  heardKey,
  hasQuestions: true,
  // The Reading type requires this, but questionAt doesn't call it.
  isCurrent: () => true,
})

/**
 * With renderedAt set, a question that is no longer active is not open, even as the newest reply.
 */
const SEEN = { questionActive: false, renderedAt: '2026-01-01T00:00:00Z' }
/**
 * No renderedAt here, so the question stays open as long as its row has the highest number among
 * the interviewer's replies, explanations aside.
 */
const SETTLED = { questionActive: false }
const EXPLAINED = { ...SETTLED, question: { kind: 'explain_only' } } as Partial<BoundDelivery>

// Each case gives its name, the rows, the key of what is read aloud and the expected delivery. In
// the last case the waiting text stands at index 1, so only the rows from index 2 on count, and
// question 3 is found there.
it.each<[string, ChatDisplayMessage[], string | null, string | undefined]>([
  ['nothing when nothing is asked', [], null, undefined],
  ['the newest question', [asked(1), asked(2)], null, 'question-2'],
  ['the one that is being read aloud', [asked(1), asked(2)], 'message:1', 'question-1'],
  ['the newest when something else is read aloud', [asked(1), asked(2)], 'message:7', 'question-2'],
  ['no question that was answered', [asked(1), asked(2, SEEN)], null, 'question-1'],
  ['no explanation', [asked(1, EXPLAINED)], null, undefined],
  ['no question about something older', [asked(1, { sourceStatus: 'stale' })], null, undefined],

  ['a settled question that nobody has seen yet', [asked(1, SETTLED)], null, 'question-1'],
  ['no settled one once something else was said', [asked(1, SETTLED), said(3)], null, undefined],
  ['a settled one before an explanation', [asked(1, SETTLED), asked(3, EXPLAINED)], null, 'question-1'],
  ['a settled one before a notice', [asked(1, SETTLED), said(undefined)], null, 'question-1'],
  ['a settled one before words of its teller', [asked(1, SETTLED), own({ seq: 2 })], null, 'question-1'],

  ['none above a text that is being answered', [asked(1), waiting(false)], null, undefined],
  ['one above a text that may not have arrived', [asked(1), waiting(true)], null, 'question-1'],
  ['none above a recording that is being answered', [asked(1), spoken(false)], null, undefined],
  ['one above a recording that may not have arrived', [asked(1), spoken(true)], null, 'question-1'],
  ['one below what is being answered', [asked(1), waiting(false), asked(3)], null, 'question-3'],
])('takes for the answered question %s', (_name, rows, heardKey, expected) => {
  // Sending ends the reading aloud.
  expect(questionAt(reading(rows, heardKey), reading(rows))?.deliveryId).toBe(expected)
})

it.each([
  ['all of it', '对吗？', 'question-2'],
  ['its first words', '对', 'question-1'],
])(
  'takes for the answered question what could be read then, of a reply that was being written: %s',
  (_name, read, expected) => {
    // Row 2 must have the same number and the same text in both readings. With only its first word
    // read it doesn't match, so the answer falls back to question 1.
    expect(questionAt(reading([asked(1), said(2, read)]), reading([asked(1), asked(2)]))?.deliveryId).toBe(expected)
  },
)

it('takes no question for the answered one when something was said since, and nobody knows whether it is still open', () => {
  // The newest number went from 1 to 3, so the earlier reading may not stand in for the present
  // one, and without fetched questions the list of open ones is empty.
  const now = { ...reading([asked(1), said(3)]), hasQuestions: false }
  expect(questionAt(reading([asked(1)]), now)).toBeUndefined()
})
