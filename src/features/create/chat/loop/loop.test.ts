/*
 * Covers the way of a loop from the server's reply to the screen, and of an answer back to the
 * server. Loops mostly go through the real decoder first, so sparse objects also test how missing
 * fields are filled. Answers go through submitLoopAnswer with a mocked command, which shows what
 * would have been sent.
 */
import { expect, it, vi } from 'vitest'
import { decodeCreationLoop } from './creation-loop'
import { loopDirectionOf, loopDisplayOf } from './loop-display'
import { hashNormalizedText, loopWaitDecision, submitLoopAnswer, type LoopAnswer } from './submit-loop-answer'

const loop = { id: 'l1', stateVersion: 4 }
const credentials = { sessionId: 'c1', userMessageEventId: 'e1', quoteHash: 'q' }

/**
 * Gives back the outcome and the command together. When the answer is refused the mock is never
 * called, and `sent` is undefined.
 */
async function submit(answer: Partial<LoopAnswer>) {
  const runLoopCommand = vi.fn().mockResolvedValue({ status: 'accepted' })
  const context = { nextRequestId: () => 'r1', answerCredentials: credentials, delivery: { runLoopCommand } }
  const result = await submitLoopAnswer(context, { loop, questionId: 'q1', ...answer })
  return { result, sent: runLoopCommand.mock.calls[0]?.[0] }
}

it('answers a question by a choice, or by words that can be proven', async () => {
  expect((await submit({ optionLabel: '第一天' })).sent).toMatchObject({
    selected: ['第一天'],
    source: { via: 'pick' },
  })
  // The answer names no credentials, so those of the context are used and end up in the source.
  const said = await submit({ chatAnswer: { text: '下雨那天' } })
  expect(said.sent).toMatchObject({ custom: '下雨那天', selected: [], source: { via: 'chat', ...credentials } })
})

it('sends nothing without proof, or for an input that is over', async () => {
  // Null, unlike a missing value, rules out the context's credentials, so no source is left and
  // nothing is sent.
  const unproven = await submit({ chatAnswer: { text: '下雨那天', credentials: null } })
  expect(unproven).toEqual({ result: { status: 'rejected', message: '缺少可核验的回答来源' }, sent: undefined })
  // The context's credentials apply here, so the refusal comes from the lease and not from a
  // missing proof.
  const late = await submit({ chatAnswer: { text: '下雨那天', writeLease: { isCurrent: () => false } } })
  expect(late.result).toMatchObject({ message: '这次操作已失效，可在当前对话继续' })
})

it('takes texts for the same that differ in blanks only', () => {
  // An empty text runs no round of the loop, so both starting values come out unchanged, each as
  // eight hex digits.
  expect(hashNormalizedText('')).toBe('q811c9dc501000193')
  // The outer blanks go and each run inside becomes one blank, which leaves '一 把 伞' on both sides.
  expect(hashNormalizedText(' 一 把\n\n伞 ')).toBe(hashNormalizedText('一 把 伞'))
  expect(hashNormalizedText('把 一 伞')).not.toBe(hashNormalizedText('一 把 伞'))
})

// Only the first row has both the right phase and the question that was answered. In the second
// another question is pending, in the third the loop is already at work.
it.each([
  ['awaiting_answer', 'q1', 'submit'],
  ['awaiting_answer', 'q2', 'settle'],
  ['processing', 'q1', 'settle'],
])('with a loop that is "%s" for question %s decides to %s', (phase, id, decision) => {
  // An id is all the question needs; its text and options are filled in by the decoder.
  const read = decodeCreationLoop({ id: 'l1', phase, pendingQuestion: { id } })!
  expect(loopWaitDecision({ credentials, read: { status: 'found', loop: read }, questionId: 'q1' })).toBe(decision)
})

// Each row holds the loop, the expected action and the expected copy. Two undefined values mean
// that there is no display at all, as for an unknown phase or a missing question. The English
// message of the last row must not reach the screen: its copy equals that of an empty failure.
it.each([
  [{ phase: 'interviewing' }, undefined, undefined],
  [{ phase: 'awaiting_answer' }, undefined, undefined],
  [{ phase: 'ready_to_confirm', failure: { message: '没成功。' } }, 'confirm', '没成功。请再确认一次。'],
  [
    { phase: 'ready_to_confirm', failure: { code: 'snapshot_unreadable' } },
    'confirm',
    '素材暂时无法核对，请稍后重试。',
  ],
  [{ phase: 'blocked', failure: {} }, 'back-to-interview', '这次没能完成，可以回到采访继续讲。'],
  [
    { phase: 'blocked', failure: { message: 'loop timed out' } },
    'back-to-interview',
    '这次没能完成，可以回到采访继续讲。',
  ],
])('shows a loop %j', (loop, action, copy) => {
  const display = loopDisplayOf(decodeCreationLoop({ id: 'l', ...loop }))
  expect([display?.action, display?.copy]).toEqual([action, copy])
})

it('shows the assessed direction when the loop has none of its own', () => {
  const loop = decodeCreationLoop({ id: 'l', phase: 'ready_to_confirm', object: { versionRef: 'sha256:1' } })
  const candidate = { contentHash: 'sha256:1', promise: ' 红伞 ', structure: null }
  expect(loopDirectionOf(loop, candidate)).toEqual({ promise: '红伞', structure: null })
  // The same candidate under another hash belongs to another version, so there is no direction to
  // show.
  expect(loopDirectionOf(loop, { ...candidate, contentHash: 'sha256:2' })).toBeNull()
})
