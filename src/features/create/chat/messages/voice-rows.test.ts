/*
 * Follows a voice message from its stored record to its place among the chat rows. The first tests
 * read and merge single bubbles; the later ones put pending turns into a short history by sequence
 * number or time. Most cases change one or two members of a shared fixture, so the changed members
 * explain the result.
 */
import { expect, it } from 'vitest'
import type { HistoryItem } from '../api/chat-records'
import type { ChatDisplayMessage } from './display-message'
import { mergePendingVoiceTurns, pendingVoiceInsertIndex, type PendingVoiceTurn } from './pending-voice-turns'
import { mergeVoiceBubble, voiceBubbleFromHistory, type VoiceBubble } from './voice-bubble'
import { voiceMessageFromHistory } from './voice-rows'

const waveform = { version: 1, values: Array.from({ length: 40 }, () => 0.5) }
/**
 * The spaces and the fraction are there to be removed: ' v1 ' must read as 'v1' and 1200.4 as
 * 1200.
 */
const stored = { voiceMessageId: ' v1 ', mediaId: 'm', durationMs: 1200.4, waveform, state: 'delivered' }

it.each<[string, object, Partial<VoiceBubble>]>([
  ['as sent', {}, { voiceMessageId: 'v1', state: 'ready', durationMs: 1200, waveform }],
  ['received', { state: 'received', canRetry: true }, { state: 'sending' }],
  ['failed', { state: 'failed', canRetry: true }, { state: 'failed', canRetry: true }],
  ['not archived yet', { mediaId: null, archiveState: 'pending' }, { archiveState: 'pending' }],
  ['without a waveform', { waveform: null, waveformState: 'absent' }, { waveformState: 'absent' }],
])('reads a stored voice message %s', (_case, changes, expected) => {
  expect(voiceBubbleFromHistory({ ...stored, ...changes })).toMatchObject(expected)
})

// A null mediaId is refused here because no archive state explains it; the same null passes above
// together with 'pending'.
it.each([
  ['without its recording', { mediaId: null }],
  ['with half a waveform', { waveform: { version: 1, values: [0.5] } }],
])('refuses a stored voice message %s', (_case, changes) => {
  expect(voiceBubbleFromHistory({ ...stored, ...changes })).toBeNull()
})

it('keeps the row of a voice message whose record is damaged', () => {
  // The voice member is no object and there is no event id, so the row's id falls back to the
  // sequence number.
  const item: HistoryItem = {
    role: 'user',
    kind: 'voice',
    text: '',
    seq: 7,
    createdAt: '2026-01-01T00:00:00Z',
    voice: 5,
  }
  expect(voiceMessageFromHistory(item)).toMatchObject({
    id: 'voice-unavailable-7',
    voice: { state: 'ready', durationMs: 0 },
  })
  // Without the kind, nothing marks the item as a voice message, since its damaged record gives no
  // id either.
  expect(voiceMessageFromHistory({ ...item, kind: undefined })).toBeNull()
})

it('never takes back that a recording is stored', () => {
  const bubble: VoiceBubble = { voiceMessageId: 'v', durationMs: 5, state: 'ready', archiveState: 'ready', waveform }
  // The zero duration and 'pending' must lose to what is known, while the transcript is new and
  // must be added.
  const merged = mergeVoiceBubble(bubble, {
    voiceMessageId: 'v',
    durationMs: 0,
    archiveState: 'pending',
    transcript: '好',
  })
  expect(merged).toMatchObject({ archiveState: 'ready', durationMs: 5, waveform, transcript: '好' })
  expect(mergeVoiceBubble(bubble, { voiceMessageId: 'w', durationMs: 9 })).toBe(bubble)
})

/**
 * Time follows the sequence number: a is at 10, b at 20 and c at 50. A row without a number gets
 * 0.
 */
const row = (id: string, changes: Partial<ChatDisplayMessage>): ChatDisplayMessage => ({
  id,
  role: 'user',
  content: id,
  timestamp: (changes.seq ?? 0) * 10,
  ...changes,
})
const history = [row('a', { seq: 1 }), row('b', { seq: 2, role: 'assistant' }), row('c', { seq: 5 })]
const turn: PendingVoiceTurn = {
  clientRequestId: 'r',
  bubble: { voiceMessageId: 'v', durationMs: 1000, state: 'sending' },
  stage: 'delivering',
  historyAfterSeq: 2,
  timestamp: 99,
}

// A given historyAfterSeq beats the time, as 99 alone would put the turn last. Without it the time
// decides: 99 comes after all three rows, 5 before the first at 10.
it.each<[number, Partial<PendingVoiceTurn>, number]>([
  [2, { historyAfterSeq: 2 }, 99],
  [0, { historyAfterSeq: 0 }, 99],
  [3, { historyAfterSeq: undefined }, 99],
  [0, { historyAfterSeq: undefined }, 5],
])('finds place %i for a voice turn with %j', (index, changes, timestamp) => {
  expect(pendingVoiceInsertIndex(history, { ...turn, ...changes }, timestamp)).toBe(index)
})

it('shows a pending voice turn and its reply once, however often they are merged', () => {
  // The reply has no sequence number and so time 0. Its place right after the voice row must come
  // from the link through 'e'.
  const reply = row('answer', { role: 'assistant', replyToUserMessageEventId: 'e' })
  const answered = { ...turn, userMessageEventId: 'e', reply }
  const once = mergePendingVoiceTurns(history, [answered])
  expect(once.map(({ id }) => id)).toEqual(['a', 'b', 'voice-v', 'answer', 'c'])
  // The second merge gets its own output as history and must recognize both rows instead of adding
  // them again.
  expect(mergePendingVoiceTurns(once, [answered])).toEqual(once)
})

it('believes a confirmed failure more than an old row that is still being sent', () => {
  const shown = row('x', { seq: 6, voice: turn.bubble, clientRequestId: 'r' })
  const failed: PendingVoiceTurn = {
    ...turn,
    stage: 'failed',
    failureConfirmed: true,
    bubble: { ...turn.bubble, state: 'failed', failureCode: 'creation_voice_empty', canRetry: true },
  }
  const [merged] = mergePendingVoiceTurns([shown], [failed])
  expect(merged).toMatchObject({ id: 'voice-v', content: '', voice: { state: 'failed', canRetry: true } })
  // A failure under another clientRequestId belongs to another attempt, so it must not mark this
  // one as failed.
  const [retried] = mergePendingVoiceTurns([shown], [{ ...failed, clientRequestId: 'other' }])
  expect(retried?.voice?.state).toBe('sending')
})
