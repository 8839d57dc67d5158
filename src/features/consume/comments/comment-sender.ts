import * as v from 'valibot'
import { apiErrorCodeOf, failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { createKeptWords } from '@/features/account/kept-words'
import { commentFailure } from './comment-failures'
import { ownCommentsSchema } from './comment-records'
import { noteLastComment } from './last-comment'
import { postComment, type NewComment, type PostCommentResult, type PostedComment } from './comment-service'

const LOOK_UP_TIMEOUT_MS = 6000
/** The server may cut its times to whole seconds. */
const ROUNDING_MS = 1000

/** Nobody knows yet whether it has arrived. It outlives the app, which may be closed while a comment is on its way. */
const attemptSchema = v.object({
  releaseId: v.string(),
  body: v.string(),
  parentId: v.nullish(v.string()),
  sentAtMs: v.number(),
})
type Attempt = v.InferOutput<typeof attemptSchema>

/** One for each place where a comment can stand. */
const attempts = createKeptWords('comment-attempt', attemptSchema)
const placeOf = ({ kind, releaseId, parentId }: NewComment): string => [kind, releaseId, parentId ?? ''].join(' ')

/**
 * Sends comments so that none arrives twice. While it isn't known whether one has arrived, the viewer's own comments tell:
 * they are read at once, and again before the same text is sent another time, also with other stars. What is given names the
 * stars that have arrived.
 */
export function createCommentSender(): (comment: NewComment) => Promise<PostCommentResult> {
  const confirmedIds = new Set<string>()

  /** Undefined: not there. Throws when the server can't be asked. */
  async function findArrived({ releaseId, body, parentId, sentAtMs }: Attempt): Promise<PostedComment | undefined> {
    const client = getConsumerApiClient()
    const { data } = await client.request('/api/v1/comments/mine?limit=100', { timeoutMs: LOOK_UP_TIMEOUT_MS })
    const { asOf, items } = v.parse(ownCommentsSchema, data)
    // The server's clock may differ from the phone's, but time passes equally on both.
    const earliest = Date.parse(asOf) - (Date.now() - sentAtMs) - ROUNDING_MS
    const arrived = items.find(
      (own) =>
        own.releaseId === releaseId.trim() &&
        own.body?.trim() === body.trim() &&
        (own.parentId || null) === (parentId || null) &&
        Date.parse(own.createdAt) >= earliest &&
        !confirmedIds.has(own.commentId),
    )
    return arrived && { ok: true, commentId: arrived.commentId, state: arrived.state, rating: arrived.rating ?? null }
  }

  return async (comment) => {
    const { releaseId, body, parentId } = comment
    const place = placeOf(comment)
    const last = attempts.read(place)
    const earlier = last?.body === body ? last : undefined
    const attempt = earlier ?? { releaseId, body, parentId, sentAtMs: Date.now() }
    attempts.keep(attempt, place)
    const forgetAttempt = attempts.beginSending(place)
    const confirm = (posted: PostedComment): PostedComment => {
      forgetAttempt()
      noteLastComment(comment, posted)
      confirmedIds.add(posted.commentId)
      return posted
    }
    try {
      const arrived = earlier && (await findArrived(earlier))
      if (arrived) return confirm(arrived)
    } catch (error) {
      // A server that answers, but can't tell, must not keep the text from being sent for ever.
      if (!hasAnswered(error)) return NOT_HEARD
    }
    const result = await postComment(comment)
    if (result.ok) return confirm({ ...result, rating: result.rating ?? comment.rating ?? null })
    if (!result.isUnheard) {
      if (!earlier) forgetAttempt()
      return result
    }
    try {
      const arrived = await findArrived(attempt)
      return arrived ? confirm(arrived) : result
    } catch {
      return NOT_HEARD
    }
  }
}

const NOT_HEARD = commentFailure('unknown', '还不知道评论有没有发出，请重试', true)

const hasAnswered = (error: unknown): boolean =>
  apiErrorCodeOf(error) === undefined || failureFacts(error).status !== undefined
