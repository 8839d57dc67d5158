import { handOffOrder } from '../payments/order-hand-off'
import { paymentChannelOf, type PaymentProviderCapability, type WalletProvider } from '../payments/payment-capability'
import type { PaymentMethodOption } from '../payments/payment-methods'
import { isWalletPaymentClient } from '../payments/wallet-hand-off'
import { readPreparedPayment, WALLET_PROVIDERS } from '../payments/wallets'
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
    readPreparedPayment(provider, clientAction)?.isExpired === false && isEnabled(capability, provider)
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

/** Opens the wallet. True once it was opened, also if it reports a failure: only the server knows what was paid. */
export async function resumeSponsorshipPayment(
  order: SponsorshipOrder,
  capability: PaymentProviderCapability,
  isActive: () => boolean,
): Promise<boolean> {
  const provider = sponsorshipResumeChannel(order, capability)
  if (!provider) return false
  const { clientAction } = order
  const { fundsScope } = capability
  return 'word' in (await handOffOrder({ provider, clientAction, fundsScope, isActive }))
}
