/*
 * Takes sponsorships for promo videos from the first question to the receipt. describeSponsoring
 * says whether a user may give, sponsor checks that again and opens the order with its payment,
 * and describeSponsorship turns an order into an answer. There is no timer: orders are settled
 * whenever they are read, so an unpaid one lapses at the next look. The state shown is worked out
 * by stateOf from the payment and the fate, and is not stored on its own.
 */
import { randomUUID } from 'node:crypto'
import { ownerIdOf, requireWork } from '../catalogue/works'
import type { PromoVideo } from '../catalogue/work'
import { Refusal } from '../replies'
import type { World } from '../world'
import { fundsScopeOf, isOpen, orderNoOf, type KeptSponsorship } from './finance'
import { clientActionOf, closePayment, hearOfPayment, openPayment, payAtProvider } from './payments'
import { CLOSED_VIDEOS } from './promo-wants'

const AMOUNTS_MINOR = [600, 1800, 6600, 16_800]
const PAYABLE_MS = 15 * 60_000
/**
 * Only used to work out refundedAt: paid on the 1st at 00:00 gives the 4th at 02:00.
 */
const REFUND_TAKES_MS = 74 * 3_600_000

const REASONS = new Map([
  ['promo-whale', 'full'],
  ['promo-moon', 'production_paid'],
  ...CLOSED_VIDEOS.map((releaseId) => [releaseId, 'expired'] as const),
])

/**
 * Changes the payment in place. The age check looks at time alone, so closePayment is also called
 * for payments that were settled long ago.
 */
export function settleSponsorship(sponsorship: KeptSponsorship, isAsking = false): KeptSponsorship {
  const { payment } = sponsorship
  if (Date.now() >= payment.createdAtMs + PAYABLE_MS) closePayment(payment)
  else hearOfPayment(payment, isAsking)
  return sponsorship
}

/**
 * What fate says comes first. A cancelled payment shows as failed, so an order that ran out of
 * time no longer blocks a new one.
 */
const stateOf = ({ payment, fate }: KeptSponsorship) =>
  fate?.state ??
  {
    pending: 'pending',
    succeeded: 'paid',
    refunded: 'refunded',
    failed: 'failed',
    cancelled: 'failed',
    chargeback: 'chargeback',
  }[payment.state]

const ownSponsorships = ({ finance }: World, userId: string): KeptSponsorship[] =>
  finance.sponsorships.filter(({ ownerId }) => ownerId === userId).map((one) => settleSponsorship(one))

/** An order that has failed stands in nobody's way. */
export function describeSponsoring(world: World, userId: string, video: PromoVideo) {
  const story = requireWork(world, video.storyId)
  // The orders are settled before they are filtered, so one that has just run out of time is
  // already left out.
  const living = ownSponsorships(world, userId).filter((one) => stateOf(one) !== 'failed')
  const own = living.find(({ releaseId }) => releaseId === video.releaseId)
  // Looks at orders for all videos, so one open order holds up the next wherever it is.
  const hasOpen = living.some((one) => stateOf(one) === 'pending')
  const hasSponsored = own !== undefined && stateOf(own) !== 'pending'
  // The first reason that holds is given, so a sponsor with another order open still reads
  // already_sponsored here. The map has to stay last: it gives undefined when nothing is in the
  // way, which becomes 'available' below, while a false would pass through.
  const reason =
    (ownerIdOf(story) === userId && 'owner') ||
    (hasSponsored && 'already_sponsored') ||
    (hasOpen && 'pending') ||
    REASONS.get(video.releaseId)
  return {
    canSponsor: !reason,
    reason: reason ?? 'available',
    amountsMinor: AMOUNTS_MINOR,
    maxPeople: 20,
    storyTitle: story.title,
    hasSponsored,
    myOrderId: own?.orderId ?? null,
  }
}

export interface SponsorWish {
  amountMinor: number
  channel: KeptSponsorship['channel']
  expectedFundsScope: string
  idempotencyKey: string
}

/** One key, one order, and only one that is still open. */
export function sponsor(world: World, userId: string, video: PromoVideo, wish: SponsorWish): KeptSponsorship {
  const { finance } = world
  const { amountMinor, channel, expectedFundsScope, idempotencyKey: key } = wish
  // Comes before every check, because a repeated request would otherwise be refused as pending on
  // account of its own order.
  const known = finance.sponsorships.find((one) => one.ownerId === userId && one.key === key)
  if (known) return settleSponsorship(known)
  const { canSponsor, reason, storyTitle } = describeSponsoring(world, userId, video)
  if (!canSponsor) throw new Refusal(409, `sponsorship_${reason}`)
  if (!AMOUNTS_MINOR.includes(amountMinor)) throw new Refusal(422, 'sponsorship_amount_invalid')
  const fundsScope = fundsScopeOf(finance)
  // Nobody who expects to play with test money is charged real money, or the other way round.
  if (expectedFundsScope !== fundsScope) throw new Refusal(409, 'payment_environment_mismatch')
  const isTest = channel === 'sandbox'
  // The sandbox channel needs sandbox funding; any other channel has to be open.
  if (isTest ? finance.funding !== 'sandbox' : !isOpen(finance, channel)) {
    throw new Refusal(503, 'payment_provider_unavailable')
  }
  const orderId = randomUUID()
  const payable = { ownerId: userId, payableType: 'sponsorship', payableId: orderId } as const
  // The payment of a test order goes by wechat, while the order itself keeps sandbox as its
  // channel.
  const payment = openPayment({ ...payable, channel: isTest ? 'wechat' : channel, fundsScope, amountMinor })
  const createdAtMs = Date.now()
  // Uses the length before the order is added, so the first order on an empty list gets 0.
  const orderNo = orderNoOf('SP', createdAtMs, finance.sponsorships.length)
  const { releaseId } = video
  const order = {
    orderId,
    orderNo,
    ownerId: userId,
    key,
    releaseId,
    storyTitle,
    createdAtMs,
    channel,
    payment,
    usedMinor: 0,
  }
  // A test order is paid at once, and settling it below with isAsking set lets the sponsor see
  // that in the same answer.
  if (isTest) payAtProvider(payment, true)
  finance.sponsorships.push(order)
  // The order and this list share one payment object, so paying it here settles the order too.
  finance.payments.push(payment)
  return settleSponsorship(order, isTest)
}

export function requireSponsorship(world: World, userId: string, orderId = ''): KeptSponsorship {
  // Searches only the user's own orders, so another person's id gives the same 404 as an unknown
  // one.
  const found = ownSponsorships(world, userId).find((one) => one.orderId === decodeURIComponent(orderId))
  if (!found) throw new Refusal(404, 'sponsorship_not_found')
  return found
}

/** With `isPayable` it brings what a wallet needs to pay it now. */
export function describeSponsorship(sponsorship: KeptSponsorship, isPayable = false) {
  const { orderId, orderNo, storyTitle, createdAtMs, channel, payment, usedMinor, fate } = sponsorship
  const { amountMinor, refundedMinor, fundsScope, paidAtMs } = payment
  // Also decides whether the answer offers to resume: only a pending order does, and clientAction
  // is added only if isPayable is set as well.
  const state = stateOf(sponsorship)
  return {
    orderId,
    orderNo,
    storyTitle,
    amountMinor,
    state,
    refundedMinor,
    channel,
    createdAt: new Date(createdAtMs).toISOString(),
    paidAt: paidAtMs === undefined ? null : new Date(paidAtMs).toISOString(),
    refundedAt: refundedMinor > 0 && paidAtMs !== undefined ? new Date(paidAtMs + REFUND_TAKES_MS).toISOString() : null,
    payment: { channel, fundsScope },
    usedMinor,
    refundDueMinor: fate?.refundDueMinor ?? 0,
    chargebackMinor: fate?.chargebackMinor ?? 0,
    ...(state === 'pending' && { canResume: true, ...(isPayable && { clientAction: clientActionOf(payment) }) }),
  }
}

export const listSponsorships = (world: World, userId: string): KeptSponsorship[] =>
  ownSponsorships(world, userId).reverse()
