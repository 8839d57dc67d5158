import * as v from 'valibot'
import { decodeOrNull, filledText, nonEmpty, positiveInteger } from '@/lib/decode'

const target = {
  clientRequestId: v.string(),
  invitationId: v.string(),
  interviewId: v.string(),
  questionId: v.string(),
}

/** What the server says of one answer: that it was filed, or that it was not. */
const answerReceiptSchema = v.variant('status', [
  v.object({
    ...target,
    status: v.literal('confirmed'),
    answerId: filledText('answerId'),
    answerRevision: positiveInteger,
  }),
  v.object({ ...target, status: v.literal('rejected'), errorCode: nonEmpty }),
])

export type AnswerReceipt = v.InferOutput<typeof answerReceiptSchema>

/** What an answer is known by. */
export interface AnswerRequest {
  requestId: string
  invitationId: string
  interviewId: string
  questionId: string
}

/** Gives nothing for what is no receipt, or one for another answer. */
export function validateAnswerReceipt(value: unknown, request: AnswerRequest): AnswerReceipt | null {
  const receipt = decodeOrNull(answerReceiptSchema, value)
  const isMeant =
    receipt?.clientRequestId === request.requestId &&
    receipt.invitationId === request.invitationId &&
    receipt.interviewId === request.interviewId &&
    receipt.questionId === request.questionId
  return isMeant ? receipt : null
}
