import { Refusal } from '../replies'
import { CHANNELS, type Channel, type FundsScope, type KeptPayment } from './payments'
import type { KeptProduction } from './production/kept-production'
import type { KeptPromotion, UnpaidPromotion } from './promotion/kept-promotion'
import type { KeptWithdrawal } from './withdrawals/kept-withdrawal'

/** Who takes payments: all wallets, one of them, the server's own test funds, or nobody. */
export const FUNDINGS = ['multi', ...CHANNELS, 'alipay_sandbox', 'sandbox', 'none'] as const

export interface PointPackage {
  packageId: string
  pointsGranted: number
  priceCnyMinor: number
}

/** A purchase of points. */
export interface KeptPointOrder {
  orderId: string
  orderNo: string
  ownerId: string
  /** The same key always means the same order. */
  key: string
  offer: PointPackage
  fundsScope: FundsScope
  createdAtMs: number
  state: 'created' | 'pending' | 'succeeded' | 'failed' | 'cancelled'
  /** The one that counts. Those before are closed. */
  payment?: KeptPayment
  /** The failed payment that it stands for. */
  failedPaymentId?: string
  /** The order that was made instead. */
  replacementOrderId?: string
  /** What the phone's own store calls it, if it was bought there. */
  storeProductId?: string
}

/** Money that somebody gives for a story to be filmed. */
export interface KeptSponsorship {
  orderId: string
  orderNo: string
  ownerId: string
  key: string
  /** The promo video that has moved them. */
  releaseId: string
  storyTitle: string
  createdAtMs: number
  channel: Channel | 'sandbox'
  payment: KeptPayment
  /** What the author's bill was lowered by. */
  usedMinor: number
  /** Only samples get further than paying. */
  fate?: {
    state?: 'unknown' | 'refund_review' | 'refunding'
    refundDueMinor?: number
    chargebackMinor?: number
  }
}

/** What the phone's own store knows of a purchase. */
export interface StoreTransaction {
  transactionId: string
  productId: string
  /** A token of ours that names the buyer, or one attempt of theirs. */
  userName: string
}

/** All that has to do with money. */
export interface Finance {
  funding: (typeof FUNDINGS)[number]
  /** Wallets that can't be used at the moment. */
  closedChannels: readonly Channel[]
  packages: readonly PointPackage[]
  /** An order of points stays "created" until its payment has ended. Otherwise it is "pending" while it is being paid. */
  keepsOrdersCreated: boolean
  /** The provider neither answers nor sends word of what was paid for points and productions in a wallet. */
  isProviderSilent: boolean
  orders: KeptPointOrder[]
  payments: KeptPayment[]
  sponsorships: KeptSponsorship[]
  productions: KeptProduction[]
  /** Grows when the prices of productions change. */
  pricingRevision: number
  promotions: KeptPromotion[]
  /** How promotions stand that wait for their payment. */
  unpaidPromotions: UnpaidPromotion
  withdrawals: KeptWithdrawal[]
  /** Whom the tokens name that were given for purchases in the phone's own store. */
  storeTokens: Map<string, { ownerId: string; isAttempt: boolean }>
  storeTransactions: StoreTransaction[]
  /** The keys of what people have contributed to a promo video: "ID RELEASE". */
  wants: Map<string, Set<string>>
}

export const PACKAGES: readonly PointPackage[] = [
  { packageId: 'points-3000', pointsGranted: 3000, priceCnyMinor: 26_800 },
  { packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 600 },
  { packageId: 'points-300', pointsGranted: 300, priceCnyMinor: 2800 },
  { packageId: 'points-1200', pointsGranted: 1200, priceCnyMinor: 10_800 },
]

export const orderNoOf = (kind: 'PT' | 'SP' | 'PD' | 'HP', atMs: number, count: number): string =>
  `${kind}${atMs}${String(count).padStart(5, '0')}`

export const fundsScopeOf = ({ funding }: Finance): FundsScope => (funding.endsWith('sandbox') ? 'sandbox' : 'real')

export const isOpen = ({ funding, closedChannels }: Finance, channel: Channel): boolean =>
  (funding === 'multi' || funding.startsWith(channel)) && !closedChannels.includes(channel)

/** Whether the provider keeps to itself what became of a payment. Asking it then fails. */
export function isSilentAbout(finance: Finance, payment: KeptPayment | undefined, isAsking: boolean): boolean {
  const isSilent = finance.isProviderSilent && payment?.state === 'pending' && payment.fundsScope === 'real'
  if (isSilent && isAsking) throw new Refusal(503, 'payment_provider_unavailable', '支付暂不可用')
  return isSilent
}

/** Refuses a way of paying that isn't offered now. */
export function requireChannel(finance: Finance, channel: Channel | 'sandbox', expectedFundsScope?: string): void {
  if (expectedFundsScope !== undefined && expectedFundsScope !== fundsScopeOf(finance)) {
    throw new Refusal(409, 'payment_environment_mismatch', '支付环境已切换')
  }
  if (channel === 'sandbox' ? finance.funding !== 'sandbox' : !isOpen(finance, channel)) {
    throw new Refusal(503, 'payment_provider_unavailable', '支付暂不可用')
  }
}

/** What may be paid now. */
export function describeCapability(finance: Finance) {
  const { funding } = finance
  const fundsScope = fundsScopeOf(finance)
  const channelOf = (provider: Channel, mode: string) => ({
    provider,
    mode,
    fundsScope,
    clientAction: `${provider}_app`,
    paymentEnabled: isOpen(finance, provider),
  })
  const common = { fundsScope, withdrawalEnabled: true, zeroRealFunds: fundsScope === 'sandbox' }
  const own = { mode: funding, provider: funding, clientAction: null, paymentEnabled: true, ...common }
  if (funding === 'none') return { ...own, paymentEnabled: false }
  if (funding === 'sandbox') return own
  if (funding !== 'multi')
    return { ...common, ...channelOf(funding === 'alipay_sandbox' ? 'alipay' : funding, funding) }
  const channels = CHANNELS.map((channel) => channelOf(channel, channel))
  return { ...own, paymentEnabled: channels.some(({ paymentEnabled }) => paymentEnabled), channels }
}
