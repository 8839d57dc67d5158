import * as v from 'valibot'
import { createKeptWords } from '@/features/account/kept-words'
import { createDraft, followAnswer, type SelfAnswerDraft } from './self-answer-draft'
import type { SelfInterviewQuestion } from './self-answer-records'

const words = createKeptWords('interview-answer', v.object({ text: v.string(), revision: v.number() }))
const placeOf = (interviewId: string, questionId: string): string => `${interviewId} ${questionId}`

/** What its author was writing, also before the app was closed. Sending it needs a new confirmation. */
export function takeUpDraft(interviewId: string, question: SelfInterviewQuestion): SelfAnswerDraft {
  const { questionId } = question
  const draft = createDraft(question.answer)
  const kept = words.read(placeOf(interviewId, questionId))
  if (!kept) return draft
  // It was on its way when the app was closed, and has arrived.
  if (kept.text.trim() === draft.text) {
    forgetDraft(interviewId, questionId)
    return draft
  }
  Object.assign(draft, kept)
  followAnswer(draft, question)
  return draft
}

export function keepDraft(interviewId: string, questionId: string, { text, revision }: SelfAnswerDraft): void {
  if (text.trim()) words.keep({ text, revision }, placeOf(interviewId, questionId))
  else forgetDraft(interviewId, questionId)
}

export const forgetDraft = (interviewId: string, questionId: string): void =>
  words.forget(placeOf(interviewId, questionId))
