import { isObjectRecord } from '@/lib/object-record'
import { parseJson } from '@/lib/parse-json'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { ApiClientError, type HeaderLookup } from './api-client-error'
import { raceWithTimeout } from './race-with-timeout'
import type { ApiRequestOptions, Channel, FetchInit, FetchReply, RequestFetcher } from './request-types'

export interface Transport {
  apiBaseUrl: string
  channel: Channel
  fetcher: RequestFetcher
  timeoutMs: number
}

export interface OutgoingRequest extends ApiRequestOptions {
  requestId: string
  accessToken?: string
}

export interface ServerReply {
  status: number
  isOk: boolean
  headers: HeaderLookup
  /** The parsed JSON, or the picture that was asked for. */
  body: unknown
}

const REQUEST_TEXTS = { timeout: 'Request timed out', aborted: 'Request aborted', failed: 'Network request failed' }

/** Sends one request, once. Throws an `ApiClientError` when no answer came; any status is an answer. */
export async function sendRequest(
  transport: Transport,
  path: string,
  sending: OutgoingRequest,
  texts = REQUEST_TEXTS,
): Promise<ServerReply> {
  const { requestId, signal, responseMode, timeoutMs = transport.timeoutMs } = sending
  const url = joinApiUrl(transport.apiBaseUrl, path)
  const sentAtMs = monotonicNowMs()
  try {
    const reply = await raceWithTimeout(
      (ownSignal) => transport.fetcher(url, buildInit(transport, { ...sending, timeoutMs }, ownSignal)),
      {
        timeoutMs,
        signal,
        timeoutError: new ApiClientError('timeout', texts.timeout, { requestId }),
        abortError: new ApiClientError('aborted', texts.aborted, { requestId }),
      },
    )
    const isOk = reply.status >= 200 && reply.status < 300
    const isPicture = responseMode === 'image' && isOk && contentTypeOf(reply) === 'image/jpeg'
    const text = isPicture ? '' : new TextDecoder().decode(reply.bytes)
    // A company's proxy, or a page that protects or replaces the server, answers "fine" in its place. Only the text tells: many
    // servers call an empty answer, or even JSON, "text/html".
    if (isOk && /^\s*</.test(text)) throw new Error('A web page came in place of an answer')
    const body = isPicture ? reply.bytes : parseJson(text)
    // Not every browser may read the header that tells the time, and it tells only the second.
    noteServerTime(toldTimeOf(envelopeData(body)) || toldTimeOf(body), sentAtMs)
    return { status: reply.status, isOk, headers: reply.headers, body }
  } catch (error) {
    if (error instanceof ApiClientError) throw error
    throw new ApiClientError('network_error', texts.failed, { requestId, cause: error })
  }
}

/** NaN where the server doesn't tell its time. Premieres tell it outside the envelope's `data`, too. */
function toldTimeOf(record: unknown): number {
  const { serverNow, serverTimeMs } = isObjectRecord(record) ? record : {}
  return typeof serverTimeMs === 'number' ? serverTimeMs : Date.parse(String(serverNow))
}

/** The `data` of the server's envelope. */
export function envelopeData(body: unknown): unknown {
  return isObjectRecord(body) ? body.data : undefined
}

export function joinApiUrl(base: string, path: string): string {
  return base.replace(/\/$/, '') + (path.startsWith('/') ? path : `/${path}`)
}

function buildInit({ channel }: Transport, sending: OutgoingRequest, signal: AbortSignal): FetchInit {
  const { method = 'GET', body, auth, timeoutMs, responseMode } = sending
  const ownCredentials = channel === 'web' ? 'include' : 'same-origin'
  return {
    method,
    headers: buildHeaders(sending),
    body,
    signal,
    credentials: sending.credentials ?? (auth === 'anonymous' ? 'omit' : ownCredentials),
    timeoutMs,
    mayBeKept: responseMode === 'image',
  }
}

function buildHeaders({ headers, body, requestId, accessToken }: OutgoingRequest): Record<string, string> {
  const all: Record<string, string> = { ...headers, 'X-Request-ID': requestId }
  if (accessToken) all.Authorization = `Bearer ${accessToken}`
  const hasContentType = Object.keys(all).some((name) => name.toLowerCase() === 'content-type')
  // A form brings a content type of its own, which names the border between its parts.
  if (typeof body === 'string' && !hasContentType) all['content-type'] = 'application/json'
  return all
}

function contentTypeOf({ headers }: FetchReply): string | undefined {
  return headers.get('Content-Type')?.split(';')[0]
}
