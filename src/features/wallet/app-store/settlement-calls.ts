import * as v from 'valibot'
import { failureFacts, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { AppStoreTransaction } from '@/platform/shell'
import { notifyPointsArrived } from '../points-arrived'
import type { AppleAttemptRecord } from './attempt-record'
import type { AppleBuyer } from './buyer'
import {
  AppleOfferChangedError,
  ApplePurchaseStoppedError,
  ApplePurchaseUnsettledError,
  classifyStoreKitError,
  type StoppedKind,
} from './purchase-errors'
import { hasPurchaseFailed, isStillOpen, tryToFinish } from './store-queue'

const settlementSchema = v.object({
  /** The server has seen to it, so the store may forget it. */
  finishTransaction: v.literal(true),
  /** "delivered" with an order: the points are there. "failed": nothing was paid. Any other: refunded, or looked into. */
  state: v.string(),
  orderId: v.nullish(v.string(), null),
  /** A kind that this app doesn't know hides no purchase that was credited. */
  failureKind: v.fallback(v.optional(v.picklist(['cancelled', 'notAllowed', 'failed'])), undefined),
  transactionId: v.optional(v.string()),
})
/** What has become of a payment to the store. */
export interface AppleSettlement {
  state: string
  orderId: string | null
  failureKind?: StoppedKind
  transactionId: string
  /** Whose end it is, for a purchase that was written down. */
  attemptId?: string
}

/** The points are there. */
export const isDelivered = ({ state, orderId }: AppleSettlement): boolean => state === 'delivered' && orderId !== null

function readSettlement(data: unknown, knownId?: string): AppleSettlement | null {
  const answer = v.safeParse(settlementSchema, data)
  if (!answer.success) return null
  const { finishTransaction: _, transactionId = knownId, ...settlement } = answer.output
  return transactionId === undefined ? null : { ...settlement, transactionId }
}

const TOKEN = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i
export const isPurchaseToken = (name: string): boolean => TOKEN.test(name)

/** A name for one purchase, by which the store's queue and the server both know it. */
export async function createPurchaseToken(productId: string): Promise<string> {
  const reply = await getConsumerApiClient()
    .request('/api/v1/apple-iap/attempts', { method: 'POST', body: JSON.stringify({ productId }) })
    .catch((error: unknown) => {
      if (failureFacts(error).status === 409) {
        throw new AppleOfferChangedError('App Store 商品可售状态已更新，请重新选择。')
      }
      throw new ApplePurchaseStoppedError('failed')
    })
  const { appAccountToken: token } = reply.data as { appAccountToken?: unknown }
  if (typeof token !== 'string' || !isPurchaseToken(token)) throw new ApplePurchaseStoppedError('failed')
  return token
}

/** Null while the server knows of no payment. Fails as the request does. */
async function requestPurchase(token: string): Promise<AppleSettlement | null> {
  const { data } = await getConsumerApiClient().request(`/api/v1/apple-iap/attempts/${encodeURIComponent(token)}`)
  return readSettlement(data)
}

/** Whether this account has begun it. Only a 404 says no: who may not ask just now may have paid all the same. */
export async function isOwnPurchase(token: string): Promise<boolean> {
  try {
    await requestPurchase(token)
    return true
  } catch (error) {
    if (failureFacts(error).status === 404) return false
    throw new ApplePurchaseUnsettledError('query')
  }
}

/** Null when the server has answered that it credits nothing for it. Fails while nobody knows. */
export async function verifyTransaction(buyer: AppleBuyer, transactionId: string): Promise<AppleSettlement | null> {
  buyer.assert()
  try {
    const request = { method: 'POST', body: JSON.stringify({ transactionId }) } as const
    const { data } = await getConsumerApiClient().request('/api/v1/apple-iap/transactions/verify', request)
    return readSettlement({ ...(data as object), transactionId }, transactionId)
  } catch (error) {
    if (isRefusal(error)) return null
    throw new ApplePurchaseUnsettledError('delivery')
  } finally {
    buyer.assert()
  }
}

/** What waits for points goes on by itself, also when no page is there to tell of them. */
export function tellOfPoints(settlement: AppleSettlement): void {
  if (isDelivered(settlement)) notifyPointsArrived()
}

/** Has the server credit what was paid, and only then lets the store forget it. */
export async function deliverTransaction(
  buyer: AppleBuyer,
  transaction: AppStoreTransaction,
): Promise<AppleSettlement> {
  buyer.assert()
  const { id } = transaction
  if (hasPurchaseFailed(transaction)) {
    await tryToFinish(transaction)
    throw classifyStoreKitError(transaction.error, true)
  }
  if (!id || isStillOpen(transaction)) throw new ApplePurchaseUnsettledError('pending')
  const settlement = await verifyTransaction(buyer, id)
  if (!settlement) throw new ApplePurchaseUnsettledError('delivery')
  await tryToFinish(transaction)
  buyer.assert()
  tellOfPoints(settlement)
  return settlement
}

/** What the server knows of a purchase that was written down. Nothing while it knows of no payment, or refuses to say. */
export async function lookUpAppleAttempt(record: AppleAttemptRecord): Promise<AppleSettlement | null> {
  if (!record.accountToken) return null
  const settlement = await requestPurchase(record.accountToken).catch((error: unknown) => {
    if (isRefusal(error)) return null
    throw new ApplePurchaseUnsettledError('query')
  })
  const isSame = !record.transactionId || settlement?.transactionId === record.transactionId
  return settlement && isSame ? { ...settlement, attemptId: record.id } : null
}
