import * as v from 'valibot'
import { joinTexts, keptField, type KeptField } from '@/features/account/kept-words'
import { hasConsumerSession, offerSignIn } from '@/features/account/session-guard'
import { ageMs } from '@/platform/clock'

/** Enough for a second code and for reading a new agreement. */
const SIGN_IN_MS = 10 * 60_000

const newReviewSchema = v.object({
  /** Of five stars; null when none was chosen. */
  rating: v.nullable(v.number()),
  body: v.string(),
  /** When a guest has gone to sign in to publish it. Only there until its panel is closed, and not in older drafts. */
  signInAtMs: v.optional(v.number()),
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

/** For a guest who publishes. */
export function signInToPublish(draft: KeptField<NewReview>): Promise<void> {
  draft.value = { ...draft.value, signInAtMs: Date.now() }
  return offerSignIn('登录后可以发表剧评')
}

/**
 * For a page that loads: whether it shows the panel, since its writer has just signed in to publish. The page may load once more
 * before they can, as when a new agreement has to be confirmed first. Somebody who comes back later hasn't asked for the panel.
 */
export const opensAgain = (draft: KeptField<NewReview>): boolean =>
  hasConsumerSession() && ageMs(draft.value.signInAtMs ?? 0) < SIGN_IN_MS

/** For a writer who closes the panel: it doesn't open by itself any more. */
export function layAside(draft: KeptField<NewReview>): void {
  const { rating, body } = draft.value
  if (draft.value.signInAtMs) draft.value = { rating, body }
}

/** What its writer hears. An attempt from before may have arrived, with the stars that it had then. */
export function describePublishedReview({ rating }: NewReview, arrivedRating: number | null): string {
  if (arrivedRating === rating) return '剧评已发布'
  return arrivedRating === null ? '剧评此前已发布，没有评分' : `剧评此前已发布，评分是 ${arrivedRating} 星`
}
