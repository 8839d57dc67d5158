import { computed, shallowReactive } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import type { WalletProvider } from '../../payments/payment-capability'
import {
  chooseUsableMethod,
  findInstalledWallets,
  readPaymentMethod,
  savePaymentMethod,
} from '../../payments/payment-methods'
import { fetchPointOrder } from '../../payments/point-order-checkout'
import { fetchPointPackages, type PointPackage } from '../point-packages'
import { findMeansChange, readPaymentMeans, routeOf, usableMethod, type PaymentMeans } from './payment-means'
import { channelOf, compareOffer, isSameOffer, judgeRetryOrder, type RetryOrder } from './retry-order'

export interface OffersState {
  status: 'loading' | 'ready' | 'failed'
  packages: readonly PointPackage[]
  selectedId: string
  means: PaymentMeans | null
  method: WalletProvider | null
  /** The failed order that is bought again. */
  retry: RetryOrder | null
  /** Why it can't be, or what has changed since. */
  retryNotice: string
}

const NEW: OffersState = {
  status: 'loading',
  packages: [],
  selectedId: '',
  means: null,
  method: null,
  retry: null,
  retryNotice: '',
}

/** What is sold, how it can be paid, and what somebody has chosen of both. */
export function createPointOffers(retryOrderId: string) {
  const state = shallowReactive<OffersState>({ ...NEW })
  const selected = computed(() => state.packages.find(({ id }) => id === state.selectedId))

  const canBuySelected = computed(() => selected.value !== undefined && !state.retry?.refusal)

  /** Chooses what was chosen then, as far as it is still there. */
  function applyRetry(retry: RetryOrder, means: PaymentMeans): void {
    const { order, refusal } = retry
    Object.assign(state, { retry, retryNotice: refusal, selectedId: '' })
    if (refusal || !order) return
    const pack = state.packages.find(({ id }) => id === order.packageId)
    const channel = channelOf(order)
    const method = channel === 'apple' ? null : channel
    state.selectedId = pack?.id ?? ''
    state.method = usableMethod(means, method)?.id ?? null
    const isChanged = pack !== undefined && !isSameOffer(order, pack, method)
    const packNotice = pack ? '' : '原积分套餐已下架或暂不可购买，请重新选择。'
    const methodNotice = state.method ? '' : '原支付方式不可用，请重新选择支付方式。'
    state.retryNotice = (isChanged ? compareOffer(order, pack) : packNotice) + methodNotice
  }

  async function load(): Promise<void> {
    const isCurrent = captureSessionCurrency()
    Object.assign(state, { ...NEW })
    try {
      const [means, packages, answer] = await Promise.all([
        readPaymentMeans(),
        fetchPointPackages(),
        retryOrderId ? fetchPointOrder(retryOrderId) : null,
      ])
      if (!isCurrent()) return
      Object.assign(state, { means, packages, status: 'ready', selectedId: packages[0]?.id ?? '' })
      state.method = chooseUsableMethod(means.methods, readPaymentMethod() ?? 'wechat')
      if (answer) applyRetry(judgeRetryOrder(answer, means.capability.fundsScope), means)
    } catch {
      if (isCurrent()) state.status = 'failed'
    }
  }

  /** Why the failed order can't be bought again as its buyer has agreed to. */
  async function findRetryChange(pack: PointPackage, isSameBuyer: () => boolean): Promise<string | null> {
    const seenId = state.retry?.order?.paymentId
    const [answer, packages] = await Promise.all([fetchPointOrder(retryOrderId), fetchPointPackages()])
    if (!isSameBuyer()) return ''
    const retry = judgeRetryOrder(answer, state.means?.capability.fundsScope ?? null)
    const isOther = retry.order !== null && retry.order.paymentId !== seenId
    const refusal = retry.refusal || (isOther ? '原支付记录已变化，请查看订单后重新确认。' : '')
    Object.assign(state, { retry, packages })
    if (refusal) {
      state.retryNotice = refusal
      return ''
    }
    const now = packages.find(({ id }) => id === pack.id)
    if (now?.points === pack.points && now.amountMinor === pack.amountMinor) return null
    if (!now) state.selectedId = ''
    return now ? '套餐已更新，请重新确认最新价格和积分。' : '所选积分套餐已下架或暂不可购买，请重新选择。'
  }

  return {
    state: state as Readonly<OffersState>,
    selected,
    load,
    /** Any wallet will do: another one than before is chosen when the buyer is asked. */
    canChooseMethod: computed(
      () => canBuySelected.value && state.means?.methods.some(({ disabled }) => !disabled) === true,
    ),
    canPay: computed(() => {
      const { means, method } = state
      const isUsable = means !== null && usableMethod(means, method) !== undefined
      return canBuySelected.value && isUsable && routeOf(means, method).route !== 'blocked'
    }),
    /** Right before a payment. Says what has changed ('': the page says it), or null. */
    async findChange(isOpen: boolean): Promise<string | null> {
      const isSameBuyer = captureSessionCurrency()
      const { means: seen, method } = state
      const pack = selected.value
      const means = await readPaymentMeans()
      // Who holds the phone now has asked for nothing, and sees nothing of it.
      if (!isSameBuyer()) return ''
      const change = seen && method && findMeansChange(seen, means, method, isOpen)
      if (!isOpen) state.means = means
      if (change !== '' || !pack) return change ?? ''
      return retryOrderId && !isOpen ? findRetryChange(pack, isSameBuyer) : null
    },
    /** Its buyer may have been away for a wallet that was missing. */
    async findWallets(): Promise<void> {
      const { means } = state
      const methods = means && (await findInstalledWallets(means.methods))
      if (!methods || state.means !== means) return
      state.means = { ...means, methods }
      if (state.retry) applyRetry(state.retry, state.means)
      else state.method = chooseUsableMethod(methods, state.method ?? 'wechat')
    },
    select: (id: string): void => void (state.selectedId = id),
    selectMethod(method: WalletProvider): void {
      if (!state.means || !usableMethod(state.means, method)) return
      state.method = method
      savePaymentMethod(method)
    },
    forget: (): void => void Object.assign(state, { ...NEW }),
  }
}
