import type { WalletProvider } from '../payments/payment-capability'
import type { PaymentMethodOption } from '../payments/payment-methods'
import type { PromoSupportStage } from './promo-sponsoring'
import type { PromoSponsorshipStatus, PromoWantStatus } from './promo-support-calls'
import type { SponsorshipOrder } from './sponsorship-order'

export interface PromoSupportSheetProps {
  kind: 'want' | 'sponsor'
  want: PromoWantStatus | null
  sponsorship: PromoSponsorshipStatus | null
  order: SponsorshipOrder | null
  stage: PromoSupportStage
  /** In fen. */
  selectedAmount: number | null
  selectedProvider: WalletProvider
  paymentMethods: readonly PaymentMethodOption[]
  blockedPaymentMessage: string | null
  /** An order may be there already: it is looked up, not made again. */
  lockedSponsorAttempt: boolean
  sandbox: boolean
  canPay: boolean
  canResumePayment: boolean
  /** The order has a page of its own. */
  busy: boolean
  error: string
}

/** What the viewer wants. */
export interface PromoSupportSheetEvents {
  close: []
  retry: []
  muteReminder: []
  selectAmount: [amountMinor: number]
  confirmAmount: []
  selectProvider: [method: WalletProvider]
  pay: []
  checkOrder: []
  resumePayment: []
  openOrder: [orderId: string]
}
