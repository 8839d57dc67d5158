import { encodeUtf8 } from '@/lib/encoding'
import { pause } from '@/lib/pause'
import { sha256Hex } from '@/lib/sha256'
import { isOneOf } from '@/lib/text-values'
import { monotonicNowMs } from '@/platform/clock'
import type { PromoMediaRef } from './records/fields'
import type { PromoOperation } from './records/operation'

/** Pictures of persons are drawn by records of the same shape. */
export interface RunningOperation {
  state: string
  run?: { state: string; revision?: number; issue_code?: string | null } | null
}

const PROMO_RUN_STOP_CODES: ReadonlySet<string> = new Set([
  'image_provider_failed',
  'processing_tool_failed',
  'processing_tool_timeout',
  'processing_cancelled',
])

/** Nobody knows yet how these ended. */
const PROMO_RUN_UNKNOWN_CODES = [
  'processing_result_unknown',
  'processing_dispatch_unknown',
  'image_submit_unknown',
  'image_original_pending',
  'image_query_unknown',
  'image_download_review',
  'image_result_location_unknown',
  'image_local_receipt_review',
  'image_original_continuation_unknown',
] as const

const RESUMABLE_ISSUE_CODES: ReadonlySet<string> = new Set([
  ...PROMO_RUN_UNKNOWN_CODES,
  'automatic_image_renewal_required',
  'image_original_fresh_authority_required',
  'image_transfer_expired',
  'image_provider_failed',
  'processing_tool_failed',
  'processing_tool_timeout',
  'image_manual_review',
])
const UNSETTLED_CODES: ReadonlySet<string> = new Set(['database_lock_timeout', ...PROMO_RUN_UNKNOWN_CODES])

const issueOf = ({ run }: RunningOperation): string => run?.issue_code ?? ''
export const isPromoOperationUnstarted = ({ state, run }: RunningOperation): boolean => state === 'preparing' && !run

export function isPromoRunResumable(operation: RunningOperation): boolean {
  const { state, run } = operation
  if (isPromoOperationUnstarted(operation)) return true
  return run?.state === state && isOneOf(state, 'blocked', 'unknown') && RESUMABLE_ISSUE_CODES.has(issueOf(operation))
}

/** It has gone on since the run had this revision. */
export function isPromoRunAdvanced({ state, run }: PromoOperation, expectedRunRevision: number): boolean {
  const revision = run?.revision ?? -1
  if (revision !== expectedRunRevision) return revision > expectedRunRevision
  return isOneOf(state, 'queued', 'running', 'awaiting_confirmation', 'cancelled')
}

export const isPromoRunInFlight = (operation: RunningOperation): boolean =>
  isOneOf(operation.state, 'preparing', 'queued', 'running', 'waiting') ||
  (isOneOf(operation.state, 'unknown', 'blocked') && UNSETTLED_CODES.has(issueOf(operation)))

/** It won't go on by itself. Perhaps it can be resumed. */
export function isPromoRunStopped(operation: RunningOperation): boolean {
  const states = [operation.state, operation.run?.state]
  if (states.includes('cancelled')) return true
  return (
    states.includes('blocked') && operation.run?.state !== 'unknown' && PROMO_RUN_STOP_CODES.has(issueOf(operation))
  )
}

const REREAD_AFTER_MS = 3000
const GIVE_UP_AFTER_MS = 300_000

/** Reads a record again until the server has settled it, it took too long, or nobody wants to know any more. */
export async function pollWhilePending<Entry extends { state: string }>(
  first: Entry,
  reread: () => Promise<Entry>,
  isWanted: () => boolean,
): Promise<Entry> {
  const deadline = monotonicNowMs() + GIVE_UP_AFTER_MS
  let entry = first
  while (entry.state === 'pending' && isWanted() && monotonicNowMs() < deadline) {
    await pause(REREAD_AFTER_MS)
    if (!isWanted()) break
    entry = await reread()
  }
  return entry
}

/** The order of keys counts. */
export const digestJson = (value: unknown): string => sha256Hex(encodeUtf8(JSON.stringify(value)))

/** Names a set of pictures. Their order makes no difference. */
export const mediaFingerprintKeys = (
  media: readonly Pick<PromoMediaRef, 'media_version_ref' | 'sha256' | 'byte_count'>[],
): string[] => media.map((one) => `${one.media_version_ref}:${one.sha256}:${one.byte_count}`).sort()
