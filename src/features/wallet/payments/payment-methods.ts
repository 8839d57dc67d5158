import { hasPaymentProvider, paymentRuntime } from '@/platform/wallet-apps'
import { storage } from '@/platform/storage'
import { paymentChannelOf, type PaymentProviderCapability } from './payment-capability'
import { isWalletProvider, WALLET_PROVIDERS, WALLETS, type WalletProvider } from './wallets'

export interface PaymentMethodOption {
  id: WalletProvider
  label: string
  icon: string
  disabled?: true
  disabledReason?: string
  /** The phone doesn't say that it has this app. */
  isMissing?: true
}

const plainOption = ({ id }: Pick<PaymentMethodOption, 'id'>): PaymentMethodOption => {
  const { label, icon } = WALLETS[id]
  return { id, label, icon }
}
const OPTIONS = WALLET_PROVIDERS.map((id) => plainOption({ id }))

const refused = (option: PaymentMethodOption, disabledReason: string | null): PaymentMethodOption =>
  disabledReason ? { ...option, disabled: true, disabledReason } : option

/** All wallets in the order of the table, each with the reason why it can't be chosen. */
export function paymentMethodOptionsFor(
  capability: PaymentProviderCapability,
  isClientSupported: boolean,
): PaymentMethodOption[] {
  return OPTIONS.map((option) => refused(option, reasonFor(option, capability, isClientSupported)))
}

function reasonFor(
  { id, label }: PaymentMethodOption,
  capability: PaymentProviderCapability,
  isClientSupported: boolean,
): string | null {
  const channel = paymentChannelOf(capability, id)
  if (isClientSupported && paymentRuntime() === 'harmony' && channel?.fundsScope === 'sandbox') {
    return `鸿蒙暂不支持${label}沙箱支付，请使用生产测试环境。`
  }
  if (capability.mode === 'sandbox' && capability.paymentEnabled) return null
  if (!isClientSupported) return '当前客户端暂不支持此支付方式。'
  if (!channel) return `当前未开通${label}。`
  return channel.paymentEnabled ? null : `${label}暂不可用。`
}

/** The same, with the preferred one first, and none whose app is missing. */
export async function listPaymentMethods(
  capability: PaymentProviderCapability,
  isClientSupported: boolean,
  preferred: WalletProvider = 'alipay',
): Promise<PaymentMethodOption[]> {
  const options = paymentMethodOptionsFor(capability, isClientSupported).sort(
    (one, other) => Number(other.id === preferred) - Number(one.id === preferred),
  )
  if (!isClientSupported) return options
  return Promise.all(
    options.map(async (option) => {
      if (option.disabled || (await hasPaymentProvider(WALLETS[option.id].app))) return option
      return { ...refused(option, `当前暂不支持${WALLETS[option.id].payment}。`), isMissing: true }
    }),
  )
}

/** The wanted one if it can be used here, else the first that can. Where none can, the wanted one stays, and says why. */
export function chooseUsableMethod(methods: readonly PaymentMethodOption[], wanted: WalletProvider): WalletProvider {
  const usable = methods.filter(({ disabled }) => !disabled)
  return (usable.find(({ id }) => id === wanted) ?? usable[0])?.id ?? wanted
}

/** Whoever went to install a missing wallet can use it when they are back. Null when there is nothing new. */
export async function findInstalledWallets(
  methods: readonly PaymentMethodOption[],
): Promise<PaymentMethodOption[] | null> {
  const missing = methods.filter(({ isMissing }) => isMissing)
  const isHere = await Promise.all(missing.map(({ id }) => hasPaymentProvider(WALLETS[id].app)))
  const installed = missing.filter((_option, index) => isHere[index])
  if (installed.length === 0) return null
  return methods.map((option) => (installed.includes(option) ? plainOption(option) : option))
}

/** What helps where no wallet can be used. Null where one can, or where no app would help. */
export function missingAppsAdvice(methods: readonly PaymentMethodOption[]): string | null {
  const missing = methods.filter(({ isMissing }) => isMissing).map(({ id }) => WALLETS[id].brand)
  const isStuck = missing.length > 0 && methods.every(({ disabled }) => disabled)
  return isStuck ? `请确认手机已安装${missing.join('或')}，再回来支付。` : null
}

/** Why nothing can be paid here, and what helps. `blockedMessage` is what the server's capability says. '' where nothing is in the way. */
export function findPaymentObstacle(
  methods: readonly PaymentMethodOption[],
  method: WalletProvider | null,
  blockedMessage: string | null,
): string {
  const reason = methods.find(({ id }) => id === method)?.disabledReason
  return missingAppsAdvice(methods) ?? blockedMessage ?? reason ?? ''
}

const LAST_METHOD_KEY = 'lumo.payment.last-provider'

export function readPaymentMethod(): WalletProvider | null {
  try {
    const stored = storage.get(LAST_METHOD_KEY)
    return isWalletProvider(stored) ? stored : null
  } catch {
    return null
  }
}

/** Only a convenience: a full phone forgets it. */
export function savePaymentMethod(method: WalletProvider): void {
  try {
    storage.set(LAST_METHOD_KEY, method)
  } catch {
    // Another one stands first the next time.
  }
}
