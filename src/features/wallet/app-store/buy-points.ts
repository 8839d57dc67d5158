/*
 * Takes one purchase from the offer the buyer saw to credited points. It refuses while an attempt
 * is still on record, then settles what the store's queue holds, and only if nothing came of that
 * does it compare offer and price with fresh ones. The attempt goes into the journal before the
 * store is paid and leaves it once delivery is settled or the purchase is known to have stopped.
 * An unsettled end keeps it there, which blocks the next purchase.
 */
import { fetchAppleCatalog, readApplePrice, type AppleCatalog, type ApplePackage } from './apple-catalog'
import {
  clearAppleAttempt,
  endAppleAttempt,
  readAppleAttempt,
  updateAppleAttempt,
  writeAppleAttempt,
} from './attempt-journal'
import { createAttemptId, type AppleAttemptRecord } from './attempt-record'
import { AppleOfferChangedError, ApplePurchaseStoppedError, ApplePurchaseUnsettledError } from './purchase-errors'
import { settleAppleTransactions } from './settle-purchases'
import { createPurchaseToken, deliverTransaction, type AppleSettlement } from './settlement-calls'
import { appleProducts, hasPurchaseFailed, isStillOpen, requestApplePurchase } from './store-queue'

export interface ApplePurchase {
  catalog: AppleCatalog
  chosen: Pick<ApplePackage, 'id' | 'applePrice'>
  /** False while nobody looks at the page: the store's sheet stays closed then, and what was bought is told later. */
  isActive?(): boolean
}

const assertNothingOpen = (catalog: AppleCatalog): void => {
  const record = readAppleAttempt(catalog)
  if (record) throw new ApplePurchaseUnsettledError(record.kind, record)
}

/** The offer as it is now, which must be what the buyer has seen. */
async function confirmOffer({ catalog, chosen }: ApplePurchase): Promise<AppleCatalog> {
  const fresh = await fetchAppleCatalog(catalog.buyer)
  // Gives undefined for a product that has left the list, so a vanished package counts as changed
  // too.
  const pointsOf = ({ items }: AppleCatalog) => items.find(({ productId }) => productId === chosen.id)?.points
  const isSame =
    fresh.environment === catalog.environment &&
    fresh.appAccountToken === catalog.appAccountToken &&
    pointsOf(fresh) === pointsOf(catalog)
  if (!isSame) throw new AppleOfferChangedError('积分套餐或支付环境已更新，请重新选择。')
  return fresh
}

async function confirmPrice({ catalog, chosen }: ApplePurchase): Promise<void> {
  const products = await appleProducts([chosen.id])
  catalog.buyer.assert()
  const product = products.find(({ productid }) => productid === chosen.id)
  const price = product && readApplePrice(product)
  // A product the store doesn't return leaves `price` undefined. Its currency then differs from
  // the chosen one, so this throws before `price.amount` is read.
  if (price?.currency !== chosen.applePrice.currency || price.amount !== chosen.applePrice.amount) {
    throw new AppleOfferChangedError('App Store 价格或可售状态已更新，请重新选择。')
  }
}

/**
 * Buys points in the phone's own store. What was paid before and not credited comes first: it is settled instead, with
 * `recovered`, and nothing is bought.
 */
export async function purchaseApplePoints(purchase: ApplePurchase): Promise<AppleSettlement & { recovered: boolean }> {
  const { catalog, chosen, isActive = () => true } = purchase
  const { buyer } = catalog
  const assertActive = (): void => {
    if (!isActive()) throw new Error('已离开积分购买，请返回后重新确认。')
  }
  buyer.assert()
  assertNothingOpen(catalog)
  if (!catalog.items.some(({ productId }) => productId === chosen.id)) throw new Error('请重新选择积分包')
  const earlier = await settleAppleTransactions(catalog)
  buyer.assert()
  const last = earlier.at(-1)
  // Several purchases may have been credited here, but the caller is told of the last one alone.
  if (last) return { ...last, recovered: true }

  const { purchaseAttempts } = await confirmOffer(purchase)
  assertActive()
  const accountToken = purchaseAttempts ? await createPurchaseToken(chosen.id) : undefined
  const attempt: AppleAttemptRecord = {
    id: createAttemptId(),
    productId: chosen.id,
    kind: 'pending',
    ...(accountToken && { accountToken }),
  }
  // Asking for the token was a wait, so the account may have changed.
  buyer.assert()
  await confirmPrice(purchase)
  assertActive()
  let isWritten = false
  /** Written down before the store may take money, so that a restart finds it. */
  function writeDown(): void {
    buyer.assert()
    if (!isActive()) throw new ApplePurchaseStoppedError('failed')
    assertNothingOpen(catalog)
    // Set before the write, because a refused write still keeps the record in memory. The catch
    // below must then clear it, or it would block the next purchase until the app ends.
    isWritten = true
    if (!writeAppleAttempt(catalog, attempt)) throw new ApplePurchaseStoppedError('failed')
  }
  try {
    const userName = accountToken ?? catalog.appAccountToken
    const stopped = (): void => clearAppleAttempt(catalog, attempt)
    const transaction = await requestApplePurchase({ productId: chosen.id, userName, prepare: writeDown, stopped })
    if (transaction.id && !hasPurchaseFailed(transaction)) {
      attempt.transactionId = transaction.id
      // From here `patienceLeftMs` gives Infinity: waiting no longer frees the buyer to buy anew.
      if (!isStillOpen(transaction)) attempt.kind = 'delivery'
      updateAppleAttempt(catalog, attempt)
    }
    const settlement = await deliverTransaction(buyer, transaction)
    endAppleAttempt(catalog, attempt, settlement)
    return { ...settlement, attemptId: attempt.id, recovered: false }
  } catch (error) {
    // Any other error, such as a changed account, leaves the record for a later settlement, since
    // money may have been taken.
    if (isWritten && error instanceof ApplePurchaseStoppedError) clearAppleAttempt(catalog, attempt)
    if (isWritten && error instanceof ApplePurchaseUnsettledError) {
      throw new ApplePurchaseUnsettledError(error.kind, attempt)
    }
    throw error
  }
}
