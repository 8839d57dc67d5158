/*
 * Makes the three requests of a review and turns each failure into a value: an absent record, an
 * absent preview or a message. Answers are checked against the review schemas before they are
 * handed on. The sender of requests can be passed in, which lets tests do without a network.
 */
import { failureFacts, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-client'
import { chineseTextOr } from '@/lib/chinese-text'
import { decodeOrNull } from '@/lib/decode'
import { endOnArrival } from '@/platform/arrival'
import { promoCastPath } from '../invitations'
import {
  castPreviewSchema,
  findReviewRecord,
  matchesCastPreview,
  type CastReviewRecord,
  type SentCastPreview,
} from './review-record'

export type CastReviewAction = 'accept' | 'decline' | 'request_reupload'

const askServer = (path: string, options?: ApiRequestOptions): Promise<Pick<ApiResponse, 'data'>> =>
  getConsumerApiClient().request(path, options)
export type AskServer = typeof askServer

/** Nothing here throws. What can't be read, or can't be trusted, is absent. */
export function createReviewRequests(ids: { assetId: string; invitationId: string }, request: AskServer = askServer) {
  const invitations = promoCastPath(ids.assetId)
  // The id is encoded so that a slash or question mark in it can't change the path.
  const invitation = `${invitations}/${encodeURIComponent(ids.invitationId)}`

  return {
    async fetchRecord(): Promise<CastReviewRecord | undefined> {
      try {
        // The `await` has to stay inside the `try`, or a failed request would reject instead of
        // giving undefined.
        return findReviewRecord((await request(invitations)).data, ids)
      } catch {
        return undefined
      }
    },
    /** A preview of an older photo is none. */
    async fetchPreview(record: CastReviewRecord): Promise<SentCastPreview | null> {
      try {
        const { data } = await request(`${invitation}/material-preview`)
        const preview = decodeOrNull(castPreviewSchema, data)
        if (!preview || !matchesCastPreview(record, preview)) return null
        // The end is settled here, on arrival, so that callers can compare it with server time
        // later.
        return { ...preview, expiresAt: endOnArrival(preview.expiresAt) }
      } catch {
        return null
      }
    },
    /** Gives what seems to have gone wrong. The record tells what came of it, also when the answer was lost. */
    async sendDecision(
      { reviewRevision }: CastReviewRecord,
      action: CastReviewAction,
      reason: string,
    ): Promise<string | undefined> {
      // Carries the revision of the record the author was looking at. For 'accept' the reason is
      // left out even if one was given.
      const decision = { action, expectedRevision: reviewRevision, ...(action !== 'accept' && { reason }) }
      try {
        await request(`${invitation}/review`, { method: 'POST', body: JSON.stringify(decision) })
        return undefined
      } catch (error) {
        // The server's own message is used just for a refusal. Any other error leaves the outcome
        // open, so the fallback asks the author to check again.
        return chineseTextOr(isRefusal(error) && failureFacts(error).message, '操作结果待确认，请重新进入核对')
      }
    },
  }
}
