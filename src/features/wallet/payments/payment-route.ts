/*
 * Reads from the server which payments are open, and turns that into the button and message a page
 * shows. Reading comes in two forms, one that fails with its request and one that answers
 * "unavailable" instead. The resolvers do no requests: they take a capability already read and
 * whether this client can open the wallet.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isAlipaySandboxBuild } from '@/api/service-lanes'
import { paymentRuntime } from '@/platform/wallet-apps'
import {
  decodePaymentCapability,
  paymentChannelOf,
  UNAVAILABLE_PAYMENT_CAPABILITY,
  type PaymentProviderCapability,
  type WalletProvider,
} from './payment-capability'

/** Fails as the request does, so that pages can tell a lost answer from a refusal. */
export async function readPaymentCapability(purpose?: 'production-service'): Promise<PaymentProviderCapability> {
  const { data } = await getConsumerApiClient().request('/api/v1/finance/provider-capability')
  const capability = decodePaymentCapability(data)
  const isTestOnIos = purpose !== undefined && capability.fundsScope === 'sandbox' && paymentRuntime() === 'ios'
  // A sandbox build accepts nothing but a plain "alipay_sandbox" answer; even that mode is turned
  // down when it comes with a list of channels.
  const isForeign = isAlipaySandboxBuild() && (capability.mode !== 'alipay_sandbox' || capability.channels)
  return isTestOnIos || isForeign ? UNAVAILABLE_PAYMENT_CAPABILITY : capability
}

/** What can't be known allows nothing. */
export const fetchPaymentCapability = (purpose?: 'production-service'): Promise<PaymentProviderCapability> =>
  readPaymentCapability(purpose).catch(() => UNAVAILABLE_PAYMENT_CAPABILITY)

export interface PaymentRoute {
  route: WalletProvider | 'sandbox' | 'blocked'
  ctaLabel: string
  blockedMessage: string | null
}

export function resolvePaymentRoute(
  capability: PaymentProviderCapability,
  isClientSupported: boolean,
  method: WalletProvider = 'alipay',
): PaymentRoute {
  const isEnabled = paymentChannelOf(capability, method)?.paymentEnabled === true
  if (isEnabled && isClientSupported) return { route: method, ctaLabel: '立即支付', blockedMessage: null }
  // Reached when the wallet is closed or the client can't open it. No wallet is needed here, so
  // `isClientSupported` isn't asked.
  if (capability.mode === 'sandbox' && capability.paymentEnabled) {
    return { route: 'sandbox', ctaLabel: '立即支付', blockedMessage: null }
  }
  const blockedMessage = isEnabled ? '当前客户端暂不支持此支付方式。' : '暂时无法支付，请稍后再试。'
  return { route: 'blocked', ctaLabel: '暂不可支付', blockedMessage }
}

/** The same for an order of a service, which says otherwise that nothing can be paid. */
export function resolveOrderRoute(
  capability: PaymentProviderCapability,
  isClientSupported: boolean,
  method?: WalletProvider,
): Pick<PaymentRoute, 'route' | 'blockedMessage'> {
  const { route, blockedMessage } = resolvePaymentRoute(capability, isClientSupported, method)
  // The fallback must stay the same as the default in `resolvePaymentRoute`, or route and message
  // would speak of different wallets.
  const isOpen = paymentChannelOf(capability, method ?? 'alipay')?.paymentEnabled === true
  // An open wallet that this client can't use keeps its own message. Null stays null, so a sandbox
  // route gets no message although `isOpen` is false.
  return { route, blockedMessage: blockedMessage && !isOpen ? '当前暂时无法支付，请稍后再试。' : blockedMessage }
}
