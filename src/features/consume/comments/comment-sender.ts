import * as v from 'valibot'
import { apiErrorCodeOf, failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { commentFailure } from './comment-failures'
import { noteLastComment } from './last-comment'
import { postComment, type NewComment, type PostCommentResult, type PostedComment } from './comment-service'

const LOOK_UP_TIMEOUT_MS = 6000
/** The server may cut its times to whole seconds. */
const ROUNDING_MS = 1000

interface Attempt extends NewComment {
  sentAtMs: number
  session: number
}

/** Only what is needed to recognise a comment. */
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

/**
 * Sends comments so that none arrives twice. While it isn't known whether one has arrived, the viewer's own comments tell:
 * they are read at once, and again before the same text is sent another time, also with other stars. What is given names the
 * stars that have arrived.
 */
export function createCommentSender(): (comment: NewComment) => Promise<PostCommentResult> {
  let unconfirmed: Attempt | undefined
  const confirmedIds = new Set<string>()

  function confirm(comment: NewComment, posted: PostedComment): PostedComment {
    noteLastComment(comment, posted)
    unconfirmed = undefined
    confirmedIds.add(posted.commentId)
    return posted
  }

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
    const attempt = { ...comment, sentAtMs: Date.now(), session: getAccountState().getSessionGeneration() }
    const earlier = unconfirmed && isSame(unconfirmed, attempt) ? unconfirmed : undefined
    try {
      const arrived = earlier && (await findArrived(earlier))
      if (arrived) return confirm(comment, arrived)
    } catch (error) {
      // A server that answers, but can't tell, must not keep the text from being sent for ever.
      if (!hasAnswered(error)) return NOT_HEARD
    }
    const result = await postComment(comment)
    if (result.ok) return confirm(comment, { ...result, rating: result.rating ?? comment.rating ?? null })
    if (!result.isUnheard) return result
    unconfirmed = earlier ?? attempt
    try {
      const arrived = await findArrived(unconfirmed)
      return arrived ? confirm(comment, arrived) : result
    } catch {
      return NOT_HEARD
    }
  }
}

const NOT_HEARD = commentFailure('unknown', '还不知道评论有没有发出，请重试', true)

const hasAnswered = (error: unknown): boolean =>
  apiErrorCodeOf(error) === undefined || failureFacts(error).status !== undefined

const isSame = (one: Attempt, other: Attempt): boolean =>
  one.session === other.session &&
  one.releaseId === other.releaseId &&
  one.body === other.body &&
  one.parentId === other.parentId
