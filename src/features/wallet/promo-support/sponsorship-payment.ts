import { handOffOrder } from '../payments/order-hand-off'
import { payInApp } from '../payments/pay-in-app'
import { paymentChannelOf, type PaymentProviderCapability, type WalletProvider } from '../payments/payment-capability'
import { missingAppsAdvice, type PaymentMethodOption } from '../payments/payment-methods'
import { isWalletPaymentClient } from '../payments/wallet-hand-off'
import { readPreparedPayment, WALLET_PROVIDERS } from '../payments/wallets'
import { reconcileSponsorshipOrder } from './promo-support-calls'
import type { SponsorshipOrder } from './sponsorship-order'

const isEnabled = (capability: PaymentProviderCapability, provider: WalletProvider): boolean =>
  paymentChannelOf(capability, provider)?.paymentEnabled === true

const isPayable = ({ state }: SponsorshipOrder): boolean =>
  isWalletPaymentClient('production-service') && state === 'pending'

/** The wallet for which the order brings what is needed now. */
export function sponsorshipResumeChannel(
  order: SponsorshipOrder,
  capability: PaymentProviderCapability,
): WalletProvider | null {
  const { clientAction } = order
  const fundsScope = clientAction?.fundsScope
  if (!isPayable(order) || !fundsScope || fundsScope !== capability.fundsScope) return null
  const isReady = (provider: WalletProvider): boolean =>
    readPreparedPayment(provider, clientAction) !== null && isEnabled(capability, provider)
  return WALLET_PROVIDERS.find(isReady) ?? null
}

/** Whether somebody may go on paying. The server gives new parameters then: those at hand may have expired. */
export function canResumeSponsorshipPayment(
  order: SponsorshipOrder,
  capability: PaymentProviderCapability,
  methods: readonly PaymentMethodOption[],
): boolean {
  if (!isPayable(order) || order.canResume === false) return false
  const { channel, fundsScope } = order.payment ?? {}
  const isSameFunds = Boolean(fundsScope) && fundsScope === capability.fundsScope
  const known = order.canResume ? isSameFunds && channel : sponsorshipResumeChannel(order, capability)
  const method = methods.find(({ id, disabled }) => id === known && !disabled)
  return method !== undefined && isEnabled(capability, method.id)
}

/** What helps where the order's own wallet isn't on this phone. '' where it is, and where nothing is left to pay. */
export function missingWalletAdvice(order: SponsorshipOrder, methods: readonly PaymentMethodOption[]): string {
  if (!isPayable(order) || !order.canResume) return ''
  return missingAppsAdvice(methods.filter(({ id }) => id === order.payment?.channel)) ?? ''
}

export interface SponsorshipPayment {
  orderId: string
  /** The order with what its wallet needs, where the server has just prepared it. */
  prepared?: SponsorshipOrder
  capability: PaymentProviderCapability
  /** False once the sponsor has left, or somebody else is signed in. */
  isActive(): boolean
  /** Hears how the payment ended, if it was still open when its sponsor came back. */
  ended(order: SponsorshipOrder): void
}

const standingOf = (order: SponsorshipOrder) => ({
  outcome: order,
  hasEnded: order.state !== 'pending' && order.state !== 'unknown',
})

/**
 * Takes a sponsorship to its wallet, and gives the order as the server has it then. Null: somebody else is signed in. Fails while
 * the server can't be asked.
 */
export function paySponsorship(payment: SponsorshipPayment): Promise<SponsorshipOrder | null> {
  const { orderId, capability, isActive, ended } = payment
  return payInApp({
    orderId,
    ended,
    ask: async () => standingOf(await reconcileSponsorshipOrder(orderId)),
    async open() {
      const order = payment.prepared ?? (await reconcileSponsorshipOrder(orderId, true))
      const provider = sponsorshipResumeChannel(order, capability)
      if (!provider) return standingOf(order)
      const { clientAction } = order
      const { fundsScope } = capability
      const end = await handOffOrder({ provider, clientAction, fundsScope, isActive })
      return 'refusal' in end ? standingOf(order) : null
    },
  })
}
