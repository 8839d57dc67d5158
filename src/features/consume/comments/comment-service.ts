/*
 * Reads pages of comments and posts new ones, and turns expected failures into results instead of
 * throwing. Both calls first check their input against a schema and return an 'invalid' failure
 * without a request when it doesn't fit. What comes back is checked as well: a page by its schema,
 * a receipt by hand. Posting also tells whether the outcome is unknown, which sendComment needs to
 * decide whether to look for the comment.
 */
import * as v from 'valibot'
import { isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isWrittenBy, onPersonBlocked, type BlockedPerson } from '@/features/support/blocked-people'
import { filledTrimmed } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { commentFailure, postingFailure, readingFailure, type CommentFailure } from './comment-failures'
import { COMMENT_KIND_NAMES, COMMENT_KINDS, type CommentKind } from './comment-kinds'
import { commentsPageSchema, MAX_CURSOR_LENGTH, type CommentsPage } from './comment-records'

const COMMENTS = '/api/v1/comments'

export interface ListCommentsOptions {
  /**
   * A whole number from 1 to 100; 20 when left out.
   */
  limit?: number
  /**
   * Null or left out for the first page. A blank one is refused, not taken for the first page.
   */
  cursor?: string | null
  kind?: CommentKind
  /** Leaves out replies. */
  rootOnly?: boolean
  /** Only the replies to this comment. */
  threadRootId?: string
  /** Only this comment, after the one that its thread began with. */
  focusCommentId?: string
}

export type ListCommentsResult = { ok: true; data: CommentsPage } | CommentFailure

export interface NewComment {
  releaseId: string
  /**
   * 1 to 500 characters after trimming, counted as JavaScript's string length, so many emoji count
   * as two or more.
   */
  body: string
  kind: CommentKind
  /**
   * A whole number from 1 to 5, and only for a kind that is rated.
   */
  rating?: number | null
  /** The comment that this one answers. */
  parentId?: string | null
}

export interface PostedComment {
  ok: true
  commentId: string
  /** "visible", or anything else while others can't see it yet. */
  state: string
  /**
   * Null when the receipt names no valid rating; sendComment then fills in the one that was sent.
   */
  rating: number | null
}

/** With `isUnheard` the comment may have arrived. */
export type PostCommentResult = PostedComment | (CommentFailure & { isUnheard?: boolean })

/**
 * Gives one message for every way to fail, be it a missing value, a wrong type or only spaces.
 */
const required = (message: string) => v.message(filledTrimmed, message)

const kindSchema = v.picklist(COMMENT_KIND_NAMES, '评论类型不合法')

// Both say what is wrong with a request before anything is sent, in the order of their fields.
const listSchema = v.object({
  releaseId: required('缺少作品标识'),
  limit: v.message(
    v.optional(v.pipe(v.number(), v.safeInteger(), v.minValue(1), v.maxValue(100)), 20),
    '评论分页大小不合法',
  ),
  cursor: v.message(v.nullish(v.pipe(v.string(), v.regex(/\S/), v.maxLength(MAX_CURSOR_LENGTH))), '评论游标不合法'),
  kind: v.optional(kindSchema),
})

/**
 * The check across kind and rating comes after the fields, so a rating of 0 on an unrated kind is
 * reported as out of range first.
 */
const postSchema = v.pipe(
  v.object({
    releaseId: required('缺少作品标识'),
    body: v.pipe(required('评论内容不能为空'), v.maxLength(500, '评论内容过长')),
    parentId: v.nullish(required('缺少回复评论标识')),
    rating: v.message(
      v.nullish(v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(5))),
      '评分必须是 1 到 5 的整数',
    ),
    kind: kindSchema,
  }),
  v.check(({ kind, rating }) => COMMENT_KINDS[kind].isRated || rating == null, '普通评论不能携带评分'),
)

export async function listComments(releaseId: string, options: ListCommentsOptions = {}): Promise<ListCommentsResult> {
  // The schema drops the options it doesn't name, which is why `rootOnly`, `threadRootId` and
  // `focusCommentId` are taken from `options` unchecked further down.
  const wanted = v.safeParse(listSchema, { releaseId, ...options }, { abortEarly: true })
  if (!wanted.success) return commentFailure('invalid', wanted.issues[0].message)
  const path = withQuery(COMMENTS, {
    release_id: wanted.output.releaseId,
    limit: wanted.output.limit,
    cursor: wanted.output.cursor,
    kind: wanted.output.kind,
    root_only: options.rootOnly,
    thread_root_id: options.threadRootId,
    focus_comment_id: options.focusCommentId,
  })
  const blocked: BlockedPerson[] = []
  // Has to start before the request: somebody blocked while it is under way would otherwise still
  // show up with the answer.
  const stopFollowingBlocks = onPersonBlocked((person) => blocked.push(person))
  try {
    const { data } = await getConsumerApiClient().request(path)
    const page = v.safeParse(commentsPageSchema, data, { abortEarly: true })
    if (!page.success) return commentFailure('invalid', page.issues[0].message)
    return { ok: true, data: withoutBlocked(page.output, blocked, Boolean(options.focusCommentId)) }
  } catch (error) {
    return readingFailure(error)
  } finally {
    // Runs on every way out, also after a refused page or an error, so that no listener stays
    // behind.
    stopFollowingBlocks()
  }
}

/** Who was blocked while the server answered may still be in its answer. A comment isn't found without its thread. */
function withoutBlocked(page: CommentsPage, blocked: readonly BlockedPerson[], isOneThread: boolean): CommentsPage {
  const left = page.items.filter((comment) => !blocked.some((person) => isWrittenBy(person, comment)))
  // Only what this page loses is taken off the total: 2 of 20 gone from a total of 45 leaves 43.
  // Blocked people's comments on other pages aren't known here.
  const gone = page.items.length - left.length
  if (gone === 0) return page
  // With `focusCommentId` the page is a thread's first comment and the one asked for. If either is
  // gone the rest is no use, and the empty list makes the locator say that the comment can't be
  // seen.
  return { ...page, items: isOneThread ? [] : left, total: Math.max(0, page.total - gone) }
}

/** Sends once. */
export async function postComment(comment: NewComment): Promise<PostCommentResult> {
  const wanted = v.safeParse(postSchema, comment, { abortEarly: true })
  if (!wanted.success) return commentFailure('invalid', wanted.issues[0].message)
  const { releaseId, body, kind, rating, parentId } = wanted.output
  // An absent rating or parent is left out rather than sent as null.
  const content = {
    release_id: releaseId,
    body,
    kind,
    ...(rating != null && { rating }),
    ...(parentId != null && { parent_id: parentId }),
  }
  try {
    const { data } = await getConsumerApiClient().request(COMMENTS, { method: 'POST', body: JSON.stringify(content) })
    return readReceipt(data)
  } catch (error) {
    // True when the request may have reached the server although no clear answer came. sendComment
    // then looks for the comment, and otherwise takes the failure as final.
    return { ...postingFailure(error), isUnheard: isOutcomeUnknown(error) }
  }
}

/**
 * An id and a state, both non-empty, are the least that proves a comment was stored. Anything less
 * counts as unheard and not as refused, because the server did answer the request without an
 * error.
 */
function readReceipt(data: unknown): PostCommentResult {
  const { commentId, state, rating } = isObjectRecord(data) ? data : {}
  if (typeof commentId !== 'string' || typeof state !== 'string' || !commentId || !state) {
    return { ...commentFailure('unknown', '评论结果缺少服务端确认', true), isUnheard: true }
  }
  // A bad rating doesn't spoil the receipt: 4.5 or '5' becomes null and the comment still counts
  // as posted.
  return { ok: true, commentId, state, rating: isRating(rating) ? rating : null }
}

const isRating = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 5
