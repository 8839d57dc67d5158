/*
 * Reads sponsorships from the server, either a page of 20 from a cursor on or a single one by its
 * id, and decodes each reply before anybody sees it.
 */
import * as v from 'valibot'
import { decode, lenientOrNull, nonEmpty, readableEntries } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { promoSupportRequest } from '../../promo-support/promo-support-calls'
import { sponsorshipOrderSchema, type SponsorshipOrder } from '../../promo-support/sponsorship-order'

const ORDERS = '/api/v1/promo-sponsorships'
const PAGE_SIZE = 20

const pageSchema = v.object({
  items: readableEntries(sponsorshipOrderSchema),
  nextCursor: lenientOrNull(nonEmpty),
})
export type SponsorshipPage = Readonly<v.InferOutput<typeof pageSchema>>

/** What somebody has given for stories. Both calls throw as the request does. */
export async function fetchSponsorshipPage(before: string | null): Promise<SponsorshipPage> {
  return decode(pageSchema, await promoSupportRequest(withQuery(ORDERS, { limit: PAGE_SIZE, before }), 'GET'))
}

export async function fetchSponsorshipOrder(orderId: string): Promise<SponsorshipOrder> {
  // Encoded, so that an id with a slash or question mark in it can't change the path.
  const reply = await promoSupportRequest(`${ORDERS}/${encodeURIComponent(orderId)}`, 'GET')
  const order = decode(sponsorshipOrderSchema, reply)
  // A reply about another order counts as a failure, so the page never shows one sponsorship under
  // the id of another.
  if (order.orderId !== orderId) throw new Error('sponsorship_order_mismatch')
  return order
}
