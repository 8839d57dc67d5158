import * as v from 'valibot'
import { joinTexts, keptField } from '@/features/account/kept-words'

const newReviewSchema = v.object({
  /** Of five stars; null when none was chosen. */
  rating: v.nullable(v.number()),
  body: v.string(),
})

/** What somebody has written about a drama. */
export type NewReview = v.InferOutput<typeof newReviewSchema>

/** What a guest is asked who publishes one. */
export const SIGN_IN_TO_REVIEW = '登录后可以发表剧评'

export const NO_REVIEW: NewReview = { rating: null, body: '' }

const joinReviews = (before: NewReview, typed: NewReview): NewReview => ({
  rating: typed.rating ?? before.rating,
  body: joinTexts(before.body, typed.body),
})

/** It waits for its writer until it is published, and is the same on all pages. */
export const reviewDraft = (releaseId: () => string) =>
  keptField('review', newReviewSchema, NO_REVIEW, releaseId, joinReviews)

/** What its writer hears. An attempt from before may have arrived, with the stars that it had then. */
export function describePublishedReview({ rating }: NewReview, arrivedRating: number | null): string {
  if (arrivedRating === rating) return '剧评已发布'
  return arrivedRating === null ? '剧评此前已发布，没有评分' : `剧评此前已发布，评分是 ${arrivedRating} 星`
}
