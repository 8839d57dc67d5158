/*
 * Decodes what the server sends about comments, and derives the types from the same schemas so
 * that the two can't drift apart. A page must first be an object with an items array; then its
 * fields are checked, and each comment passes through commentItemSchema. Fields a comment needs
 * fail the page, the others fall back to an empty value.
 */
import * as v from 'valibot'
import { filled, flagOrFalse, instant, lenientOrNull } from '@/lib/decode'
import { httpUrlOrNull } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'

const MALFORMED = '评论数据格式不合法'
const BAD_PAGE = '评论分页元数据不合法'
const BAD_STATISTICS = '剧评统计数据不合法'
const BAD_COMMENT = '评论数据不完整'

/**
 * Measured before trimming, so blanks around a cursor count too. A cursor of blanks alone fails,
 * while null is allowed.
 */
export const MAX_CURSOR_LENGTH = 512

/** Counts come as numbers and as texts. */
const count = v.pipe(v.union([v.number(), v.string(), v.null()]), v.transform(Number), v.safeInteger(), v.minValue(0))
/**
 * Whole stars or null. Unlike a count it may not come as text, and 0 or 4.5 fails the comment.
 */
const rating = v.nullable(v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(5)))
/**
 * From 0 to the given most, both included, fractions too. A missing value becomes null.
 */
const share = (most: number) => v.optional(v.nullable(v.pipe(v.number(), v.minValue(0), v.maxValue(most))), null)

// What a comment can do without never costs the comment.
const textOrNull = lenientOrNull(filled)

const commentFields = {
  commentId: filled,
  releaseId: filled,
  parentId: textOrNull,
  kind: filled,
  body: filled,
  authorLabel: filled,
  createdAt: instant,
  rating,
  authorUserId: textOrNull,
  authorAvatarUrl: textOrNull,
  isOwn: flagOrFalse,
  isWorkAuthor: flagOrFalse,
  isFriend: flagOrFalse,
  replyCount: v.fallback(v.optional(count, 0), 0),
  replyToLabel: textOrNull,
}

/** Ids that tell who a viewer is must never reach other viewers. */
const PRIVATE_KEYS = ['actorId', 'userId', 'viewerId']

/**
 * The private keys must be looked for before v.object, which drops keys it does not know: after it
 * an actorId would pass unnoticed.
 */
export const commentItemSchema = v.pipe(
  v.custom<v.InferInput<v.ObjectSchema<typeof commentFields, undefined>>>(
    (value) => isObjectRecord(value) && !PRIVATE_KEYS.some((key) => key in value),
  ),
  v.object(commentFields),
  v.transform((comment) => {
    // Without an author id the picture and both marks go as well, even when the server sent them.
    const isKnown = comment.authorUserId !== null
    return {
      ...comment,
      authorAvatarUrl: isKnown ? httpUrlOrNull(comment.authorAvatarUrl) : null,
      isWorkAuthor: isKnown && comment.isWorkAuthor,
      isFriend: isKnown && comment.isFriend,
    }
  }),
)

/**
 * The counts have to be there, though null becomes 0 because Number(null) is 0. The two shares may
 * be missing.
 */
const statisticsSchema = v.object({
  averageRating: share(5),
  ratingCount: count,
  recommendPct: share(100),
  reviewCount: count,
})

// In the order in which they are checked.
const pageFields = {
  nextCursor: v.message(
    v.nullable(v.pipe(v.string(), v.maxLength(MAX_CURSOR_LENGTH), v.trim(), v.minLength(1))),
    BAD_PAGE,
  ),
  asOf: v.message(instant, BAD_PAGE),
  total: v.message(count, BAD_PAGE),
  reviewStats: v.message(v.optional(v.nullable(statisticsSchema), null), BAD_STATISTICS),
  items: v.message(
    v.pipe(
      v.array(commentItemSchema),
      v.check((items) => new Set(items.map(({ commentId }) => commentId)).size === items.length),
    ),
    BAD_COMMENT,
  ),
}

/** One bad comment fails the page: nobody could tell what is missing in it. */
export const commentsPageSchema = v.pipe(
  v.custom<v.InferInput<v.ObjectSchema<typeof pageFields, undefined>>>(
    (value) => isObjectRecord(value) && Array.isArray(value.items),
    MALFORMED,
  ),
  v.object(pageFields, BAD_PAGE),
)

/**
 * The output types describe values after decoding: a replyCount sent as "3" is the number 3 here.
 */
export type CommentItem = v.InferOutput<typeof commentItemSchema>
export type CommentStatistics = v.InferOutput<typeof statisticsSchema>
export type CommentsPage = v.InferOutput<typeof commentsPageSchema>

/** Somebody's own comments: only what is needed to recognise one. */
export const ownCommentsSchema = v.object({
  asOf: v.string(),
  items: v.array(
    v.object({
      commentId: v.string(),
      releaseId: v.string(),
      state: v.string(),
      createdAt: v.string(),
      body: v.nullish(v.string()),
      parentId: v.nullish(v.string()),
      rating: v.nullish(v.number()),
    }),
  ),
})
