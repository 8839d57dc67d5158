/*
 * Turns the server's reply about payments into a capability that the rest of the app can rely on,
 * and finds in it the channel of one wallet. A reply takes one of three forms: several channels, a
 * sandbox, or a single wallet. Each form has a decoder that gives null as soon as a rule is
 * broken, and the caller then falls back to the shared, frozen "unavailable" value.
 * paymentChannelOf later hides whether the channels came as a list or as the capability itself.
 */
import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { WALLET_PROVIDERS, WALLETS, type WalletProvider } from './wallets'

export type { WalletProvider } from './wallets'

/**
 * The literals tie the fields together, so a channel whose provider, clientAction, mode and
 * fundsScope don't belong to each other fails as a whole.
 */
const channelSchemaOf = (provider: WalletProvider, mode: ChannelMode, fundsScope: 'real' | 'sandbox') =>
  v.object({
    provider: v.literal(provider),
    clientAction: v.literal(`${provider}_app` as const),
    paymentEnabled: v.boolean(),
    fundsScope: v.literal(fundsScope),
    mode: v.literal(mode),
  })

type ChannelMode = WalletProvider | `${WalletProvider}_sandbox`
const channelSchema = v.union(
  WALLET_PROVIDERS.flatMap((provider) => [
    channelSchemaOf(provider, provider, 'real'),
    ...(WALLETS[provider].hasTestFunds ? [channelSchemaOf(provider, `${provider}_sandbox`, 'sandbox')] : []),
  ]),
)
export type PaymentChannelCapability = Readonly<v.InferOutput<typeof channelSchema>>
export const decodePaymentChannel = (value: unknown): PaymentChannelCapability | null =>
  decodeOrNull(channelSchema, value)

/** What the server allows for payments now. */
export interface PaymentProviderCapability {
  readonly mode: 'unavailable' | 'sandbox' | 'multi' | PaymentChannelCapability['mode']
  readonly provider: 'unavailable' | 'sandbox' | 'multi' | WalletProvider
  readonly paymentEnabled: boolean
  readonly fundsScope: 'real' | 'sandbox' | null
  readonly clientAction: PaymentChannelCapability['clientAction'] | null
  readonly withdrawalEnabled: boolean
  /** No real money can move. */
  readonly zeroRealFunds: boolean
  /** Only where the server offers several wallets: one for each, in the order of the table. */
  readonly channels?: readonly PaymentChannelCapability[]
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

/** A reply that breaks one rule allows no payment at all. Ways to pay that only newer versions know are left out. */
export function decodePaymentCapability(value: unknown): PaymentProviderCapability {
  if (!isObjectRecord(value)) return UNAVAILABLE_PAYMENT_CAPABILITY
  // The mere presence of `channels` decides the form: `channels: null` goes to decodeSeveral and
  // is refused there, and is never read as a single wallet.
  const capability = Object.hasOwn(value, 'channels')
    ? decodeSeveral(value)
    : value.paymentEnabled === true && (value.mode === 'sandbox' ? decodeSandbox(value) : decodeSingle(value))
  // `||` and not `??`, since a single or sandbox reply without paymentEnabled true yields false
  // here, not null.
  return capability || UNAVAILABLE_PAYMENT_CAPABILITY
}

function decodeSeveral(value: Wire): PaymentProviderCapability | null {
  const { channels, withdrawalEnabled, paymentEnabled, fundsScope, zeroRealFunds } = value
  if (!Array.isArray(channels) || typeof withdrawalEnabled !== 'boolean') return null
  if (typeof paymentEnabled !== 'boolean' || fundsScope !== 'real' || zeroRealFunds !== false) return null
  const known = channels.map(decodePaymentChannel)
  // Unknown channels have become null and match no wallet. Going through the table fixes the
  // order, and of two channels for the same wallet the first one counts.
  const wallets = WALLET_PROVIDERS.flatMap((provider) => known.find((channel) => channel?.provider === provider) ?? [])
  if (wallets.length === 0 || known.some((channel) => channel?.fundsScope === 'sandbox')) return null
  const described = channels.filter(isObjectRecord)
  // Counts unknown channels too, because the top of the reply sums up all that the server listed.
  // If the only enabled channel is an unknown one, the top has to say true, yet the result below
  // says false, as no wallet known here is enabled.
  const isAnyEnabled = described.some((channel) => channel.paymentEnabled === true)
  const several = { provider: 'multi', mode: 'multi', clientAction: null, paymentEnabled: isAnyEnabled }
  // An older form describes one of them at the top.
  const isTold = (value.mode === 'multi' ? [several] : described).some((top: Wire) =>
    ['provider', 'mode', 'clientAction', 'paymentEnabled'].every((name) => value[name] === top[name]),
  )
  if (!isTold) return null
  return {
    mode: 'multi',
    provider: 'multi',
    paymentEnabled: wallets.some((channel) => channel.paymentEnabled),
    fundsScope: 'real',
    clientAction: null,
    withdrawalEnabled,
    zeroRealFunds: false,
    channels: wallets,
  }
}

function decodeSandbox(value: Wire): PaymentProviderCapability | null {
  const { provider, fundsScope, clientAction, withdrawalEnabled, zeroRealFunds } = value
  if (withdrawalEnabled !== undefined && typeof withdrawalEnabled !== 'boolean') return null
  if (zeroRealFunds !== undefined && zeroRealFunds !== true) return null
  // Two forms pass. A bare one has none of these three keys, so `{ mode: 'sandbox',
  // paymentEnabled: true }` is enough and withdrawals count as off. Otherwise all three must have
  // their exact values and both flags must be there. A key that holds null still counts as
  // present.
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
  // zeroRealFunds has to agree with the funds: true for sandbox, false for real. A reply that
  // leaves it out is refused.
  const isWhole = typeof withdrawalEnabled === 'boolean' && zeroRealFunds === (value.fundsScope === 'sandbox')
  return channel && isWhole ? { ...channel, withdrawalEnabled, zeroRealFunds } : null
}

/** How one wallet can be used; null when it can't. */
export function paymentChannelOf(
  capability: PaymentProviderCapability,
  provider: WalletProvider,
): PaymentChannelCapability | null {
  const { channels } = capability
  // A listed channel is given even when its paymentEnabled is false, so callers look at that as
  // well. In sandbox mode the result is null for each wallet, since the provider there is
  // 'sandbox'.
  return channels ? (channels.find((one) => one.provider === provider) ?? null) : ownChannel(capability, provider)
}

function ownChannel(capability: PaymentProviderCapability, provider: WalletProvider): PaymentChannelCapability | null {
  // Decoding once more keeps only the channel's own fields and leaves out withdrawalEnabled and
  // zeroRealFunds.
  return capability.provider === provider ? decodePaymentChannel(capability) : null
}
