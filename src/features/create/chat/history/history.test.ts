/*
 * Pins down how stored chat history turns into rows and decisions. Literal records go through the
 * decoders and helpers next to this test, and the results are compared by row id, as a boolean or
 * as whole objects. The cases share one history item, one shown row and one approval and vary them
 * by spreading changes over them, so a change to a shared value moves many expectations.
 */
import { expect, it } from 'vitest'
import { decodeTurnResult, type HistoryItem } from '../api/chat-records'
import type { ChatDisplayMessage } from '../messages/display-message'
import { voiceMessageFromHistory } from '../messages/voice-rows'
import { historyItemToMessages } from './history-items'
import { decodeInterviewExportJob } from './interview-export'
import { turnMatchesProposal } from './proposal-ref'
import { turnHasOutcome } from './turn-outcome'
import { decodeWelcomeMessage } from './welcome-message'
import { mergeWritingApprovals } from './writing-approvals'

const AT = '2026-03-05T08:00:00Z'
const item: HistoryItem = { role: 'user', text: '外婆', seq: 3, createdAt: AT }
const row = (changes: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id: 'u-r1',
  role: 'user',
  content: '外婆',
  timestamp: Date.parse(AT),
  ...changes,
})

// The shown row u-r1 already belongs to event e1. An item of that event keeps this id, even though
// its own clientRequestId would give u-r2. Otherwise a voice id comes before the request id, that
// before the event id, and seq is the last resort. An assistant's item doesn't use the request id.
it.each<[id: string, changes: Partial<HistoryItem>]>([
  ['seq-3', {}],
  ['user-event-e2', { userMessageEventId: 'e2' }],
  ['u-r2', { userMessageEventId: 'e2', clientRequestId: 'r2' }],
  ['u-r1', { userMessageEventId: 'e1', clientRequestId: 'r2' }],
  ['voice-v1', { userMessageEventId: 'e2', clientRequestId: 'r2', kind: 'voice', voice: { voiceMessageId: 'v1' } }],
  ['seq-3', { role: 'assistant', clientRequestId: 'r2' }],
])('shows a message as %s when the server says %j', (id, changes) => {
  const shown = [row({ userMessageEventId: 'e1' })]
  expect(historyItemToMessages({ ...item, ...changes }, voiceMessageFromHistory, shown)).toMatchObject([{ id }])
})

const approval = {
  kind: 'native_writing_approved',
  sessionId: 'c1',
  receiptId: 'a1',
  storyId: 's1',
  nativeHandoffId: 'h1',
  jobId: 'j1',
  taskId: 't1',
  billingSequence: 1,
  createdAt: '2026-03-05T08:01:00Z',
  text: '我已确认生成这个故事。',
}
/**
 * Two minutes after the first row, so that an approval given at 08:01 falls between them.
 */
const later = row({ id: 'seq-9', seq: 9, timestamp: Date.parse(AT) + 120_000 })

it('puts approvals where they were given, and ignores a list with a bad one', () => {
  const idsOf = (items: object[], previous: ChatDisplayMessage[] = [], hasOlder = false) =>
    mergeWritingApprovals([row({ seq: 3 }), later], previous, { status: 'found', items }, 'c1', { hasOlder }).map(
      ({ id }) => id,
    )
  // An hour before the first row: shown when the chat is complete, left out when older pages
  // remain.
  const second = { ...approval, receiptId: 'a2', createdAt: '2026-03-05T07:00:00Z' }
  expect(idsOf([approval, second])).toEqual(['writing-action-a2', 'u-r1', 'writing-action-a1', 'seq-9'])
  expect(idsOf([approval, second], [], true)).toEqual(['u-r1', 'writing-action-a1', 'seq-9'])
  const known = mergeWritingApprovals([], [], { status: 'found', items: [approval] }, 'c1', { hasOlder: false })
  // The empty receiptId voids the whole list, so a2 is missing too, while a1 stays because an
  // earlier merge had it.
  expect(idsOf([second, { ...second, receiptId: '' }], known)).toEqual(['u-r1', 'writing-action-a1', 'seq-9'])
  // A receipt that comes twice voids the list as well.
  expect(idsOf([second, second])).toEqual(['u-r1', 'seq-9'])
})

const proposal = { nativeHandoffId: 'h1', sourceRpcId: 'p1', userMessageEventId: 'e1' }

// Blank text counts as none, and a replyItems list that is there replaces reply even when it is
// empty. An empty assessment, an empty card list and a task with nothing but a title don't count
// either.
it.each<[boolean, object]>([
  [false, { reply: ' ' }],
  [true, { reply: '后来呢？' }],
  [false, { reply: '后来呢？', replyItems: [] }],
  [true, { reply: ' ', creationAnswerState: { status: 'pending', message: '正在整理' } }],
  [true, { foregroundChat: { chatId: 'c2' } }],
  [true, { billingRequired: { comparison: 'gte', requiredPoints: 30 } }],
  [false, { materialAssessment: {}, storyCards: [], creationTask: { title: '雪' } }],
  [true, { nativeWritingProposalRef: proposal }],
])('says %s: a turn that brought %j has something to show', (hasOutcome, result) => {
  expect(turnHasOutcome(decodeTurnResult(result))).toBe(hasOutcome)
})

it('finds the turn that has brought an offer to write, also when only its reply names it', () => {
  const reply = { role: 'assistant', text: '写吗？', seq: 4, replyToUserMessageEventId: 'e1' }
  const matches = (result: object) => turnMatchesProposal(decodeTurnResult(result), proposal)
  expect(matches({ nativeWritingProposalRef: proposal })).toBe(true)
  const replyItems = [{ ...reply, nativeWritingProposalRef: proposal }]
  expect(matches({ userMessageEventId: 'e1', replyItems })).toBe(true)
  // Another event id on the turn itself rules it out, though both refs would match.
  expect(matches({ userMessageEventId: 'e2', replyItems, nativeWritingProposalRef: proposal })).toBe(false)
})

it('greets only in the chat that the greeting is for', () => {
  const welcome = { id: 'w1', kind: 'welcome', role: 'assistant', text: '你好', createdAt: AT, sessionId: 'c1' }
  expect(decodeWelcomeMessage(welcome, 'c1')).toEqual(welcome)
  expect(decodeWelcomeMessage(welcome, 'c2')).toBeNull()
  expect(decodeWelcomeMessage({ ...welcome, text: ' ' }, 'c1')).toBeNull()
})

it('calls no export ready that it can not load', () => {
  const m1Export = { exportId: 'x', fileName: 'm1-events-x.json', sha256: 'a'.repeat(64), bytes: 9, captureCutoff: 3 }
  const job = { jobId: 'j:1', status: 'ready', m1Export }
  expect(decodeInterviewExportJob(job)).toEqual(job)
  // The name must be built from the exportId, here m1-events-x.json.
  expect(decodeInterviewExportJob({ ...job, m1Export: { ...m1Export, fileName: '../x.json' } })).toBeNull()
  // The file is dropped from a job that isn't ready.
  expect(decodeInterviewExportJob({ ...job, status: 'running' })).toEqual({ jobId: 'j:1', status: 'running' })
})
