import type { AppStoreTransaction } from '@/platform/shell'
import type { AppleCatalog } from './apple-catalog'
import { endAppleAttempt, readAppleAttempt, updateAppleAttempt, writeAppleAttempt } from './attempt-journal'
import { createAttemptId, isOverADayOld, type AppleAttemptRecord } from './attempt-record'
import { ApplePurchaseStoppedError, ApplePurchaseUnsettledError, classifyStoreKitError } from './purchase-errors'
import {
  deliverTransaction,
  isOwnPurchase,
  isPurchaseToken,
  lookUpAppleAttempt,
  tellOfPoints,
  verifyTransaction,
  type AppleSettlement,
} from './settlement-calls'
import {
  finishAppleTransaction,
  hasPurchaseFailed,
  isStillOpen,
  pendingAppleTransactions,
  tryToFinish,
} from './store-queue'

/** "attempt": only the purchase that was written down. "all": all purchases that the store's queue holds for this account. */
export type SettlementReach = 'attempt' | 'all'

const NOT_SEEN = '暂未查到付款，可能尚未获得批准。'

const nameOf = ({ userName }: AppStoreTransaction): string => userName?.toLowerCase() ?? ''

function isOfAttempt(catalog: AppleCatalog, record: AppleAttemptRecord, transaction: AppStoreTransaction): boolean {
  if (record.transactionId) return record.transactionId === transaction.id
  const name = (record.accountToken ?? catalog.appAccountToken).toLowerCase()
  return nameOf(transaction) === name && (!transaction.productId || transaction.productId === record.productId)
}

/** Fails when the store doesn't take it: it would come up again as if nobody had seen it. */
async function finishFailed(transaction: AppStoreTransaction): Promise<void> {
  await finishAppleTransaction(transaction).catch(() => {
    throw new ApplePurchaseUnsettledError('query')
  })
}

/** Gives null for a purchase that never came to be. `queue` is null when the store couldn't be asked. */
async function settleAttempt(
  catalog: AppleCatalog,
  record: AppleAttemptRecord,
  queue: readonly AppStoreTransaction[] | null,
): Promise<AppleSettlement | null> {
  const found = queue?.find((transaction) => isOfAttempt(catalog, record, transaction))
  const transactionId = found?.id ?? record.transactionId
  if (found && hasPurchaseFailed(found)) {
    await finishFailed(found)
    const { kind } = classifyStoreKitError(found.error, true) as ApplePurchaseStoppedError
    const failed = { state: 'failed', orderId: null, failureKind: kind }
    return { ...failed, transactionId: transactionId ?? '', attemptId: record.id }
  }

  let known = record
  let settlement: AppleSettlement | null = null
  let hasServerAnswered = true
  const unlessUnknown = async (ask: Promise<AppleSettlement | null>): Promise<AppleSettlement | null> => {
    try {
      return await ask
    } catch (error) {
      if (!(error instanceof ApplePurchaseUnsettledError)) throw error
      hasServerAnswered = false
      return null
    }
  }
  if (transactionId && !(found && isStillOpen(found))) {
    known = { ...record, transactionId, kind: found ? 'delivery' : record.kind }
    updateAppleAttempt(catalog, known)
    settlement = await unlessUnknown(verifyTransaction(catalog.buyer, transactionId))
  }
  settlement ??= await unlessUnknown(lookUpAppleAttempt({ ...known, transactionId }))
  catalog.buyer.assert()
  if (settlement) {
    if (found?.id === settlement.transactionId) await tryToFinish(found)
    catalog.buyer.assert()
    tellOfPoints(settlement)
    return { ...settlement, attemptId: record.id }
  }
  const isKnownToNobody = queue !== null && !found && hasServerAnswered
  // Nothing that was paid stays unknown to both for so long. What turns up later is credited all the same.
  if (isKnownToNobody && isOverADayOld(record)) return null
  if (known.kind === 'delivery') throw new ApplePurchaseUnsettledError('delivery')
  if (isKnownToNobody) throw new ApplePurchaseUnsettledError('pending', record, NOT_SEEN)
  throw new ApplePurchaseUnsettledError(queue && hasServerAnswered ? 'pending' : 'query')
}

/** Nobody touches what another account has bought on this phone. */
async function isOwn({ appAccountToken, purchaseAttempts }: AppleCatalog, transaction: AppStoreTransaction) {
  const name = nameOf(transaction)
  if (name === appAccountToken.toLowerCase()) return true
  return purchaseAttempts === true && isPurchaseToken(name) && (await isOwnPurchase(name))
}

/** Something paid of which this phone has no note, such as one that was bought before the app was installed anew. */
async function settleFound(catalog: AppleCatalog, transaction: AppStoreTransaction): Promise<AppleSettlement | null> {
  const { buyer, appAccountToken } = catalog
  buyer.assert()
  if (!(await isOwn(catalog, transaction))) return null
  buyer.assert()
  if (hasPurchaseFailed(transaction)) {
    await finishFailed(transaction)
    return null
  }
  // Its buyer has bought anew instead of waiting for it. Once it is approved it is credited as well.
  if (isStillOpen(transaction)) return null
  const { id: transactionId, productId = '' } = transaction
  if (readAppleAttempt(catalog) || (!transactionId && !productId)) return deliverTransaction(buyer, transaction)
  const isNamed = nameOf(transaction) !== appAccountToken.toLowerCase()
  const record: AppleAttemptRecord = {
    id: createAttemptId(),
    productId,
    kind: transactionId ? 'delivery' : 'pending',
    ...(transactionId && { transactionId }),
    ...(isNamed && { accountToken: transaction.userName }),
  }
  writeAppleAttempt(catalog, record)
  const settlement = await deliverTransaction(buyer, transaction)
  endAppleAttempt(catalog, record, settlement)
  return settlement
}

async function settle(catalog: AppleCatalog, reach: SettlementReach): Promise<AppleSettlement[]> {
  const { buyer } = catalog
  buyer.assert()
  const before = readAppleAttempt(catalog)
  const queue = await pendingAppleTransactions().catch(() => null)
  buyer.assert()
  if (!queue && !before?.transactionId && !before?.accountToken) throw new ApplePurchaseUnsettledError('query')
  const record = readAppleAttempt(catalog)
  // Somebody has begun to buy meanwhile.
  if (record && record.id !== before?.id) throw new ApplePurchaseUnsettledError(record.kind)

  const settled: AppleSettlement[] = []
  let unsettled: Error | undefined
  if (record) {
    try {
      const settlement = await settleAttempt(catalog, record, queue)
      endAppleAttempt(catalog, record, settlement)
      if (settlement) settled.push(settlement)
    } catch (error) {
      if (reach === 'attempt' || !(error instanceof ApplePurchaseUnsettledError)) throw error
      unsettled = error
    }
  }
  if (reach === 'attempt') return settled

  for (const transaction of queue ?? []) {
    if (record && isOfAttempt(catalog, record, transaction)) continue
    try {
      const settlement = await settleFound(catalog, transaction)
      if (settlement) settled.push(settlement)
    } catch (error) {
      if (!record || !(error instanceof ApplePurchaseUnsettledError)) throw error
    }
  }
  if (unsettled) throw unsettled
  return settled
}

interface RunningSettlement {
  accountId: string
  scope: unknown
  reach: SettlementReach
  outcome: Promise<AppleSettlement[]>
}
let running: RunningSettlement | undefined

/**
 * Finds out what has become of payments to the store, and has the server credit them. One settlement runs at a time, and calls for
 * the same one share it.
 */
export async function settleAppleTransactions(
  catalog: AppleCatalog,
  reach: SettlementReach = 'all',
): Promise<AppleSettlement[]> {
  const { buyer } = catalog
  buyer.assert()
  if (running) {
    const { accountId, scope, reach: other, outcome } = running
    if (accountId !== buyer.accountId || scope !== buyer.scope) throw new ApplePurchaseUnsettledError('query')
    if (other === reach || other === 'all') return outcome
    await outcome.catch(() => {})
    return settleAppleTransactions(catalog, reach)
  }
  const own: RunningSettlement = { ...buyer, reach, outcome: settle(catalog, reach) }
  running = own
  try {
    return await own.outcome
  } finally {
    if (running === own) running = undefined
  }
}
