import { ageMs } from '@/platform/clock'

/**
 * The one purchase whose end isn't known. "delivery": the store has been paid and the server hasn't said that the points
 * are there.
 */
export interface AppleAttemptRecord {
  id: string
  productId: string
  kind: 'pending' | 'delivery'
  transactionId?: string
  /** The server's name for this purchase alone, where it gives one. */
  accountToken?: string
}

const DAY_MS = 24 * 3_600_000
const PATIENCE_MS = 10 * 60_000
let made = 0
export const createAttemptId = (): string => `${Date.now()}-${(made += 1)}`
const ageOf = ({ id }: AppleAttemptRecord): number => ageMs(Number.parseInt(id, 10))
/** By then the store would have shown what it knows. */
export const isOverADayOld = (record: AppleAttemptRecord): boolean => ageOf(record) > DAY_MS
/** How long its buyer has to wait before they may buy anew. Infinity: it was paid. */
export const patienceLeftMs = (record: AppleAttemptRecord): number =>
  record.kind === 'pending' ? Math.max(0, PATIENCE_MS - ageOf(record)) : Infinity
