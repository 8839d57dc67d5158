import * as v from 'valibot'
import { codePointLength } from '@/lib/code-points'
import { sha256Digest } from '@/lib/decode'
import { id } from '../../workbench/records/fields'

const LONGEST_COMMENT = 4000

export const isReviewComment = (text: string): boolean => codePointLength(text) <= LONGEST_COMMENT

const recordSchema = v.object({
  requestRef: id,
  command: v.object({
    operation_key: id,
    prepared_ref: id,
    package_digest: sha256Digest,
    action: v.picklist(['accepted', 'feedback']),
    comment: v.pipe(v.string(), v.check(isReviewComment)),
  }),
  /** The server has refused it, and only a look at the operation tells that nothing of it was done. */
  rejected: v.fallback(v.optional(v.literal(true)), undefined),
})
/** What a creator has said of a look, as long as nobody knows whether it has arrived. */
export type PromoCharacterReviewRecord = v.InferOutput<typeof recordSchema>

export function readReviewRecord(stored: unknown): PromoCharacterReviewRecord | null {
  if (stored === undefined || stored === null) return null
  const result = v.safeParse(recordSchema, stored)
  if (!result.success) throw new Error('原操作记录不可用，请重新进入')
  return result.output
}
