import { raceWithTimeout } from '@/api/race-with-timeout'
import { shellModule, type AppStoreModule, type AppStoreProduct, type AppStoreTransaction } from '@/platform/shell'
import { paymentRuntime } from '@/platform/wallet-apps'
import { awaitPaymentCallback, isPaymentOpen } from '../payments/payment-wait'
import {
  ApplePurchaseStoppedError,
  ApplePurchaseUnsettledError,
  AppleStoreError,
  classifyStoreKitError,
} from './purchase-errors'

const LIMIT_MS = 20_000

/** Only an iPhone sells points by its own store. */
export const isApplePurchaseRuntime = (): boolean => paymentRuntime() === 'ios'

function appleStore(): AppStoreModule {
  if (!isApplePurchaseRuntime()) throw new Error('仅支持 iOS App 内购买')
  const store = shellModule('appStore')
  if (!store) throw new AppleStoreError('当前安装包未包含 Apple 内购模块，请更新 App。')
  return store
}

const within = <T>(work: () => Promise<T>, timeoutError: Error): Promise<T> =>
  raceWithTimeout(work, { timeoutMs: LIMIT_MS, timeoutError })

export async function appleProducts(ids: readonly string[]): Promise<AppStoreProduct[]> {
  const store = appleStore()
  const late = new AppleStoreError('App Store 商品读取超时，请检查网络后重试。')
  try {
    return await within(() => store.products(ids), late)
  } catch (error) {
    if (error === late) throw late
    throw new AppleStoreError('App Store 商品读取失败，请检查商店登录状态和网络后重试。')
  }
}

/** What was paid, or failed, and hasn't been finished: also before a restart, or in another app of the same account. */
export async function pendingAppleTransactions(): Promise<AppStoreTransaction[]> {
  const store = appleStore()
  return within(() => store.unfinished(), new Error('App Store 购买状态查询超时。'))
}

export async function finishAppleTransaction(transaction: AppStoreTransaction): Promise<void> {
  const store = appleStore()
  await within(() => store.finish(transaction), new Error('App Store 交易处理超时。'))
}

/** It comes back at the next start and is looked at again. */
export const tryToFinish = (transaction: AppStoreTransaction): Promise<void> =>
  finishAppleTransaction(transaction).catch(() => {})

export const hasPurchaseFailed = ({ state }: AppStoreTransaction): boolean => state === '2'
/** Being paid, or waiting for somebody's approval. */
export const isStillOpen = ({ state }: AppStoreTransaction): boolean => state === '0' || state === '4'

export interface StoreRequest {
  productId: string
  userName: string
  /** Runs right before the sheet opens, and may call it off by failing. */
  prepare(): void
  /** Hears that nothing was paid, also when the store says so long after its buyer was back. */
  stopped(): void
}

/**
 * Opens the store's sheet, one payment at a time. A sheet that stays silent once its buyer is back may have been paid in: what is
 * written down then leads to it.
 */
export async function requestApplePurchase(request: StoreRequest): Promise<AppStoreTransaction> {
  const { productId, userName, prepare, stopped } = request
  const store = appleStore()
  if (isPaymentOpen()) throw new ApplePurchaseStoppedError('failed')
  prepare()
  const silence = new ApplePurchaseUnsettledError('pending')
  const answer = await awaitPaymentCallback<AppStoreTransaction | Error>(silence, (settle) => {
    store.pay({ productId, userName }).then(settle, (error: unknown) => {
      const failure = classifyStoreKitError(error)
      if (failure instanceof ApplePurchaseStoppedError) stopped()
      settle(failure)
    })
  })
  if (answer instanceof Error) throw answer
  return answer
}
