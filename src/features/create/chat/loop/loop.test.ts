import { expect, it, vi } from 'vitest'
import { decodeCreationLoop } from './creation-loop'
import { hashNormalizedText, loopWaitDecision, submitLoopAnswer, type LoopAnswer } from './loop-answers'

const loop = { id: 'l1', stateVersion: 4 }
const credentials = { sessionId: 'c1', userMessageEventId: 'e1', quoteHash: 'q' }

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
  const said = await submit({ chatAnswer: { text: '下雨那天' } })
  expect(said.sent).toMatchObject({ custom: '下雨那天', selected: [], source: { via: 'chat', ...credentials } })
})

it('sends nothing without proof, or for an input that is over', async () => {
  const unproven = await submit({ chatAnswer: { text: '下雨那天', credentials: null } })
  expect(unproven).toEqual({ result: { status: 'rejected', message: '缺少可核验的回答来源' }, sent: undefined })
  const late = await submit({ chatAnswer: { text: '下雨那天', writeLease: { isCurrent: () => false } } })
  expect(late.result).toMatchObject({ message: '这次操作已失效，可在当前对话继续' })
})

it('takes texts for the same that differ in blanks only', () => {
  expect(hashNormalizedText('')).toBe('q811c9dc501000193')
  expect(hashNormalizedText(' 一 把\n\n伞 ')).toBe(hashNormalizedText('一 把 伞'))
  expect(hashNormalizedText('把 一 伞')).not.toBe(hashNormalizedText('一 把 伞'))
})

it.each([
  ['awaiting_answer', 'q1', 'submit'],
  ['awaiting_answer', 'q2', 'settle'],
  ['processing', 'q1', 'settle'],
])('with a loop that is "%s" for question %s decides to %s', (phase, id, decision) => {
  const read = decodeCreationLoop({ id: 'l1', phase, pendingQuestion: { id } })!
  expect(loopWaitDecision({ credentials, read: { status: 'found', loop: read }, questionId: 'q1' })).toBe(decision)
})
