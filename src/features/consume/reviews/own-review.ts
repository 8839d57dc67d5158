/*
 * Fetches the viewer's own reviews and picks the latest visible one of a single drama. The answer
 * passes from the request to `readOwnReview`, which filters and checks item by item. One bad item
 * that concerns this drama fails the whole answer, whereas finding no review is a success with
 * null.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { filled, instant } from '@/lib/decode'
import { httpUrlOrNull } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { commentFailure, readingFailure, type CommentFailure } from '../comments/comment-failures'

/** What the viewer has said of a drama. */
export interface OwnReview {
  commentId: string
  releaseId: string
  body: string
  rating: number | null
  createdAt: string
  authorAvatarUrl: string | null
}

const MALFORMED = '我的剧评数据格式不合法'
const INCOMPLETE = '我的剧评数据不完整'
/** Ids that tell who a viewer is must never come with a comment. */
const PRIVATE_KEYS = ['actorId', 'userId', 'viewerId']

/**
 * A missing or null rating becomes null, but one outside 1 to 5, or a fraction, fails the item.
 */
const reviewSchema = v.object({
  commentId: filled,
  releaseId: filled,
  body: filled,
  rating: v.optional(v.nullable(v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(5))), null),
  createdAt: instant,
  authorAvatarUrl: v.pipe(v.optional(v.unknown(), null), v.transform(httpUrlOrNull)),
})

/** The viewer's latest review of one drama that others can see, if there is any. */
export async function fetchOwnReview(
  releaseId: string,
): Promise<{ ok: true; data: OwnReview | null } | CommentFailure> {
  try {
    const path = withQuery('/api/v1/comments/mine', { limit: 100, category: 'review' })
    return readOwnReview((await getConsumerApiClient().request(path)).data, releaseId)
  } catch (error) {
    return readingFailure(error)
  }
}

function readOwnReview(data: unknown, releaseId: string): { ok: true; data: OwnReview | null } | CommentFailure {
  const items: unknown = isObjectRecord(data) ? data.items : undefined
  if (!Array.isArray(items)) return commentFailure('invalid', MALFORMED)
  let latest: OwnReview | null = null
  for (const item of items as unknown[]) {
    // Comes before the filter below, so a private key in any item, even one of another drama,
    // refuses the answer.
    if (!isObjectRecord(item) || PRIVATE_KEYS.some((key) => key in item)) return commentFailure('invalid', INCOMPLETE)
    const { kind, state } = item
    // Skipped before the schema runs: a hidden review may have a null body, which would otherwise
    // fail everything.
    if (item.releaseId !== releaseId || kind !== 'drama_review' || state !== 'visible') continue
    const review = v.safeParse(reviewSchema, item)
    if (!review.success) return commentFailure('invalid', INCOMPLETE)
    const { output } = review
    // Compares instants, since the texts may have different offsets. With equal times the later
    // item in the list wins.
    if (!latest || Date.parse(output.createdAt) >= Date.parse(latest.createdAt)) latest = output
  }
  return { ok: true, data: latest }
}
