import { computed, shallowRef, type ShallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { showToast } from '@/platform/messages'
import type { PaymentProviderCapability } from '../../payments/payment-capability'
import type { PaymentOutcome } from '../../payments/payment-outcome'
import type { PointOrder } from '../../payments/point-order'
import { checkoutPointOrder } from '../../payments/point-order-checkout'
import { describePointOrder, type PointOrderWalletPayment } from '../../payments/point-order-status'
import { cancelNoteOf, cancelPointOrder } from './cancel-order'
import { resumeRouteOf, type OutcomeState } from './points-outcome-view'

const NOT_CANCELLED = '暂时无法取消，请稍后再试。'
const NOT_RESUMED = '暂时无法继续付款，请稍后再试。'

interface WalletParts {
  order: ShallowRef<PointOrder | null>
  capability: Readonly<ShallowRef<PaymentProviderCapability>>
  isShown(): boolean
  /** Whether the buyer has stayed on the page since. */
  captureVisit(): () => boolean
  follow(): Promise<void>
}

/** Paying or cancelling an order that waits for its payment: one at a time, and neither while the other may have worked. */
export function createWalletActions({ order, capability, isShown, captureVisit, follow }: WalletParts) {
  const running = shallowRef<'cancel' | 'resume' | null>(null)
  const doubt = shallowRef<OutcomeState['doubt']>(null)
  /** The payment whose cancel waits for a yes. */
  const asked = shallowRef('')
  const wallet = computed(() => (order.value ? describePointOrder(order.value).wallet : null))
  let action = {}

  /** A cancel stays in doubt until the server's order says how it ended. */
  function hasOpenCancel(next: PointOrder): boolean {
    const { phase, wallet: open } = describePointOrder(next)
    const { paymentId, fundsScope: expectedFundsScope } = next
    if (!paymentId || !expectedFundsScope) return false
    const note = cancelNoteOf(next.orderId)
    const payment = { paymentId, expectedFundsScope }
    if (['succeeded', 'cancelled', 'failed', 'replaced'].includes(phase)) {
      note.clear(payment)
      return false
    }
    try {
      return note.has(payment)
    } catch {
      return open !== null
    }
  }

  function settleCancel(next: PointOrder): void {
    const isOpen = hasOpenCancel(next)
    if (doubt.value === 'cancelling') return
    if (isOpen) doubt.value = 'cancel'
    else if (doubt.value === 'cancel') doubt.value = null
  }

  /** Null unless there is something to pay, and nothing is open. */
  function begin(kind: 'cancel' | 'resume') {
    if (order.value) settleCancel(order.value)
    const payment = wallet.value
    if (!payment || !isShown() || running.value || doubt.value) return null
    const own = (action = {})
    const isSameSession = captureSessionCurrency()
    running.value = kind
    const isRelevant = (): boolean => own === action && isSameSession()
    return { payment, isRelevant }
  }

  async function finish(isRelevant: () => boolean, text: string): Promise<void> {
    if (!isRelevant()) return
    running.value = null
    if (!isShown()) return
    await follow()
    if (text && isRelevant() && isShown() && wallet.value && !doubt.value) showToast({ text })
  }

  async function cancel(): Promise<void> {
    const isMeant = asked.value !== '' && asked.value === wallet.value?.paymentId
    asked.value = ''
    const started = isMeant ? begin('cancel') : null
    if (!started) return
    const { payment, isRelevant } = started
    doubt.value = 'cancelling'
    // A phone that refuses the note has sent nothing, as if the server had refused.
    const answer = await cancelPointOrder(payment).catch(() => ({ kind: 'rejected' }) as const)
    if (!isRelevant()) return
    if (answer.kind === 'received') order.value = answer.order
    const isOpen = answer.kind === 'received' ? describePointOrder(answer.order).polling : answer.kind === 'unknown'
    if (!isOpen) doubt.value = null
    await finish(isRelevant, answer.kind === 'rejected' ? NOT_CANCELLED : '')
    if (!isOpen || !isRelevant()) return
    // Only now somebody has looked for what came of it.
    doubt.value = 'cancel'
    if (order.value) settleCancel(order.value)
  }

  function checkOut(payment: PointOrderWalletPayment, isActive: () => boolean): Promise<PaymentOutcome> | null {
    const route = resumeRouteOf(payment, capability.value)
    const { orderId, paymentId: expectedPaymentId, expectedFundsScope, expectedAmountMinor } = payment
    const wanted = { orderId, expectedPaymentId, expectedFundsScope, expectedAmountMinor }
    return route && checkoutPointOrder(route, { ...wanted, isActive })
  }

  async function resume(): Promise<void> {
    const started = begin('resume')
    if (!started) return
    const { payment, isRelevant } = started
    const hasStayed = captureVisit()
    const outcome = await checkOut(payment, () => isRelevant() && isShown())
    if (!isRelevant()) return
    if (outcome?.ok) order.value = outcome.data
    const isUnknown = outcome?.ok === false && outcome.kind === 'unknown-outcome'
    if (isUnknown) doubt.value = 'payment'
    // A buyer who has been in the wallet may have paid: the order says what came of it.
    const unknownText = hasStayed() ? NOT_RESUMED : ''
    const text = isUnknown ? unknownText : outcome?.ok === false ? outcome.message : ''
    await finish(isRelevant, text)
  }

  return {
    running: running as Readonly<typeof running>,
    /** What may have worked, although nobody knows. */
    doubt: doubt as Readonly<typeof doubt>,
    /** Whether the question about the cancel stands. */
    isAsking: computed(() => asked.value !== '' && asked.value === wallet.value?.paymentId),
    ask(): void {
      if (isShown() && !running.value && !doubt.value) asked.value = wallet.value?.paymentId ?? ''
    },
    closeQuestion: (): void => void (asked.value = ''),
    cancel,
    resume,
    /** The server has told how the order is now. */
    settle(next: PointOrder): void {
      if (doubt.value === 'payment') doubt.value = null
      settleCancel(next)
    },
    forget(): void {
      action = {}
      running.value = null
      asked.value = ''
      doubt.value = null
    },
  }
}
