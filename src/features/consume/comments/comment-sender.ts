import * as v from 'valibot'
import { apiErrorCodeOf, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { createKeptWords, type KeptField, type Sending } from '@/features/account/kept-words'
import { decodeOrNull } from '@/lib/decode'
import { readUntil } from '@/lib/read-until'
import { ageMs } from '@/platform/clock'
import { commentFailure } from './comment-failures'
import { ownCommentsSchema } from './comment-records'
import { postComment, type NewComment, type PostCommentResult, type PostedComment } from './comment-service'

const LOOK_UP_TIMEOUT_MS = 6000
/** The server may cut its times to whole seconds. */
const ROUNDING_MS = 1000

const trySchema = v.object({ body: v.string(), sentAtMs: v.number() })
type Try = v.InferOutput<typeof trySchema>

/** Earlier versions of the app kept the last try apart from the words. */
const oldTries = createKeptWords('comment-attempt', trySchema)
/** The same text can be meant twice. */
const confirmedIds = new Set<string>()

function readLastTry(sending: Sending, { kind, releaseId, parentId }: NewComment): Try | undefined {
  const place = [kind, releaseId, parentId ?? ''].join(' ')
  const old = oldTries.read(place)
  oldTries.forget(place)
  return decodeOrNull(trySchema, sending.readTry()) ?? old
}

/** Undefined: not there. Throws when the server can't be asked. */
async function findArrived(
  { releaseId, parentId }: NewComment,
  { body, sentAtMs }: Try,
): Promise<PostedComment | undefined> {
  const client = getConsumerApiClient()
  const { data } = await client.request('/api/v1/comments/mine?limit=100', { timeoutMs: LOOK_UP_TIMEOUT_MS })
  const { asOf, items } = v.parse(ownCommentsSchema, data)
  // The server's clock may differ from the phone's, but time passes equally on both.
  const earliest = Date.parse(asOf) - ageMs(sentAtMs) - ROUNDING_MS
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

/**
 * Sends what stands in the draft so that it never arrives twice, and empties the draft. While it isn't known whether a comment has
 * arrived, the viewer's own comments tell: they are read at once, and again before the same text is sent another time, also with
 * other stars. What is given names the stars that have arrived.
 */
export async function sendComment(draft: KeptField<unknown>, comment: NewComment): Promise<PostCommentResult> {
  const { body } = comment
  const sending = draft.beginSending()
  const last = readLastTry(sending, comment)
  const earlier = last?.body === body ? last : undefined
  const present = earlier ?? { body, sentAtMs: Date.now() }
  // The app may be closed while a comment is on its way.
  sending.noteTry(present)
  const confirm = (posted: PostedComment): PostedComment => {
    sending.hasArrived()
    confirmedIds.add(posted.commentId)
    return posted
  }
  try {
    const arrived = earlier && (await findArrived(comment, earlier))
    if (arrived) return confirm(arrived)
  } catch (error) {
    // A server that never can tell must not keep the text from being sent for ever.
    if (apiErrorCodeOf(error) && !isRefusal(error)) return NOT_HEARD
  }
  const result = await postComment(comment)
  if (result.ok) return confirm({ ...result, rating: result.rating ?? comment.rating ?? null })
  if (!result.isUnheard) {
    // Other words may still be on their way from here.
    sending.noteTry(last)
    return result
  }
  try {
    const arrived = await readUntil(
      () => findArrived(comment, present),
      (found) => found !== undefined,
    )
    return arrived ? confirm(arrived) : result
  } catch {
    return NOT_HEARD
  }
}

const NOT_HEARD = commentFailure('unknown', '还不知道评论有没有发出，请重试', true)
