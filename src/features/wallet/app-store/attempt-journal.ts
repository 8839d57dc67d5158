import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { createStoredNote } from '../payments/stored-note'
import { writeOrderNote } from '../points/points-order-note'
import type { AppleAttemptRecord } from './attempt-record'
import type { AppleBuyer } from './buyer'
import { ApplePurchaseUnsettledError } from './purchase-errors'
import type { AppleSettlement } from './settlement-calls'

const text = v.optional(v.string())
const recordSchema = v.pipe(
  v.object({
    /** Begins with the moment at which it was made. */
    id: nonEmpty,
    productId: v.string(),
    kind: v.picklist(['pending', 'delivery']),
    transactionId: text,
    accountToken: text,
  }),
  v.check(({ productId, transactionId }) => Boolean(productId || transactionId)),
  v.transform(({ transactionId, accountToken, kind, ...rest }) => ({
    ...rest,
    kind: transactionId ? kind : ('pending' as const),
    ...(transactionId && { transactionId }),
    ...(accountToken && { accountToken }),
  })),
)

/** What the phone's storage refused to take, or to forget. */
const unsaved = new Map<string, AppleAttemptRecord | null>()

/** Each account has a note of its own, for real and for test money. */
interface Till {
  buyer: AppleBuyer
  environment: string
}
const keyOf = ({ buyer, environment }: Till): string =>
  `lumo.points.apple-attempt.v1:${JSON.stringify([buyer.scope.origin, environment, buyer.accountId])}`

/** Fails when it can't be read: money may hang on it. */
export function readAppleAttempt(till: Till): AppleAttemptRecord | null {
  const key = keyOf(till)
  const kept = unsaved.get(key)
  if (kept !== undefined) return kept
  try {
    return createStoredNote(key, recordSchema).read()
  } catch {
    throw new ApplePurchaseUnsettledError('query')
  }
}

/** False when it is only known until the app ends. */
export function writeAppleAttempt(till: Till, record: AppleAttemptRecord): boolean {
  const key = keyOf(till)
  try {
    createStoredNote(key, recordSchema).write(record)
    unsaved.delete(key)
    return true
  } catch {
    unsaved.set(key, record)
    return false
  }
}

/** Writes it anew only if it is still there: it may have been settled meanwhile. */
export function updateAppleAttempt(till: Till, record: AppleAttemptRecord): void {
  if (readAppleAttempt(till)?.id === record.id) writeAppleAttempt(till, record)
}

/** The server has seen to it. Its order's note stands for what was paid, until its buyer has read how that ended. */
export function endAppleAttempt(till: Till, record: AppleAttemptRecord, settlement: AppleSettlement | null): void {
  if (settlement?.orderId && settlement.state !== 'failed') {
    writeOrderNote([record.id, record.productId, settlement.orderId])
  }
  clearAppleAttempt(till, record)
}

export function clearAppleAttempt(till: Till, { id }: AppleAttemptRecord): void {
  if (readAppleAttempt(till)?.id !== id) return
  const key = keyOf(till)
  try {
    createStoredNote(key, recordSchema).clear((stored) => stored.id === id)
    unsaved.delete(key)
  } catch {
    unsaved.set(key, null)
  }
}
