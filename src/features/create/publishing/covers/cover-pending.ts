import * as v from 'valibot'
import { apiBaseUrl } from '@/api/service-runtime'
import { decodeOrNull, nonEmpty, wholeNumber } from '@/lib/decode'
import { storage } from '@/platform/storage'
import type { CoverRealm } from './cover-records'

/** The work whose cover is drawn, and who asked for it. */
export interface CoverPendingScope {
  accountId: string
  realm: CoverRealm
  assetId: string
}

const fingerprint = v.pipe(v.string(), v.regex(/^[\da-f]{64}$/))
const digits = v.pipe(v.string(), v.regex(/^\d+$/))

const billingHeaders = <Scene extends string>(scenes: readonly Scene[]) =>
  v.strictObject({
    'X-Model-Billing-Policy-Version': digits,
    'X-Model-Billing-Maximum-Points': v.optional(digits),
    'X-Model-Billing-Generation-Scene': v.optional(v.picklist(scenes)),
    'X-Model-Billing-Route-Fingerprint': v.optional(fingerprint),
  })

const requestSchema = v.variant('kind', [
  v.strictObject({ kind: v.literal('legacy'), billingHeaders: billingHeaders(['story.cover', 'drama.cover']) }),
  v.strictObject({
    kind: v.literal('story'),
    revision: wholeNumber,
    sourceVersion: v.optional(fingerprint),
    billingHeaders: billingHeaders(['story.cover']),
  }),
])

type Headers = Readonly<Record<string, string>>

/** What it takes to send a request once more: "story" for the candidates of a story's details, "legacy" for a work's cover. */
export type CoverPendingRequest =
  | { kind: 'legacy'; billingHeaders: Headers }
  | { kind: 'story'; revision: number; sourceVersion?: string; billingHeaders: Headers }

export type RetryableCoverRequest = v.InferOutput<typeof requestSchema>

const recordSchema = v.object({
  idempotencyKey: nonEmpty,
  /** The candidate and the cover that the work had when the request left. */
  baselineCandidateId: v.string(),
  baselineMediaId: v.string(),
  request: v.optional(v.unknown()),
})

/** As it is read: whether its request can be sent again is a question of its own. */
export type StoredCoverPending = v.InferOutput<typeof recordSchema>

export interface CoverPendingRecord extends StoredCoverPending {
  request?: CoverPendingRequest
}

export function coverPendingKey({ accountId, realm, assetId }: CoverPendingScope): string {
  if (!accountId || !assetId) throw new Error('cover_scope_missing')
  return `lumo:cover-pending:v1:${encodeURIComponent(apiBaseUrl())}:${accountId}:${realm}:${assetId}`
}

/** The generation of which nobody has heard yet; null when there is none. Throws when the note can't be read. */
export function readCoverPending(scope: CoverPendingScope): StoredCoverPending | null {
  const stored = storage.get(coverPendingKey(scope)) ?? ''
  if (stored === '') return null
  const record = decodeOrNull(recordSchema, stored)
  if (!record) throw new Error('cover_pending_unreadable')
  return record
}

/** Call it right before the request leaves. Throws when another one is open, or when the note can't be kept. */
export function saveCoverPending(scope: CoverPendingScope, record: CoverPendingRecord): void {
  if (readCoverPending(scope)) throw new Error('cover_result_unknown')
  storage.set(coverPendingKey(scope), record)
  if (readCoverPending(scope)?.idempotencyKey !== record.idempotencyKey) throw new Error('cover_pending_not_saved')
}

/** Leaves the note of any other request alone. */
export function clearCoverPending(scope: CoverPendingScope, idempotencyKey: string): void {
  if (readCoverPending(scope)?.idempotencyKey === idempotencyKey) dropCoverPending(scope)
}

/** Drops the note, readable or not. */
export const dropCoverPending = (scope: CoverPendingScope): void => storage.remove(coverPendingKey(scope))

/** Null when the request can't be sent again as it was. */
export function retryableCoverRequest(
  { realm }: CoverPendingScope,
  { request }: StoredCoverPending,
): RetryableCoverRequest | null {
  const known = decodeOrNull(requestSchema, request)
  return known?.kind === 'story' && realm !== 'novel' ? null : known
}
