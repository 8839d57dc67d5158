/*
 * Fetches interviews and sends answers through the consumer request client. Each reply goes
 * through its decoder before the caller gets it, together with the ids that were asked for. Both
 * reads send the no-cache headers, because an old answer would carry an old revision.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { noCacheHeaders } from '../no-cache-headers'
import {
  decodeSelfAnswer,
  decodeSelfInterview,
  decodeSelfInterviews,
  type SelfAnswer,
  type SelfAnswerSubmission,
  type SelfInterview,
  type SelfInterviewSummary,
} from './self-answer-records'

/** Throws what the request client throws, and for a reply that breaks a rule. */
export interface SelfAnswersClient {
  list(): Promise<SelfInterviewSummary[]>
  read(interviewId: string): Promise<SelfInterview>
  submit(interviewId: string, questionId: string, submission: SelfAnswerSubmission): Promise<SelfAnswer>
}

const INTERVIEWS = '/api/v1/interviews'
/**
 * Encoding keeps an id with a slash or question mark within its own path segment.
 */
const answersPath = (interviewId: string): string => `${INTERVIEWS}/${encodeURIComponent(interviewId)}/self-answers`

export function createSelfAnswersClient(): SelfAnswersClient {
  const { request } = getConsumerApiClient()
  return {
    async list() {
      const { data } = await request(INTERVIEWS, { headers: noCacheHeaders })
      return decodeSelfInterviews(data)
    },
    async read(interviewId) {
      const { data } = await request(answersPath(interviewId), { headers: noCacheHeaders })
      return decodeSelfInterview(data, interviewId)
    },
    // The body carries the revision the answer is meant to replace. A reply that cannot be decoded
    // throws too, so a rejection here does not prove that the answer was not stored.
    async submit(interviewId, questionId, submission) {
      const path = `${answersPath(interviewId)}/${encodeURIComponent(questionId)}`
      const { data } = await request(path, { method: 'PUT', body: JSON.stringify(submission) })
      return decodeSelfAnswer(data, interviewId, questionId)
    },
  }
}
