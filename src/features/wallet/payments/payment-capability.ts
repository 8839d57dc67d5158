import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

export type WalletProvider = 'alipay' | 'wechat'

/** Test funds exist only at Alipay, under a mode of their own. */
const channelSchema = v.union([
  v.object({
    provider: v.literal('alipay'),
    clientAction: v.literal('alipay_app'),
    paymentEnabled: v.boolean(),
    fundsScope: v.literal('real'),
    mode: v.literal('alipay'),
  }),
  v.object({
    provider: v.literal('alipay'),
    clientAction: v.literal('alipay_app'),
    paymentEnabled: v.boolean(),
    fundsScope: v.literal('sandbox'),
    mode: v.literal('alipay_sandbox'),
  }),
  v.object({
    provider: v.literal('wechat'),
    clientAction: v.literal('wechat_app'),
    paymentEnabled: v.boolean(),
    fundsScope: v.literal('real'),
    mode: v.literal('wechat'),
  }),
])
export type PaymentChannelCapability = Readonly<v.InferOutput<typeof channelSchema>>
export const decodePaymentChannel = (value: unknown): PaymentChannelCapability | null =>
  decodeOrNull(channelSchema, value)

/** What the server allows for payments now. */
export interface PaymentProviderCapability {
  readonly mode: 'unavailable' | 'sandbox' | 'multi' | PaymentChannelCapability['mode']
  readonly provider: 'unavailable' | 'sandbox' | 'multi' | WalletProvider
  readonly paymentEnabled: boolean
  readonly fundsScope: 'real' | 'sandbox' | null
  readonly clientAction: 'alipay_app' | 'wechat_app' | null
  readonly withdrawalEnabled: boolean
  /** No real money can move. */
  readonly zeroRealFunds: boolean
  /** Only with both wallets: Alipay, then WeChat. */
  readonly channels?: readonly [PaymentChannelCapability, PaymentChannelCapability]
}

export const UNAVAILABLE_PAYMENT_CAPABILITY: PaymentProviderCapability = Object.freeze({
  mode: 'unavailable',
  provider: 'unavailable',
  paymentEnabled: false,
  fundsScope: null,
  clientAction: null,
  withdrawalEnabled: false,
  zeroRealFunds: true,
})

type Wire = Readonly<Record<string, unknown>>

/** A reply that breaks one rule allows no payment at all. */
export function decodePaymentCapability(value: unknown): PaymentProviderCapability {
  if (!isObjectRecord(value)) return UNAVAILABLE_PAYMENT_CAPABILITY
  const capability = Object.hasOwn(value, 'channels')
    ? decodeBoth(value)
    : value.paymentEnabled === true && (value.mode === 'sandbox' ? decodeSandbox(value) : decodeSingle(value))
  return capability || UNAVAILABLE_PAYMENT_CAPABILITY
}

function decodeBoth(value: Wire): PaymentProviderCapability | null {
  const { channels, withdrawalEnabled, paymentEnabled, fundsScope, zeroRealFunds } = value
  if (!Array.isArray(channels) || channels.length !== 2 || typeof withdrawalEnabled !== 'boolean') return null
  if (typeof paymentEnabled !== 'boolean' || fundsScope !== 'real' || zeroRealFunds !== false) return null
  const known = channels.map(decodePaymentChannel)
  const alipay = known.find((channel) => channel?.provider === 'alipay')
  const wechat = known.find((channel) => channel?.provider === 'wechat')
  if (!alipay || !wechat || alipay.fundsScope !== 'real') return null
  const isEnabled = alipay.paymentEnabled || wechat.paymentEnabled
  // An older form describes the first of them at the top.
  const top =
    value.mode === 'multi'
      ? { provider: 'multi', mode: 'multi', clientAction: null, paymentEnabled: isEnabled }
      : { ...alipay, fundsScope: undefined }
  const isTold = (['provider', 'mode', 'clientAction', 'paymentEnabled'] as const).every(
    (name) => value[name] === top[name],
  )
  if (!isTold) return null
  return {
    mode: 'multi',
    provider: 'multi',
    paymentEnabled: isEnabled,
    fundsScope: 'real',
    clientAction: null,
    withdrawalEnabled,
    zeroRealFunds: false,
    channels: [alipay, wechat],
  }
}

function decodeSandbox(value: Wire): PaymentProviderCapability | null {
  const { provider, fundsScope, clientAction, withdrawalEnabled, zeroRealFunds } = value
  if (withdrawalEnabled !== undefined && typeof withdrawalEnabled !== 'boolean') return null
  if (zeroRealFunds !== undefined && zeroRealFunds !== true) return null
  const isBare = !['provider', 'fundsScope', 'clientAction'].some((name) => Object.hasOwn(value, name))
  const isSandbox = provider === 'sandbox' && fundsScope === 'sandbox' && clientAction === null
  if (!isBare && !(isSandbox && withdrawalEnabled !== undefined && zeroRealFunds === true)) return null
  return {
    mode: 'sandbox',
    provider: 'sandbox',
    paymentEnabled: true,
    fundsScope: 'sandbox',
    clientAction: null,
    withdrawalEnabled: withdrawalEnabled === true,
    zeroRealFunds: true,
  }
}

function decodeSingle(value: Wire): PaymentProviderCapability | null {
  const channel = decodePaymentChannel(value)
  const { withdrawalEnabled, zeroRealFunds } = value
  const isWhole = typeof withdrawalEnabled === 'boolean' && zeroRealFunds === (value.fundsScope === 'sandbox')
  return channel && isWhole ? { ...channel, withdrawalEnabled, zeroRealFunds } : null
}

/** How one wallet can be used; null when it can't. */
export function paymentChannelOf(
  capability: PaymentProviderCapability,
  provider: WalletProvider,
): PaymentChannelCapability | null {
  const { channels } = capability
  return channels ? (channels.find((one) => one.provider === provider) ?? null) : ownChannel(capability, provider)
}

function ownChannel(capability: PaymentProviderCapability, provider: WalletProvider): PaymentChannelCapability | null {
  return capability.provider === provider ? decodePaymentChannel(capability) : null
}
