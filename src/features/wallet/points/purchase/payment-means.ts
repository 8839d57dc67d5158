/*
 * Reads once how payment stands, as a capability with its list of methods, and answers from that
 * snapshot which wallet can be used, where it leads and whether real money moves. Only
 * readPaymentMeans waits for an answer. Whoever holds an older and a newer snapshot sets them side
 * by side with findMeansChange, as createPointOffers does right before a payment.
 */
import type { PaymentProviderCapability, WalletProvider } from '../../payments/payment-capability'
import { listPaymentMethods, type PaymentMethodOption } from '../../payments/payment-methods'
import { readPaymentCapability, resolvePaymentRoute, type PaymentRoute } from '../../payments/payment-route'
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import { WALLETS } from '../../payments/wallets'

/** How points can be paid now. */
export interface PaymentMeans {
  capability: PaymentProviderCapability
  methods: readonly PaymentMethodOption[]
}

/** Fails as the request does: a lost answer doesn't mean that nothing can be paid. */
export async function readPaymentMeans(): Promise<PaymentMeans> {
  const capability = await readPaymentCapability()
  const isTest = capability.mode === 'sandbox'
  const methods = await listPaymentMethods(capability, !isTest && isWalletPaymentClient(), 'wechat')
  const disabled = { disabled: true, disabledReason: '当前内部沙箱只支持微信支付。' } as const
  // Disables copies, with the sandbox's reason in place of any other.
  return { capability, methods: methods.map((one) => (isTest && one.id !== 'wechat' ? { ...one, ...disabled } : one)) }
}

export const usableMethod = (
  { methods }: PaymentMeans,
  method: WalletProvider | null,
): PaymentMethodOption | undefined => methods.find(({ id, disabled }) => id === method && !disabled)

/**
 * A null method is routed as 'alipay', so a route alone doesn't show that a method is chosen: ask
 * usableMethod too.
 */
export const routeOf = ({ capability }: PaymentMeans, method: WalletProvider | null): PaymentRoute =>
  resolvePaymentRoute(capability, isWalletPaymentClient(), method ?? 'alipay')

/** Says when no real money moves. */
export function fundsNoteOf(means: PaymentMeans, method: WalletProvider | null): string {
  const { route } = routeOf(means, method)
  if (route === 'sandbox') return '当前为沙箱测试，不会扣真实资金。'
  // A real wallet can still run on test funds.
  if (route === 'blocked' || means.capability.fundsScope !== 'sandbox') return ''
  return `${WALLETS[route].label}沙箱测试，不会扣真实资金。`
}

/** Why it can't be paid as its buyer has agreed to. '' when nothing has changed. */
export function findMeansChange(
  seen: PaymentMeans,
  now: PaymentMeans,
  method: WalletProvider,
  isOpen: boolean,
): string {
  // Comes first: the same wallet with other funds is a change as well.
  if (now.capability.fundsScope !== seen.capability.fundsScope) {
    return isOpen ? '暂时无法核对原支付环境，请稍后再试。' : '支付环境已更新，请确认最新提示后再试。'
  }
  const { route, blockedMessage } = routeOf(now, method)
  // A route that went from 'wechat' to 'sandbox' counts as changed.
  if (usableMethod(now, method) && route !== 'blocked' && route === routeOf(seen, method).route) return ''
  return isOpen ? '原支付方式暂不可用，请稍后再试。' : (blockedMessage ?? '支付方式已更新，请核对后再试。')
}
