/*
 * Mounts the interview screen with one question whose draft is pending, and checks that exactly
 * one button shows the wait: the submit button while submitting, the check button while checking.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import InterviewScreen from './InterviewScreen.vue'
import { createDraft } from './self-answer-draft'

const questionId = 'q'
const question = { questionId, prompt: '那把伞是从哪里来的？', canAnswer: true, blockedReason: null, answer: null }
const interview = { interviewId: 'i', title: '雨伞', state: 'open', questions: [question] }
const pending = { text: '供销社', authorizationConfirmed: true, expectedAnswerRevision: 0 } as const

it.each([
  ['submit', ['提交这一题的回答 提交中…']],
  ['check', ['核对提交结果 核对中…']],
] as const)('waits in one button only: %s', (busy, waiting) => {
  // A pending answer is there in both cases, so busy alone decides which button waits.
  const drafts = new Map([[questionId, { ...createDraft(null), busy, pending }]])
  const rest = { items: [], loaded: true, loading: false, error: '' }
  const view = { ...rest, interview, activeQuestionId: questionId, drafts }
  const screen = mount(InterviewScreen, { props: { view } })
  expect(screen.findAll('button[aria-busy]').map((button) => button.text())).toEqual(waiting)
})
