import { paymentRuntime } from '@/platform/wallet-apps'
import { formatPointCount, formatYuan } from '../../payments/money-texts'
import {
  paymentChannelOf,
  type PaymentProviderCapability,
  type WalletProvider,
} from '../../payments/payment-capability'
import type { PointOrder } from '../../payments/point-order'
import {
  describePointOrder,
  type PointOrderStatusView,
  type PointOrderWalletPayment,
} from '../../payments/point-order-status'
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'

export interface OutcomeState {
  order: PointOrder | null
  capability: PaymentProviderCapability
  /** What was asked for and isn't known to have happened. */
  doubt: 'cancelling' | 'cancel' | 'payment' | null
  /** Its last check has failed. */
  mayBePaid: boolean
  /** Why the order could not be read. */
  trouble: string
  /** Asking again may help. */
  canRefresh: boolean
}

/** How an order that waits for its payment can be paid on this phone now. */
export function resumeRouteOf(
  wallet: PointOrderWalletPayment | null,
  capability: PaymentProviderCapability,
): WalletProvider | 'sandbox' | null {
  const isSameFunds = wallet !== null && wallet.expectedFundsScope === capability.fundsScope
  if (!isSameFunds || !capability.paymentEnabled || paymentRuntime() === 'ios') return null
  if (capability.mode === 'sandbox') return wallet.channel === 'wechat' ? 'sandbox' : null
  const isOpen = isWalletPaymentClient() && paymentChannelOf(capability, wallet.channel)?.paymentEnabled
  return isOpen ? wallet.channel : null
}

export type OutcomeStep = 'refresh' | 'cancel' | 'center' | 'resume' | 'replacement' | 'buy' | 'create'
export interface OutcomeButton {
  step: OutcomeStep
  label: string
}

export const UNSETTLED = '暂时查不到支付结果，可稍后在订单记录查看。'
const DOUBTS = {
  cancelling: '正在确认取消结果…',
  cancel: '暂未查到取消结果，可稍后在订单记录查看。',
  payment: '',
}
const AGAIN: OutcomeButton = { step: 'refresh', label: '重新查询' }

function nextStep(view: PointOrderStatusView, state: OutcomeState): OutcomeButton | null {
  const { phase, kind, wallet } = view
  if (wallet && resumeRouteOf(wallet, state.capability)) {
    return { step: 'resume', label: `继续支付 ${formatYuan(wallet.expectedAmountMinor)}` }
  }
  if (phase === 'replaced') return { step: 'replacement', label: '查看新订单' }
  if (phase === 'failed' || phase === 'cancelled') return { step: 'buy', label: '重新购买' }
  return kind === 'success' ? { step: 'create', label: '去创作' } : null
}

/** What the page says and offers: only what the server's order allows. */
export function describeOutcome(state: OutcomeState) {
  const { order, doubt, trouble, capability } = state
  const view = describePointOrder(order ?? undefined)
  const mustAsk = doubt === 'cancel' || doubt === 'payment'
  const isTest = order?.fundsScope === 'sandbox' || capability.mode === 'sandbox'
  // Nobody who has just paid is told to pay. Who hasn't can still do so.
  const isUnclear = state.mayBePaid && order !== null && view.polling
  const isUnknown = doubt === 'payment' || isUnclear
  // Whoever cancels is being answered already.
  const mayAsk = isUnclear && doubt !== 'cancelling'
  const mayHelp = state.canRefresh || mayAsk || (order !== null && view.refreshable && !view.polling)
  const canRefresh = mayHelp && !mustAsk
  const main: OutcomeButton = view.wallet
    ? { step: 'cancel', label: '取消订单' }
    : { step: 'center', label: '返回积分中心' }
  return {
    heading: isUnknown ? '交易结果待确认' : view.heading,
    tone: isUnknown ? ('notice' as const) : view.tone,
    description: !order && trouble ? '' : view.description,
    isSuccess: view.kind === 'success',
    /** Looking again is the one red button: louder than paying, and where there is no order to show. */
    isRefreshMain: canRefresh && (order === null || (isUnclear && view.wallet !== null)),
    amount: view.kind === 'success' && order?.pointsGranted ? `+${formatPointCount(order.pointsGranted)} 积分` : '',
    notices: [
      view.kind === 'success' && isTest ? '当前为内部资金沙箱：零真实扣款；结果以服务端回执和积分账本为准。' : '',
      trouble || (doubt ? DOUBTS[doubt] : isUnclear ? UNSETTLED : ''),
    ].filter(Boolean),
    primary: mustAsk ? AGAIN : main,
    secondary: mustAsk ? null : nextStep(view, state),
    canRefresh,
  }
}
export type OutcomeView = ReturnType<typeof describeOutcome>
