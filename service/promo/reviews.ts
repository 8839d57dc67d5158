/*
 * Shows the pictures that a story proposes and takes its creator's answers to them. Reading also
 * moves things on: describeReviews replaces pictures that were sent back long enough ago before it
 * describes them. findReview matches against those fresh descriptions, so an outdated candidate is
 * not found, and takeEvent stores an answer only on a match.
 */
import * as v from 'valibot'
import { decodePromoPendingEvent, type PromoEvent, type PromoItem } from '@/features/promo/creations/creation-record'
import { hashOf } from '../creation/stories/story-world'
import { Refusal } from '../replies'
import { decoded } from './checked'
import { mediumOf } from './pictures/pictures'
import { picturesOf } from './pictures/themes'
import { now, type Production, type PromoWorld } from './promo-world'
import type { Review } from './review-record'

const REDRAWN_MS = 8000

const pictureOf = ({ thing, number }: Review): string => {
  const pictures = picturesOf(thing.theme)
  // The number wraps around the theme's pictures, but the suffix keeps counting: with three
  // pictures, number 4 gives the second one, ending in '.review-4'.
  return `${pictures[number % pictures.length]}.review-${number}`
}

function describeReview(review: Review): PromoItem {
  const { thing, number, answer } = review
  const { requirementId, kind, definition } = thing
  const medium = mediumOf(pictureOf(review))
  return {
    item_ref: `item-${requirementId}`,
    package_ref: `package-${requirementId}-${number}`,
    subject_digest: hashOf([definition, medium]),
    state: answer?.action ?? 'waiting',
    subject: { kind, subject_ref: requirementId, definition, media: [{ ...medium, role: 'main' }] },
  }
}

export function describeReviews(promos: PromoWorld, { reviews }: Production): PromoItem[] {
  for (const review of reviews) {
    const { answer } = review
    // Feedback given at 10,000 ms is shown as such until 18,000; the first look from then on
    // brings the next picture, waiting for an answer. An accepted one stays.
    if (answer?.action !== 'feedback' || now(promos) < answer.atMs + REDRAWN_MS) continue
    Object.assign(review, { number: review.number + 1, answer: undefined })
  }
  return reviews.map(describeReview)
}

const namedSchema = v.object({ item_ref: v.string(), package_ref: v.string(), subject_digest: v.string() })

/** The very candidate that somebody has seen. */
export function findReview(promos: PromoWorld, production: Production, named: unknown) {
  const order = v.safeParse(namedSchema, named)
  if (!order.success) return undefined
  const { item_ref, package_ref, subject_digest } = order.output
  // Descriptions keep the order of the reviews, so the index fits both. Without a match it is -1,
  // which yields undefined.
  const index = describeReviews(promos, production).findIndex(
    (item) => item.item_ref === item_ref && item.package_ref === package_ref && item.subject_digest === subject_digest,
  )
  const review = production.reviews[index]
  return review && { review, picture: pictureOf(review) }
}

/** Each event counts once. */
export function takeEvent(promos: PromoWorld, production: Production, sent: unknown): void {
  const event: PromoEvent = decoded(decodePromoPendingEvent, sent)
  // A repeat must end here, because its candidate now has an answer and would be refused below.
  // The key is stored only after success, so a refused event can be sent again.
  if (production.events.has(event.operation_key)) return
  const found = findReview(promos, production, event)
  if (event.action === 'abandoned' || !found || found.review.answer) {
    throw new Refusal(409, 'promo_review_candidate_changed')
  }
  found.review.answer = { action: event.action, atMs: now(promos) }
  production.events.add(event.operation_key)
  production.draft = { ...production.draft, comment: '', pending: null }
}
