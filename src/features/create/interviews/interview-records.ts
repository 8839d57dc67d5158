import * as v from 'valibot'
import { filledText, lenient, lenientOrNull, listOrEmpty, readableEntries, textOrEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

const questionSchema = v.object({ questionId: filledText('questionId'), prompt: textOrEmpty })

const answerSchema = v.object({
  questionId: filledText('questionId'),
  text: textOrEmpty,
  mediaId: lenientOrNull(v.string()),
})

export const interviewRecordSchema = v.object({
  interviewId: filledText('interviewId'),
  title: textOrEmpty,
  /** "open" while it runs, "closed" when it has ended. */
  state: textOrEmpty,
  questions: listOrEmpty(questionSchema),
  answers: listOrEmpty(answerSchema),
})

export type InterviewQuestion = v.InferOutput<typeof questionSchema>
/** An interview as its owner sees it, with all that came back. */
export type InterviewRecord = v.InferOutput<typeof interviewRecordSchema>

const ownInterviews = readableEntries(interviewRecordSchema)

/** One interview that can't be read costs only itself. */
export function decodeInterviews(data: unknown): InterviewRecord[] {
  const items = isObjectRecord(data) ? data.items : undefined
  return Array.isArray(items) ? v.parse(ownInterviews, items) : []
}

/** An invitation as the invited person reads it. */
export const interviewInviteSchema = v.object({
  interviewId: filledText('interviewId'),
  title: textOrEmpty,
  questions: listOrEmpty(questionSchema),
  state: textOrEmpty,
  /** "active", "expired" or "revoked"; anything else means that it was used. */
  inviteState: textOrEmpty,
})

export const inviteExchangeSchema = v.object({
  /** Answers and receipts are filed under this id, not under that of the link. */
  invitationId: textOrEmpty,
  interviewId: textOrEmpty,
  /** The right to answer. It is never stored. */
  token: textOrEmpty,
  receiptVersion: lenient(v.number()),
})

export const createdInviteSchema = v.object({ invitationId: filledText('invitationId') })
