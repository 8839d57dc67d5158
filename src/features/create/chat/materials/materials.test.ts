/*
 * Tests how an assessment turns into an outcome, actions and Chinese copy, and how material counts
 * are followed and shown. The flow tests feed raw server objects through deriveStoryCardFlow,
 * while the capture tests build small chat rows or drive the poller with a fake clock. The timer
 * hooks stand at file level, so they surround the earlier tests too.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ChatDisplayMessage } from '../messages/display-message'
import { collectReplyFeedbackTargets, createMaterialCapturePoller, replaceAssistantReply } from './material-capture'
import { deriveStoryCardFlow, snapshotFailureCopy } from './story-card-flow'

/**
 * Spread last, so a test can replace any of the defaults.
 */
const flowOf = (assessment: unknown, more: object = {}) =>
  deriveStoryCardFlow({ requestPhase: 'idle', assessment, existingStoryCardId: null, ...more })

/**
 * The flow has no branch for 'sufficient': a non-empty status it doesn't single out counts as
 * assessed.
 */
const eligible = { status: 'sufficient', cardEligibility: { eligible: true }, snapshotHash: 'h' }
// The first case carries both a status and an error code, and the code wins; the status alone
// would ask for key confirmation. expect.anything() leaves the actions open where only the outcome
// matters.
it.each([
  [{ status: 'needs_confirmation', code: 'snapshot_hash_mismatch' }, 'system_wait', ['wait', 'retry_assessment']],
  [{ serverCode: 'creation_material_assessment_unavailable' }, 'system_retry', expect.anything()],
  [{ status: 'ineligible', reason: 'insufficient_materials' }, 'ineligible', ['continue_interview']],
  [eligible, 'ready_for_card', ['confirm_issue_card', 'continue_interview']],
  [{ ...eligible, optionalDeepening: [{ text: '那天下雨吗？' }] }, 'optional_deepen', expect.anything()],
])('comes from %j to "%s"', (assessment, outcome, primaryActions) => {
  expect(flowOf(assessment)).toMatchObject({ outcome, primaryActions })
})

it('offers a card only with a candidate that can be checked, and once', () => {
  // No candidate at all doesn't block the card; only one that is present and can't be parsed does.
  expect(flowOf(eligible).issueCardEnabled).toBe(true)
  // 'abc' lacks the 'sha256:' prefix and the other candidate fields are missing, so the outcome
  // stays but the card is held back.
  expect(flowOf({ ...eligible, reviewedCandidate: { contentHash: 'abc' } })).toMatchObject({
    outcome: 'ready_for_card',
    issueCardEnabled: false,
    issueCardBlockedReason: 'awaiting_issue_contract',
  })
  const existing = flowOf(eligible, { existingStoryCardId: 's1' })
  expect(existing).toMatchObject({ issueCardEnabled: false, primaryActions: ['view_story_card', 'continue_interview'] })
})

it('gives reasons in Chinese only', () => {
  // 'odd' is no known coverage level, so the translated rationale stands in for the verdict. 'new
  // reason' has no Chinese wording and must not show through.
  const dimensions = { person: { coverage: 'odd', rationale: 'no sourced person' }, event: { rationale: 'new reason' } }
  const { naturalLanguageFeedback } = flowOf({ status: 'ineligible', reason: '先讲讲那个人', dimensions })
  expect(naturalLanguageFeedback.split('\n').slice(0, 3)).toEqual([
    '评估结论：同一快照里还缺少可绑定的来源人物或来源事件，还不能出卡。先讲讲那个人',
    '人物（还没有可绑定的来源人物）。还没有可绑定的来源人物',
    '事件（暂无覆盖说明）',
  ])
  // Sent without a code, so the match has to come from the exact message.
  const message = 'authoritative assessment snapshot cannot be read; recover then reassess'
  expect(snapshotFailureCopy({ message })).toEqual({
    copy: '素材暂时无法核对，请稍后重试。',
    isSnapshotSystemFailure: true,
  })
})

/**
 * An ordinary written message of the user's by default; the seq also makes its id and event id,
 * which keeps rows distinct.
 */
const row = (seq: number, more: object = {}): ChatDisplayMessage => ({
  id: `m${seq}`,
  role: 'user',
  content: '话',
  timestamp: seq,
  seq,
  userMessageEventId: `e${seq}`,
  ...more,
})

it('follows all spoken messages and the six newest written ones', () => {
  const voice = { voiceMessageId: 'v', durationMs: 1, state: 'ready' as const }
  const rows = [row(1, { voice }), ...Array.from({ length: 8 }, (_, index) => row(index + 2))]
  // Both would be the newest rows if they were let in: one has its source in another chat, the
  // other has no event id.
  const strangers = [row(20, { source: { sessionId: 'other', messageSeq: 20 } }), row(21, { userMessageEventId: '' })]
  const targets = collectReplyFeedbackTargets([...rows, ...strangers], 'u', 'c', 'story-interview')
  // Written messages 2 and 3 fall outside the six.
  expect(targets.map(({ messageSeq }) => messageSeq)).toEqual([1, 9, 8, 7, 6, 5, 4])
})

it('marks the last reply to a message', () => {
  // Both answers have seq 0, so only the event id they reply to ties them to message 1.
  const answer = (id: string) => ({ ...row(0), id, role: 'assistant' as const, replyToUserMessageEventId: 'e1' })
  const target = { ownerId: 'u', chatId: 'c', messageSeq: 1, userMessageEventId: 'e1' }
  const rows = [row(1), answer('a'), answer('b')]
  const marked = replaceAssistantReply(rows, target, { total: 3, scenes: 1 })
  expect(marked.map(({ materialCount }) => materialCount?.total)).toEqual([undefined, undefined, 3])
  // With no reply to mark, the row comes back as it was.
  expect(replaceAssistantReply([row(1)], target)).toHaveLength(1)
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('asks for the material less and less often, until its count is sure', async () => {
  const target = { ownerId: 'u', chatId: 'c', messageSeq: 3, userMessageEventId: 'e3' }
  const stable = { stable: true, targetStatus: 'captured', materialCount: { total: 2, nonCorrection: 2, scenes: 1 } }
  // None of these settles the count: the empty ones have no final status, and in the second the
  // queue has reached 2 but not message 3. After them the mock gives the settled reply.
  const replies: object[] = [{}, { ...stable, capture: { lastQueuedSeq: 2 } }, {}]
  const started = Date.now()
  const times: number[] = []
  const read = vi.fn(() => {
    times.push((Date.now() - started) / 1000)
    return Promise.resolve(replies.shift() ?? { ...stable, capture: { lastQueuedSeq: 3, readyThroughSeq: 3 } })
  })
  const [commit, finish] = [vi.fn(), vi.fn()]
  createMaterialCapturePoller({ read, commit, finish }).start(target, () => true)
  // The async form lets the read promises settle between timers. Going on to 60 s also shows that
  // nothing is asked after the count is settled at 17 s.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(times).toEqual([0, 2, 7, 17])
  expect(commit).toHaveBeenCalledWith(target, expect.objectContaining({ total: 2 }))
  expect(finish).toHaveBeenCalledWith(target, 'ready')
})

it('puts a message off when its time is over', async () => {
  const finish = vi.fn()
  // Each read fails, which the poller treats as not knowing yet, so the slice alone ends the run.
  const poller = createMaterialCapturePoller({ read: () => Promise.reject(new Error('')), commit: vi.fn(), finish })
  const target = { ownerId: 'u', chatId: 'c', messageSeq: 3, userMessageEventId: 'e3' }
  poller.start(target, () => true, { sliceMs: 5000 })
  await vi.advanceTimersByTimeAsync(5000)
  expect(finish).toHaveBeenCalledWith(target, 'deferred')
})
