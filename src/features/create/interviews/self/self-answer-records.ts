/*
 * Turns untyped server replies into typed interview records. The decoders nest: an interview
 * decodes its questions, and a question its answer. The ids the caller asked for are handed down
 * on the way, so a reply about something else is refused. One value of the wrong shape gives up
 * the whole reply with the same error, so callers get a complete record or none.
 */
import { isObjectRecord } from '@/lib/object-record'

/** An interview as the list of one's own tells of it. */
export interface SelfInterviewSummary {
  interviewId: string
  title: string
  /** "open" while it takes answers. */
  state: string
}

export interface SelfAnswer {
  answerId: string
  interviewId: string
  questionId: string
  /** 1 for the first answer to a question, one more with each that is accepted. */
  revision: number
  text: string | null
  mediaId: string | null
  /** Given by the interview's owner. */
  isSelf: boolean
  authorizationConfirmed: boolean
}

export interface SelfInterviewQuestion {
  questionId: string
  prompt: string
  canAnswer: boolean
  blockedReason: string | null
  answer: SelfAnswer | null
}

export interface SelfInterview extends SelfInterviewSummary {
  questions: SelfInterviewQuestion[]
}

/**
 * The literal `true` lets the type checker refuse a submission that was built without the author's
 * confirmation.
 */
export interface SelfAnswerSubmission {
  text: string
  authorizationConfirmed: true
  /** Of the answer that this one replaces; 0 when there is none. */
  expectedAnswerRevision: number
}

const broken = (): Error => new Error('interview_decode_failed')

function expectObject(value: unknown): Record<string, unknown> {
  if (!isObjectRecord(value) || Array.isArray(value)) throw broken()
  return value
}

function expectString(value: unknown): string {
  if (typeof value !== 'string') throw broken()
  return value
}

/**
 * Only null stands for "nothing". A field that is absent comes in as undefined and throws.
 */
const expectNullableString = (value: unknown): string | null => (value === null ? null : expectString(value))

function expectBoolean(value: unknown): boolean {
  if (typeof value !== 'boolean') throw broken()
  return value
}

function expectList(value: unknown): unknown[] {
  if (!Array.isArray(value)) throw broken()
  return value
}

function decodeSummary(value: unknown): SelfInterviewSummary {
  const { interviewId, title, state } = expectObject(value)
  return { interviewId: expectString(interviewId), title: expectString(title), state: expectString(state) }
}

export const decodeSelfInterviews = (data: unknown): SelfInterviewSummary[] =>
  expectList(expectObject(data).items).map(decodeSummary)

export function decodeSelfInterview(data: unknown, interviewId: string): SelfInterview {
  const reply = expectObject(data)
  const summary = decodeSummary(reply)
  const questions = expectList(reply.questions).map((question) => decodeQuestion(question, interviewId))
  // A repeated id makes the set smaller than the list: two questions called "q1" give 1 < 2 and
  // throw. Drafts and remembered answers are kept by question id, so doubles would share one
  // entry.
  const ids = new Set(questions.map(({ questionId }) => questionId))
  if (summary.interviewId !== interviewId || ids.size < questions.length) throw broken()
  return { ...summary, questions }
}

function decodeQuestion(value: unknown, interviewId: string): SelfInterviewQuestion {
  const { questionId: id, prompt, canAnswer, blockedReason, answer } = expectObject(value)
  const questionId = expectString(id)
  // The view uses an empty id for "no question is active", so no real question may have one.
  if (!questionId) throw broken()
  return {
    questionId,
    prompt: expectString(prompt),
    canAnswer: expectBoolean(canAnswer),
    blockedReason: expectNullableString(blockedReason),
    answer: answer === null ? null : decodeSelfAnswer(answer, interviewId, questionId),
  }
}

/**
 * Checks the answer's ids against the expected ones before it reads the rest. The revision must be
 * a whole number from 1 up: 0 is what other code takes for "no answer yet", and 1.5 would break
 * the count by ones that recognises a receipt.
 */
export function decodeSelfAnswer(value: unknown, interviewId: string, questionId: string): SelfAnswer {
  const answer = expectObject(value)
  const { revision } = answer
  const isMeant = answer.interviewId === interviewId && answer.questionId === questionId
  if (!isMeant || typeof revision !== 'number' || !Number.isInteger(revision) || revision < 1) throw broken()
  return {
    interviewId,
    questionId,
    revision,
    answerId: expectString(answer.answerId),
    text: expectNullableString(answer.text),
    mediaId: expectNullableString(answer.mediaId),
    isSelf: expectBoolean(answer.isSelf),
    authorizationConfirmed: expectBoolean(answer.authorizationConfirmed),
  }
}
