import * as v from 'valibot'
import { isServerTimeKnown, serverNowMs } from '@/platform/clock'

const TOKEN_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** What a tap on an invitation is worth at the next sign-in. Fields that the app doesn't know are kept. */
export const referralReceiptSchema = v.looseObject({
  token: v.pipe(v.string(), v.regex(TOKEN_PATTERN)),
  expiresAt: v.string(),
  clickedAt: v.optional(v.number()),
})
export type ReferralReceipt = v.InferOutput<typeof referralReceiptSchema>

/** A link may open the closed app, before the server was heard. Nobody can say then that its invitation has run out. */
export function isValidReceipt(receipt: unknown): receipt is ReferralReceipt {
  return (
    v.is(referralReceiptSchema, receipt) && Date.parse(receipt.expiresAt) > (isServerTimeKnown() ? serverNowMs() : 0)
  )
}
