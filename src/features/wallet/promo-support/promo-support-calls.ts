import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decode } from '@/lib/decode'
import { createUuid } from '@/platform/random'
import { askProvider } from '../payments/ask-provider'
import type { WalletProvider } from '../payments/wallets'
import { sponsorshipOrderSchema, type SponsorshipOrder } from './sponsorship-order'

/** How often people have wished for the story behind a promo video. */
const wantSchema = v.looseObject({
  viewerCount: v.number(),
  limit: v.number(),
  totalCount: v.number(),
  canContribute: v.boolean(),
  deadline: v.nullish(v.string()),
  /** Only in the answer to a wish: it was counted. */
  contributed: v.nullish(v.boolean()),
})
export type PromoWantStatus = Readonly<v.InferOutput<typeof wantSchema>>

/** Whether this viewer may sponsor the story, and with how much. */
const sponsorshipSchema = v.looseObject({
  canSponsor: v.boolean(),
  reason: v.nullish(v.string()),
  amountsMinor: v.array(v.number()),
  maxPeople: v.number(),
  storyTitle: v.nullish(v.string()),
  hasSponsored: v.nullish(v.boolean()),
  myOrderId: v.nullish(v.string()),
})
export type PromoSponsorshipStatus = Readonly<v.InferOutput<typeof sponsorshipSchema>>

/** What was asked for, to be sent again unchanged until the server has answered. */
export interface PromoSponsorAttempt {
  readonly amountMinor: number
  readonly channel: WalletProvider | 'sandbox'
  readonly expectedFundsScope: 'real' | 'sandbox'
  readonly idempotencyKey: string
}

/** Names a wish or an order, so that the server counts it once. */
export const newPromoRequestId = createUuid

/** Throws, as do all calls below. */
export async function promoSupportRequest(path: string, method: 'GET' | 'POST', body?: object): Promise<unknown> {
  const { data } = await getConsumerApiClient().request(path, { method, body: body && JSON.stringify(body) })
  if (data === undefined || data === null) throw new Error('empty_promo_support_result')
  return data
}

const supportPath = (releaseId: string, kind: 'want' | 'sponsorship'): string =>
  `/api/v1/promo-support/${encodeURIComponent(releaseId)}/${kind}`

export const fetchPromoWant = async (releaseId: string): Promise<PromoWantStatus> =>
  decode(wantSchema, await promoSupportRequest(supportPath(releaseId, 'want'), 'GET'))

export const contributePromoWant = async (releaseId: string, idempotencyKey: string): Promise<PromoWantStatus> =>
  decode(wantSchema, await promoSupportRequest(supportPath(releaseId, 'want'), 'POST', { idempotencyKey }))

export const fetchPromoSponsorship = async (releaseId: string): Promise<PromoSponsorshipStatus> =>
  decode(sponsorshipSchema, await promoSupportRequest(supportPath(releaseId, 'sponsorship'), 'GET'))

const MISMATCH = 'sponsorship_order_mismatch'

export async function createPromoSponsorshipOrder(
  releaseId: string,
  attempt: PromoSponsorAttempt,
): Promise<SponsorshipOrder> {
  const reply = await promoSupportRequest(supportPath(releaseId, 'sponsorship'), 'POST', attempt)
  const order = decode(sponsorshipOrderSchema, reply)
  if (!order.orderId || order.amountMinor !== attempt.amountMinor) throw new Error(MISMATCH)
  return order
}

/** Has the server ask the provider what became of the payment. To resume it brings what a wallet needs to go on. */
export async function reconcileSponsorshipOrder(orderId: string, resume = false): Promise<SponsorshipOrder> {
  const path = `/api/v1/promo-sponsorships/${encodeURIComponent(orderId)}`
  const reply = resume ? promoSupportRequest(`${path}/reconcile?resume=true`, 'POST') : askProvider(path)
  const order = decode(sponsorshipOrderSchema, await reply)
  if (order.orderId !== orderId) throw new Error(MISMATCH)
  return order
}

/** Why a video takes no wishes and no money, for good. */
const UNSUPPORTED_TEXTS = new Map([
  ['promo_story_unbound', '该宣发视频暂无关联故事'],
  ['promo_support_unavailable', '该宣发视频暂不可参与互动'],
])

export const promoSupportErrorText = (error: unknown, fallback: string): string =>
  UNSUPPORTED_TEXTS.get(failureFacts(error).serverCode ?? '') ?? fallback
