import { monotonicNowMs, noteAnswerDate } from './clock'

export interface HttpRequest {
  url: string
  method?: string
  headers?: Record<string, string>
  body?: BodyInit
  /** Counted over the whole answer, its body included. */
  timeoutMs?: number
  credentials?: RequestCredentials
  /** Browsers may keep the answer, and ask each time whether it still holds. */
  mayBeKept?: boolean
}

export interface HttpResponse {
  status: number
  /** Names in lower case. */
  headers: Record<string, string>
  bytes: Uint8Array<ArrayBuffer>
}

export interface HttpCall {
  /** Any status is an answer; only transport trouble, the time-out and an abort reject. */
  response: Promise<HttpResponse>
  abort(): void
}

const DEFAULT_TIMEOUT_MS = 60_000

export function sendHttp(request: HttpRequest): HttpCall {
  const controller = new AbortController()
  const { timeoutMs = DEFAULT_TIMEOUT_MS } = request
  const timer = setTimeout(() => controller.abort(new Error('Request timed out')), timeoutMs)
  return {
    response: receive(request, controller.signal).finally(() => clearTimeout(timer)),
    abort: () => controller.abort(),
  }
}

async function receive(request: HttpRequest, signal: AbortSignal): Promise<HttpResponse> {
  const { url, method = 'GET', headers, body, credentials, mayBeKept } = request
  const sentAtMs = monotonicNowMs()
  // Browsers would keep a 410 for good, though what was gone may be there again, and chats and sums on a shared computer. An upload
  // stays as it is: its store may keep the header that "no-store" adds.
  const cache = method === 'GET' ? (mayBeKept ? 'no-cache' : 'no-store') : undefined
  const response = await fetch(url, { method, headers, body, credentials, signal, cache })
  noteAnswerDate(response.headers, sentAtMs)
  return {
    status: response.status,
    headers: Object.fromEntries(response.headers),
    bytes: new Uint8Array(await response.arrayBuffer()),
  }
}
