import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-client'
import { decodeOrNull } from '@/lib/decode'
import { promoCastPath } from '../invitations'
import {
  castPreviewSchema,
  findReviewRecord,
  matchesCastPreview,
  type CastReviewRecord,
  type SentCastPreview,
} from './review-record'

export type CastReviewAction = 'accept' | 'decline' | 'request_reupload'

const askServer = async (path: string, options?: ApiRequestOptions): Promise<unknown> =>
  (await getConsumerApiClient().request(path, options)).data
export type AskServer = typeof askServer

/** Nothing here throws. What can't be read, or can't be trusted, is absent. */
export function createReviewRequests(ids: { assetId: string; invitationId: string }, request: AskServer = askServer) {
  const invitations = promoCastPath(ids.assetId)
  const invitation = `${invitations}/${encodeURIComponent(ids.invitationId)}`

  return {
    async fetchRecord(): Promise<CastReviewRecord | undefined> {
      try {
        return findReviewRecord(await request(invitations), ids)
      } catch {
        return undefined
      }
    },
    /** A preview of an older photo, or one whose time is over, is none. */
    async fetchPreview(record: CastReviewRecord, now: () => number): Promise<SentCastPreview | null> {
      try {
        const preview = decodeOrNull(castPreviewSchema, await request(`${invitation}/material-preview`))
        const isGood = preview && Date.parse(preview.expiresAt) > now() && matchesCastPreview(record, preview)
        return isGood ? preview : null
      } catch {
        return null
      }
    },
    /** Whether it failed or its answer was lost: the record tells what came of it. */
    async sendDecision({ reviewRevision }: CastReviewRecord, action: CastReviewAction, reason: string): Promise<void> {
      const decision = { action, expectedRevision: reviewRevision, ...(action !== 'accept' && { reason }) }
      await request(`${invitation}/review`, { method: 'POST', body: JSON.stringify(decision) }).catch(() => undefined)
    },
  }
}
