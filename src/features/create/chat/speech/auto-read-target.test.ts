/*
 * Checks which reply the tracker picks to be read after a voice message was sent. A test begins
 * request r1, feeds in the outcome of sending and versions of the history, and looks at the
 * targets handed to `expectRef`. The rows and the receipt are tied together by the event id e1,
 * and the outcome by the request id r1.
 */
import { expect, it } from 'vitest'
import type { ReadAloudRef } from '../api/chat-records'
import type { ChatDisplayMessage } from '../messages/display-message'
import { createAutoReadTargetTracker, type SentVoiceMessage } from './auto-read-target'

function openTracker(isWanted = true) {
  const read: [ReadAloudRef, number][] = []
  const tracker = createAutoReadTargetTracker({
    // The 7 comes back in each expected pair, which shows that the captured generation is handed
    // on with the target.
    captureRequest: () => ({ autoRead: isWanted, generation: 7 }),
    expectRef: (target, generation) => void read.push([target, generation]),
  })
  tracker.begin('r1')
  return { tracker, read }
}

type Chat = Partial<NonNullable<SentVoiceMessage['result']>['chat']>
/**
 * By default the receipt confirms the message but names no reply, so the answer has to come from
 * the history.
 */
const sent = (chat: Chat = {}): SentVoiceMessage => ({
  ok: true,
  clientRequestId: 'r1',
  result: {
    voiceMessage: { userMessageEventId: 'e1' },
    chat: { reply: '', userMessageEventId: null, ...chat },
  },
})
const row = (seq: number, changes: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id: `seq-${seq}`,
  role: 'assistant',
  content: '后来呢？',
  timestamp: 0,
  seq,
  replyToUserMessageEventId: 'e1',
  ...changes,
})
/**
 * The user's own row: it carries e1 as its own id and answers nothing.
 */
const spoken = row(4, { role: 'user', content: '', userMessageEventId: 'e1', replyToUserMessageEventId: undefined })
const message = (seq: number): [ReadAloudRef, number][] => [[{ kind: 'message', seq }, 7]]

// Row 8 also answers e1, yet it is never expected: what the receipt says goes first.
// `readAloudRef` wins over `replySeq` 5, and a blank last reply means silence, not a fall back to
// row 8.
it.each<[what: string, chat: Chat, read: [ReadAloudRef, number][]]>([
  ['the reply that the receipt names', { reply: '后来呢？', replySeq: 5 }, message(5)],
  ['a turn', { reply: '好', readAloudRef: { kind: 'turn', seq: 3 }, replySeq: 5 }, [[{ kind: 'turn', seq: 3 }, 7]]],
  ['the last of several replies', { replyItems: [5, 6].map((seq) => ({ seq, text: '好' })) }, message(6)],
  ['nothing, when the last reply has no words', { replyItems: [{ seq: 5, text: ' ' }] }, []],
])('reads %s', (_what, chat, expected) => {
  const { tracker, read } = openTracker()
  tracker.accept(sent(chat), [spoken, row(8)])
  expect(read).toEqual(expected)
})

it('waits for the history when the receipt has no reply, and reads the newest answer once', () => {
  const { tracker, read } = openTracker()
  tracker.accept(sent(), [spoken])
  // Row 9 is still thinking and has no words, so 7 is the newest answer. When 9 is finished in the
  // next history, the request has been served already.
  tracker.acceptHistory([row(2), spoken, row(9, { showThinking: true, content: '' }), row(7)])
  tracker.acceptHistory([spoken, row(7), row(9)])
  expect(read).toEqual(message(7))
})

it('keeps waiting while a message may still arrive, and not for one that never will', () => {
  const { tracker, read } = openTracker()
  tracker.accept({ ok: false, clientRequestId: 'r1', pending: true }, [])
  // The failure of another request must not end the wait for r1.
  tracker.accept({ ok: false, clientRequestId: 'another' }, [])
  tracker.rememberReceipt(sent())
  tracker.acceptHistory([spoken, row(5)])
  expect(read).toEqual(message(5))

  tracker.begin('r1')
  // Without `pending` the failure is final, so even a later receipt for r1 adds no second reading.
  tracker.accept({ ok: false, clientRequestId: 'r1' }, [])
  tracker.accept(sent({ reply: '好', replySeq: 5 }), [])
  expect(read).toHaveLength(1)
})

it('finds the reply also when only the history tells that the message has arrived', () => {
  const { tracker, read } = openTracker()
  tracker.accept({ ok: false, clientRequestId: 'r1', pending: true }, [])
  // No receipt comes here. The request id on this row links r1 to e1, and row 5 is then found as
  // the answer to e1.
  tracker.acceptHistory([{ ...spoken, clientRequestId: 'r1' }])
  tracker.acceptHistory([{ ...spoken, clientRequestId: 'r1' }, row(5)])
  expect(read).toEqual(message(5))
})

it('reads nothing when nobody wants it read', () => {
  const { tracker, read } = openTracker(false)
  tracker.accept(sent({ reply: '好', replySeq: 5 }), [])
  expect(read).toEqual([])
})
