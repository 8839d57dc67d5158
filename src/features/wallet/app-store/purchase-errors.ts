import { isObjectRecord } from '@/lib/object-record'
import type { AppleAttemptRecord } from './attempt-record'

/** Its text is written for the buyer. */
export class AppleStoreError extends Error {}

/** What was offered isn't sold any more, or not at that price. */
export class AppleOfferChangedError extends AppleStoreError {}

export type StoppedKind = 'cancelled' | 'notAllowed' | 'failed'
/** Nothing was paid. */
export class ApplePurchaseStoppedError extends Error {
  constructor(readonly kind: StoppedKind) {
    super('购买未完成，请稍后重试。')
  }
}

const UNSETTLED = {
  query: '暂时无法查询 App Store 购买状态，请重试。',
  pending: '交易仍待 Apple 确认，请稍后查看结果。',
  delivery: '购买结果暂未核验，请查询积分到账状态。',
} as const
export type UnsettledKind = keyof typeof UNSETTLED
/** Money may have been taken, so nothing else is bought meanwhile. */
export class ApplePurchaseUnsettledError extends Error {
  constructor(
    readonly kind: UnsettledKind,
    readonly attempt?: AppleAttemptRecord,
    message: string = UNSETTLED[kind],
  ) {
    super(message)
  }
}

const CODE_IN_TEXT = /Error Domain=SKErrorDomain Code=(\d+)/

function storeKitCode(error: unknown): number | null {
  const { domain, code, message } = isObjectRecord(error) ? error : {}
  if (domain === 'SKErrorDomain') return Number(code)
  const text = typeof error === 'string' ? error : error instanceof Error ? error.message : message
  const found = typeof text === 'string' ? CODE_IN_TEXT.exec(text) : null
  return found && Number(found[1])
}

const CANCELLED = 2
const NOT_ALLOWED = 4
/** Client, payment or product not valid. */
const REFUSED = [1, 3, 5]

/** `isOver` is true for what a failed transaction says of itself. Otherwise an unknown word leaves it open what has happened. */
export function classifyStoreKitError(
  error: unknown,
  isOver = false,
): ApplePurchaseStoppedError | ApplePurchaseUnsettledError {
  const code = storeKitCode(error)
  if (code === CANCELLED) return new ApplePurchaseStoppedError('cancelled')
  if (code === NOT_ALLOWED) return new ApplePurchaseStoppedError('notAllowed')
  if (isOver || (code !== null && REFUSED.includes(code))) return new ApplePurchaseStoppedError('failed')
  return new ApplePurchaseUnsettledError('pending')
}
