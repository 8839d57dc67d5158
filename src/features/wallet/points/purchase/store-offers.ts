import { computed, shallowReactive } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { loadApplePackages, type AppleCatalog, type ApplePackage } from '../../app-store/apple-catalog'
import { clearAppleAttempt, readAppleAttempt } from '../../app-store/attempt-journal'
import { patienceLeftMs, type AppleAttemptRecord } from '../../app-store/attempt-record'
import { AppleStoreError } from '../../app-store/purchase-errors'
import { fetchPointOrder } from '../../payments/point-order-checkout'
import { readStoreRetry, type StoreRetry } from './store-retry'

export interface StoreOffersState {
  status: 'loading' | 'ready' | 'failed'
  /** Why nothing could be loaded. */
  error: string
  catalog: AppleCatalog | null
  packages: readonly ApplePackage[]
  selectedId: string
  /** An earlier purchase whose end nobody has been told. Nothing else is bought meanwhile. */
  attempt: AppleAttemptRecord | null
  /** That one is overdue: its buyer needn't wait for it any longer. */
  canBuyAnew: boolean
  /** Whether there is one can't be found out. */
  isUnread: boolean
  /** The failed order that is bought again. */
  retry: StoreRetry | null
}
const NEW: StoreOffersState = {
  status: 'loading',
  error: '',
  catalog: null,
  packages: [],
  selectedId: '',
  attempt: null,
  canBuyAnew: false,
  isUnread: false,
  retry: null,
}

const UNLOADED = '积分商品加载未完成，请重试；若仍失败，请重新进入购买页面。'

/** What the phone's own store sells, what somebody has chosen of it, and what they may have bought already. */
export function createStoreOffers(retryOrderId: string) {
  const state = shallowReactive<StoreOffersState>({ ...NEW })

  /** Keeps what was offered before while it can't be read anew. */
  async function load(): Promise<void> {
    const isCurrent = captureSessionCurrency()
    Object.assign(state, { status: 'loading', error: '' })
    try {
      const [{ catalog, packages }, answer] = await Promise.all([
        loadApplePackages(),
        retryOrderId ? fetchPointOrder(retryOrderId) : null,
      ])
      if (!isCurrent()) return
      const retry = answer && readStoreRetry(answer, catalog, packages)
      const selectedId = (retry ? retry.packageId : packages[0]?.id) ?? ''
      Object.assign(state, { catalog, packages, retry, selectedId, status: 'ready' })
      readAttempt()
    } catch (error) {
      if (!isCurrent()) return
      Object.assign(state, { status: 'failed', error: error instanceof AppleStoreError ? error.message : UNLOADED })
    }
  }

  function readAttempt(): void {
    const { catalog } = state
    if (!catalog) return
    try {
      state.attempt = readAppleAttempt(catalog)
      state.isUnread = false
    } catch {
      state.isUnread = true
    }
    const { attempt } = state
    state.canBuyAnew = attempt !== null && patienceLeftMs(attempt) === 0
    if (attempt) state.selectedId = attempt.productId
  }

  return {
    state: state as Readonly<StoreOffersState>,
    selected: computed(() => state.packages.find(({ id }) => id === state.selectedId)),
    load,
    readAttempt,
    /** The store, or the server, could not say how things stand. */
    readAttemptInDoubt(): void {
      readAttempt()
      state.isUnread ||= !state.attempt
    },
    /** Its buyer won't wait for it any longer. What is approved later is credited all the same. */
    giveUpAttempt(): void {
      const { catalog, attempt } = state
      if (catalog && attempt) clearAppleAttempt(catalog, attempt)
      readAttempt()
    },
    /** The failed order may have been paid or bought again meanwhile. The page says so. */
    async canBuyAgain(): Promise<boolean> {
      const { catalog, packages } = state
      if (!retryOrderId || !catalog) return true
      const retry = readStoreRetry(await fetchPointOrder(retryOrderId), catalog, packages)
      if (retry.refusal) state.retry = retry
      return !retry.refusal
    },
    select: (id: string): void => void (state.selectedId = id),
    forget: (): void => void Object.assign(state, { ...NEW }),
  }
}
