import { shellModule, type WalletPayment } from './shell'
import { detectAppPlatform, readSystemInfo } from './system-info'

export type PaymentRuntime = 'android' | 'ios' | 'harmony' | 'unsupported'

export function paymentRuntime(): PaymentRuntime {
  const platform = detectAppPlatform(readSystemInfo())
  if (platform === 'harmonyos') return 'harmony'
  return platform === 'none' ? 'unsupported' : platform
}

/** Whether the phone can hand a payment to this app. */
export async function hasPaymentProvider(provider: WalletPayment['provider']): Promise<boolean> {
  if (paymentRuntime() === 'unsupported') return false
  try {
    return (await shellModule('wallets')?.providers())?.includes(provider) ?? false
  } catch {
    return false
  }
}

/** Never answers when the other app doesn't. What it says proves nothing. */
export function payInWallet(payment: WalletPayment): Promise<unknown> {
  const wallets = shellModule('wallets')
  if (!wallets) throw new Error('No wallet can be opened')
  return wallets.pay(payment)
}

/** Android alone has Alipay's test funds. True when the wanted ones are in force. */
export async function setAlipayEnvironment(environment: 'sandbox' | 'production'): Promise<boolean> {
  const runtime = paymentRuntime()
  if (runtime !== 'android') return runtime !== 'unsupported' && environment === 'production'
  const name = environment === 'sandbox' ? 'SANDBOX' : 'ONLINE'
  try {
    return (await shellModule('wallets')?.setAlipayEnvironment?.(name)) === name
  } catch {
    return false
  }
}
