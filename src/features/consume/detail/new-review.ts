import * as v from 'valibot'
import { joinTexts, keptField, type KeptField } from '@/features/account/kept-words'
import { offerSignIn } from '@/features/account/session-guard'

const newReviewSchema = v.object({
  /** Of five stars; null when none was chosen. */
  rating: v.nullable(v.number()),
  body: v.string(),
  /** Its writer was a guest, and has gone to sign in to publish it. Older drafts don't say. */
  isSigningIn: v.optional(v.boolean()),
})

/** What somebody has written about a drama. */
export type NewReview = v.InferOutput<typeof newReviewSchema>

export const NO_REVIEW: NewReview = { rating: null, body: '' }

const joinReviews = (before: NewReview, typed: NewReview): NewReview => ({
  ...typed,
  rating: typed.rating ?? before.rating,
  body: joinTexts(before.body, typed.body),
})

/** It waits for its writer until it is published, and is the same on all pages. */
export const reviewDraft = (releaseId: () => string) =>
  keptField('review', newReviewSchema, NO_REVIEW, releaseId, joinReviews)

/** For a guest who publishes. The page that opens after the sign-in asks `endSignIn`, and shows the panel again. */
export function signInToPublish(draft: KeptField<NewReview>): Promise<void> {
  draft.value = { ...draft.value, isSigningIn: true }
  return offerSignIn('登录后可以发表剧评')
}

/** Tells once whether the writer has gone to sign in. Call it also when they close the panel: then it stays closed. */
export function endSignIn(draft: KeptField<NewReview>): boolean {
  const { isSigningIn = false, ...review } = draft.value
  if (isSigningIn) draft.value = review
  return isSigningIn
}

/** What its writer hears. An attempt from before may have arrived, with the stars that it had then. */
export function describePublishedReview({ rating }: NewReview, arrivedRating: number | null): string {
  if (arrivedRating === rating) return '剧评已发布'
  return arrivedRating === null ? '剧评此前已发布，没有评分' : `剧评此前已发布，评分是 ${arrivedRating} 星`
}
