/*
 * Serves two ways of supporting a promo video, a want and a paid sponsorship, along with the
 * user's own list of sponsorships. Calls on a video pass through ofVideo, which finds it by the
 * release id in the path; calls on an order hand the signed-in user's id to the lookup. Counting
 * and payment are left to the imported functions, while the list is cut into pages here.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { findWork } from '../catalogue/works'
import type { PromoVideo } from '../catalogue/work'
import type { Person } from '../people'
import { checked } from '../promo/checked'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Handler, type Routes } from '../router'
import { CHANNELS } from './payments'
import { contributeWant, describeWant } from './promo-wants'
import {
  describeSponsoring,
  describeSponsorship,
  listSponsorships,
  requireSponsorship,
  settleSponsorship,
  sponsor,
} from './sponsorships'

type VideoCall = Call & { account: Person; video: PromoVideo }

/**
 * Another kind of work gets the same 404 as an unknown id, so the handlers can rely on video being
 * a promo video.
 */
const ofVideo = (handler: Handler<VideoCall>): Handler =>
  signedIn((call) => {
    const video = findWork(call.world, decodeURIComponent(call.params.releaseId ?? ''))
    if (video?.kind !== 'promo_video') throw new Refusal(404, 'promo_support_unavailable')
    return handler({ ...call, video })
  })

const wishSchema = v.object({
  amountMinor: v.pipe(v.number(), v.safeInteger()),
  channel: v.picklist([...CHANNELS, 'sandbox']),
  expectedFundsScope: v.string(),
  idempotencyKey: nonEmpty,
})

const VIDEO = '/api/v1/promo-support/:releaseId'
const ORDERS = '/api/v1/promo-sponsorships'

export const promoSupportRoutes: Routes = {
  [`GET ${VIDEO}/want`]: ofVideo(({ world, account, video }) => success(describeWant(world, account.userId, video))),
  [`POST ${VIDEO}/want`]: ofVideo(({ world, account, video, body }) => {
    const { idempotencyKey } = checked(v.object({ idempotencyKey: nonEmpty }), body)
    return success(contributeWant(world, account.userId, video, idempotencyKey))
  }),
  [`GET ${VIDEO}/sponsorship`]: ofVideo(({ world, account, video }) =>
    success(describeSponsoring(world, account.userId, video)),
  ),
  [`POST ${VIDEO}/sponsorship`]: ofVideo(({ world, account, video, body }) =>
    success(describeSponsorship(sponsor(world, account.userId, video, checked(wishSchema, body)), true)),
  ),

  [`GET ${ORDERS}`]: signedIn(({ world, account, url }) => {
    const all = listSponsorships(world, account.userId)
    // A missing or unknown cursor gives -1 + 1 = 0 and starts from the top; a cursor found at
    // index 19 starts the page at 20.
    const start = all.findIndex(({ orderId }) => orderId === url.searchParams.get('before')) + 1
    const items = all.slice(start, start + Number(url.searchParams.get('limit') ?? 20))
    // With 45 sponsorships and the default limit, the page that starts at 40 holds 5 items; 45 <
    // 45 is false, so the cursor becomes null.
    const hasMore = start + items.length < all.length
    return success({
      items: items.map((one) => describeSponsorship(one)),
      nextCursor: hasMore ? items.at(-1)?.orderId : null,
    })
  }),
  [`GET ${ORDERS}/:orderId`]: signedIn(({ world, account, params }) =>
    success(describeSponsorship(requireSponsorship(world, account.userId, params.orderId))),
  ),
  [`POST ${ORDERS}/:orderId/reconcile`]: signedIn(({ world, account, params, url }) => {
    const order = settleSponsorship(requireSponsorship(world, account.userId, params.orderId), true)
    return success(describeSponsorship(order, url.searchParams.get('resume') === 'true'))
  }),
}
