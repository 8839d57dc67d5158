/*
 * Checks how a message's record, the server's list of attempts and the history become one view of
 * each message: how far it has come, which record or attempt counts, where its row stands and what
 * the row says. Most cases start from the shared record `turn` with the id 'r', and the builders
 * `attempt`, `row` and `message` lay a case's changes over defaults. The tests that save records
 * each use an owner of their own.
 */
import { afterEach, expect, it } from 'vitest'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import type { InputIntent } from '../api/chat-records'
import { mergeHandoffHistory } from '../interview/m2-handoff'
import type { ChatDisplayMessage } from '../messages/display-message'
import type { Rows } from '../messages/row-list'
import { listPendingTurns, savePendingTurn, type PendingTurn } from '../records/pending-turns'
import type { VoiceOutboxEntry } from '../voice/outbox/voice-outbox-entry'
import { listedMessages } from './listed-inputs'
import { openMessages } from './message-ledger'
import { rowStatusOf, withOpenMessages, type OpenMessage } from './message-rows'
import { standingOf, turnAt, type Standing } from './standing'

afterEach(() => localStorage.clear())

const turn: PendingTurn = {
  chatId: 'chat',
  clientRequestId: 'r',
  text: '外婆',
  afterSeq: 4,
  createdAt: 0,
  streamPostAttempted: true,
}

// `not_sent` outweighs an acceptance that was noted earlier, and a missing `streamPostAttempted`
// counts as unsent, not as posted.
it.each<[Standing, Partial<PendingTurn>]>([
  ['unsent', { state: 'ready', streamPostAttempted: false }],
  ['unsent', { state: 'awaiting_rendered', streamPostAttempted: false }],
  ['unsent', { state: 'not_sent', streamPostAccepted: true }],
  ['unsent', { streamPostAttempted: undefined }],
  ['posted', { state: 'ready' }],
  ['accepted', { streamPostAccepted: true }],
])('calls a typed message %s with %j', (standing, flags) => {
  expect(standingOf({ ...turn, ...flags })).toBe(standing)
})

// A failed entry is unsent only without a `userMessageEventId`; with one it is over.
it.each<[Standing, Partial<VoiceOutboxEntry>]>([
  ['unsent', { stage: 'media-ready' }],
  ['posted', { stage: 'delivering', deliveryProgress: 'processing' }],
  ['accepted', { stage: 'delivering', deliveryProgress: 'agent-processing' }],
  ['over', { stage: 'awaiting-history' }],
  ['unsent', { stage: 'failed' }],
  ['over', { stage: 'failed', userMessageEventId: 'e' }],
])('calls a spoken message %s with %j', (standing, entry) => {
  expect(standingOf({ voiceMessageId: 'v', ...entry } as VoiceOutboxEntry)).toBe(standing)
})

// Each step starts from the record that the last one left, so flags of an earlier standing must
// not show through. The chain also goes backwards, from accepted to unsent.
it('writes every way of a message so that it is read as it was meant, and can be kept', () => {
  const fresh: PendingTurn = { ...turn, state: 'not_sent', streamPostAttempted: false }
  const ways = ['posted', 'unsent', 'accepted', 'unsent', 'posted', 'accepted'] as const
  ways.reduce((before, to) => {
    const next = turnAt(before, to)
    expect(standingOf(next)).toBe(to)
    expect(savePendingTurn('ledger-1', next)).toBe(true)
    return next
  }, fresh)
  expect(turnAt(turnAt(fresh, 'accepted'), 'posted')).toMatchObject({ streamPostAccepted: true })
})

it('keeps one record of a message that earlier versions wrote down for each attempt, and shows none they gave back', () => {
  const attempts: [string, Partial<PendingTurn>][] = [
    ['r1', { createdAt: 1, streamPostAccepted: true }],
    ['r2', { createdAt: 2, state: 'not_sent', streamPostAttempted: false }],
    ['r3', { createdAt: 3 }],
  ]
  for (const [clientRequestId, changes] of attempts) {
    savePendingTurn('ledger-2', { ...turn, clientRequestId, logicalMessageId: 'm', ...changes })
  }
  // Needs today's date: with the base record's `createdAt` of 0 it would be more than a week old,
  // and would be removed instead of just hidden.
  const returned = {
    ...turn,
    createdAt: Date.now(),
    state: 'not_sent',
    serverUnexecuted: true,
    isReturned: true,
  } as const
  savePendingTurn('ledger-2', returned)
  // This call also clears up, so it comes before the count. r1 is accepted and ranks first, though
  // r2 and r3 are newer; those two go, which leaves r1 and the hidden returned record.
  expect(openMessages('ledger-2').map(({ clientRequestId }) => clientRequestId)).toEqual(['r1'])
  expect(listPendingTurns('ledger-2')).toHaveLength(2)
})

const attempt = (attemptId: string, changes: Partial<InputIntent>): InputIntent => ({
  chatId: 'chat',
  medium: 'text',
  logicalMessageId: 'm',
  attemptId,
  draftText: '外婆',
  ...changes,
})

// The list runs from the newest to the oldest. r3 is the first accepted attempt, so r0 no longer
// counts. r2 drops out as superseded in spite of its `terminal` state, and v1 because text is the
// default medium. r4 and r1 remain as reserved, in the order of the list.
it('believes the attempt that the server has taken, whatever came before or after it', () => {
  const list = [
    attempt('r4', { state: 'reserved' }),
    attempt('r3', { state: 'accepted', executionState: 'pending' }),
    attempt('r2', { state: 'superseded', executionState: 'terminal' }),
    attempt('v1', { medium: 'voice', state: 'accepted' }),
    attempt('r1', { chatId: 'earlier', state: 'reserved' }),
    attempt('r0', { chatId: 'earlier', state: 'accepted' }),
  ]
  const found = {
    messageId: 'm',
    text: '外婆',
    accepted: { chatId: 'chat', attemptId: 'r3' },
    isPending: true,
    reserved: [
      { chatId: 'chat', attemptId: 'r4' },
      { chatId: 'earlier', attemptId: 'r1' },
    ],
  }
  expect(listedMessages(list)).toEqual([found])
})

/**
 * An id that starts with 'u' makes a user's row, any other an assistant's. The id is also the
 * content, so a row isn't blank unless a case says so; `findAnswer` skips blank replies.
 */
const row = (id: string, changes: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id,
  role: id.startsWith('u') ? 'user' : 'assistant',
  content: id,
  timestamp: 1,
  ...changes,
})
/**
 * With these defaults the row has no status: a posted message that is being answered in the
 * foreground says nothing.
 */
const message = (changes: Partial<OpenMessage> = {}, record: Partial<PendingTurn> = {}): OpenMessage => ({
  turn: { ...turn, ...record },
  step: 'answering',
  isRepeating: false,
  isAnnounced: false,
  isAcknowledged: false,
  isForeground: true,
  ...changes,
})
const stored = row('u-event', { seq: 5, inputAttemptId: 'r', userMessageEventId: 'e' })
const storedReply = row('seq-6', { seq: 6, replyToUserMessageEventId: 'e' })
const growing = row('ai-r', { seq: 6, showThinking: true })

// In the first case `afterSeq` is 4, so the message goes before seq 9, the first row beyond it. In
// the fourth, the stream's seq 6 isn't past the stored reply's 6, so the stored row stays and
// takes the id 'ai-r'. In the last, seq 7 is past it, and the growing part goes below. A stored
// message is still shown as 'u-r', so its row keeps its id.
it.each<[string, Rows, Partial<OpenMessage>, string]>([
  ['a message that the history lacks', [row('seq-4', { seq: 4 }), row('seq-9', { seq: 9 })], {}, 'seq-4 u-r seq-9'],
  ['its message, now stored', [stored], {}, 'u-r'],
  ['a reply that is still growing', [stored], { reply: growing }, 'u-r ai-r'],
  ['a whole reply in place of half of it', [stored, storedReply], { reply: growing }, 'u-r ai-r'],
  ['the second part of a reply', [stored, storedReply], { reply: { ...growing, seq: 7 } }, 'u-r seq-6 ai-r'],
])('shows %s', (_case, history, changes, expected) => {
  const rows = withOpenMessages(history, [message(changes)])
  expect(rows.map(({ id }) => id).join(' ')).toBe(expected)
})

// The stored reply decides: with it in the history and nothing streaming, the record's own state
// is never looked at for the status.
it('never says of a message that has its answer that it is unsent', () => {
  const unsent = message({ step: 'resting' }, { state: 'not_sent', serverUnexecuted: true })
  expect(withOpenMessages([stored, storedReply], [unsent])[0]?.status).toBeUndefined()
})

const UNSENT = { state: 'not_sent', serverUnexecuted: true } as const

// Each expected text is the kind, the label and, where there is one, the action. Rows are judged
// as not stored, so it is `streamPostAccepted` that tells the two 'asking' cases apart. The last
// two differ only in `isAnnounced`: with a changed scope it turns 'unavailable' with a reload into
// 'not-sent' without any action.
it.each<[Partial<PendingTurn>, Partial<OpenMessage>, string]>([
  [{ streamPostAccepted: true }, { step: 'paused' }, 'waiting 暂未获取最新回复状态 reload'],
  [{}, { step: 'asking' }, 'waiting 正在确认回复状态'],
  [{ streamPostAccepted: true }, { step: 'asking' }, 'waiting 已收到，等待回复'],
  [{ streamPostAccepted: true }, { isForeground: false }, 'waiting 已收到，等待回复'],
  [{ streamPostAccepted: true }, { step: 'gathering' }, 'waiting 正在整理采访素材，完成后会自动继续'],
  [{}, { step: 'checking' }, 'waiting 正在更新回复状态… reload'],
  [{}, { step: 'lost' }, 'unavailable 暂未获取最新回复状态 reload'],
  [{}, { step: 'lost', isAnnounced: true }, 'failed 未查到发送记录，内容已保留，可重新发送 resend'],
  [{}, { step: 'over', errorCode: 'creation_chat_empty_reply' }, 'failed 暂时没有收到回复'],
  [{}, { step: 'over', errorCode: 'creation_chat_turn_failed' }, 'failed 回复未完成，内容已保留'],
  [UNSENT, { step: 'resting' }, 'not-sent 未发送，内容已保留 resend'],
  [UNSENT, { step: 'resting', errorCode: 'insufficient_available' }, 'not-sent 积分不足，内容已保留 resend'],
  [{ ...UNSENT, retryBlockedReason: 'x' }, { step: 'resting' }, 'not-sent 这条内容尚未发送，原文已保留，请重新输入'],
  [
    { ...UNSENT, inputScopeChanged: true },
    { step: 'resting' },
    'not-sent 当前问题已变化，原文已保留，请按当前问题重新输入',
  ],
  [{ inputScopeChanged: true }, { step: 'lost' }, 'unavailable 会话状态已变化，内容已保留，请更新状态 reload'],
  [
    { inputScopeChanged: true },
    { step: 'lost', isAnnounced: true },
    'not-sent 当前问题已变化，原文已保留，请按当前问题重新输入',
  ],
])('tells how a message stands: %j %j', (record, changes, expected) => {
  const { kind, label, action } = rowStatusOf(message(changes, record), false) ?? {}
  expect([kind, label, action].filter(Boolean).join(' ')).toBe(expected)
})

// At 24 the server is 86,400,000 ms behind the phone. The message is dated by the phone, the
// question by the server five seconds later. Compared as they are, the message would land a day
// after the question instead of before it. At -24 the phone is the one behind.
it.each([-24, 24])('keeps what was said in its order on a phone whose clock is %d hours ahead', (hours) => {
  const serverMs = Date.now() - hours * 3_600_000
  noteServerTime(serverMs, monotonicNowMs())
  const said = withOpenMessages([], [message({ turn: { ...turn, createdAt: Date.now() } })])
  const asked = {
    id: 'q',
    role: 'assistant' as const,
    text: '采访先到这里？',
    createdAt: new Date(serverMs + 5000).toISOString(),
  }
  expect(mergeHandoffHistory(said, [asked]).map(({ content }) => content)).toEqual(['外婆', asked.text])
})
