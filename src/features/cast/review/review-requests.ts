import { getConsumerApiClient } from '@/api/consumer-auth'
import type { HeaderLookup } from '@/api/api-client-error'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-client'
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

const askServer = (path: string, options?: ApiRequestOptions): Promise<Pick<ApiResponse, 'data' | 'headers'>> =>
  getConsumerApiClient().request(path, options)
export type AskServer = typeof askServer

/**
 * The clock of a phone may be minutes off. Gives the end of a preview as that clock will show it; after a slow answer
 * rather too early than too late. Where the server doesn't tell its time, the clock is trusted.
 */
function inPhoneTime(expiresAt: string, headers: HeaderLookup, askedAtMs: number): string {
  const serverMs = Date.parse(headers.get('Date') ?? '')
  return Number.isNaN(serverMs) ? expiresAt : new Date(Date.parse(expiresAt) + askedAtMs - serverMs).toISOString()
}

/** Nothing here throws. What can't be read, or can't be trusted, is absent. */
export function createReviewRequests(ids: { assetId: string; invitationId: string }, request: AskServer = askServer) {
  const invitations = promoCastPath(ids.assetId)
  const invitation = `${invitations}/${encodeURIComponent(ids.invitationId)}`

  return {
    async fetchRecord(): Promise<CastReviewRecord | undefined> {
      try {
        return findReviewRecord((await request(invitations)).data, ids)
      } catch {
        return undefined
      }
    },
    /** A preview of an older photo, or one whose time is over, is none. */
    async fetchPreview(record: CastReviewRecord, now: () => number): Promise<SentCastPreview | null> {
      try {
        const askedAtMs = now()
        const { data, headers } = await request(`${invitation}/material-preview`)
        const preview = decodeOrNull(castPreviewSchema, data)
        if (!preview || !matchesCastPreview(record, preview)) return null
        const expiresAt = inPhoneTime(preview.expiresAt, headers, askedAtMs)
        return Date.parse(expiresAt) > now() ? { ...preview, expiresAt } : null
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
