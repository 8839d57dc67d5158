/*
 * Asks the server for the poster and the report of a premiere and records that a poster was
 * shared. Each call trims its ids, answers a blank one without a request, and checks that the
 * reply belongs to what was asked. Whatever is thrown on the way becomes a failure with a kind, so
 * callers look at `ok` and need no catch. The exports at the end share one adapter over the
 * consumer client.
 */
import { apiErrorCodeOf, failureFacts, type ApiErrorCode } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { RequestClient } from '@/api/request-client'
import { decodeOrNull } from '@/lib/decode'
import type { Failure, Result } from '@/lib/result'
import { premierePath } from '../wire-rules'
import {
  decodePostEventPoster,
  decodePostEventReport,
  posterShareReceiptSchema,
  type PosterResult,
  type PosterShareReceipt,
  type ReportResult,
} from './post-event-records'

/** `network`: no answer, or none in time. */
export type PostEventFailureKind = 'invalid' | 'decode' | 'network' | ApiErrorCode
type PostEventAnswer<Data> = Result<Data, PostEventFailureKind>

interface PostEventRequest {
  premiereId: string
  signal?: AbortSignal
}

/**
 * These codes all become the one kind `network`.
 */
const NO_ANSWER: readonly ApiErrorCode[] = ['network_error', 'timeout', 'aborted']
/**
 * For these statuses the kind follows the status, whatever error code came along.
 */
const ACCESS_KINDS: Readonly<Record<number, PostEventFailureKind>> = {
  401: 'unauthorized',
  403: 'forbidden',
  404: 'not_found',
}

const failure = (kind: PostEventFailureKind, message: string): Failure<PostEventFailureKind> => ({
  ok: false,
  kind,
  message,
})

/**
 * The status decides first, then the error code, and `network` is left for the rest. So 403 is
 * `forbidden` with any code, a `timeout` without a status is `network`, and so is an error with
 * neither. The status is passed on when there is one, and left out instead of being set to
 * undefined.
 */
function toPostEventFailure(error: unknown, fallback: string): Failure<PostEventFailureKind> {
  const { status } = failureFacts(error)
  const code = apiErrorCodeOf(error)
  // An error with an empty message gets the fallback too.
  const message = (error instanceof Error && error.message) || fallback
  const access = status === undefined ? undefined : ACCESS_KINDS[status]
  const kind = access ?? (code && !NO_ANSWER.includes(code) ? code : 'network')
  return { ...failure(kind, message), ...(status !== undefined && { status }) }
}

/** What there is after a premiere. Nothing is kept between the calls. */
export function createPostEventHttpAdapter(request: RequestClient['request']) {
  async function fetchResource<Data>(
    { premiereId, signal }: PostEventRequest,
    path: string,
    decode: (body: unknown, wantedId: string) => Data | null,
  ): Promise<PostEventAnswer<Data>> {
    // Error messages leave out the query: `poster?assetUrlFormat=path` gives
    // `poster_decode_failed`.
    const name = path.replace(/\?.*/, '')
    const wantedId = premiereId.trim()
    if (!wantedId) return failure('invalid', 'premiere_id_required')
    try {
      // Decoding happens inside the try, so an error thrown there also becomes a failure. The
      // decoder gets the trimmed id, the same one as in the path, to compare with the body.
      const result = decode((await request(premierePath(wantedId, path), { signal })).data, wantedId)
      return result ? { ok: true, data: result } : failure('decode', `${name}_decode_failed`)
    } catch (error) {
      return toPostEventFailure(error, `${name}_fetch_failed`)
    }
  }

  return {
    fetchPoster: (order: PostEventRequest): Promise<PostEventAnswer<PosterResult>> =>
      fetchResource(order, 'poster?assetUrlFormat=path', decodePostEventPoster),

    fetchReport: (order: PostEventRequest): Promise<PostEventAnswer<ReportResult>> =>
      fetchResource(order, 'report', decodePostEventReport),

    /** Tells that somebody has passed their poster on. The same event counts once. */
    async sharePoster(order: {
      premiereId: string
      clientEventId: string
    }): Promise<PostEventAnswer<PosterShareReceipt>> {
      // The receipt is compared with these exact values, so the trimmed ones have to be sent.
      const [premiereId, clientEventId] = [order.premiereId.trim(), order.clientEventId.trim()]
      if (!premiereId || !clientEventId) return failure('invalid', 'share_params_required')
      try {
        // The receipt schema accepts only this same channel.
        const body = JSON.stringify({ clientEventId, channel: 'native_share' })
        const headers = { 'Content-Type': 'application/json' }
        const options = { method: 'POST', headers, body }
        const { data } = await request(premierePath(premiereId, 'poster-share-events'), options)
        const receipt = decodeOrNull(posterShareReceiptSchema, data)
        // A receipt that could not be decoded is null and fails here as well. One for another
        // premiere or another event does not confirm this share.
        const isOwn = receipt?.premiereId === premiereId && receipt.clientEventId === clientEventId
        return isOwn ? { ok: true, data: receipt } : failure('decode', 'share_receipt_decode_failed')
      } catch (error) {
        return toPostEventFailure(error, 'share_request_failed')
      }
    },
  }
}

/**
 * The client is looked up at each request, not once when the module loads.
 */
const adapter = createPostEventHttpAdapter((path, options) => getConsumerApiClient().request(path, options))

export const fetchPostEventPoster = adapter.fetchPoster
export const fetchPostEventReport = adapter.fetchReport
export const recordPostEventPosterShare = adapter.sharePoster
