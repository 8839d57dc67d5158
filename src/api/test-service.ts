/*
 * Plays the server for code that takes a fetcher: each request is recorded before the answer
 * function runs, so even one that fails or is aborted shows up in `sent`.
 */
import type { FetchInit, FetchReply, RequestFetcher } from './request-types'

/** A service for tests: it answers with what a function says and remembers what it was asked. */
export interface SentRequest extends FetchInit {
  path: string
}

export interface Answer {
  status?: number
  body?: unknown
  headers?: Record<string, string>
}

export function createTestService(answer: (request: SentRequest) => Answer | Promise<Answer>) {
  const sent: SentRequest[] = []
  const fetcher: RequestFetcher = async (url, init) => {
    const request = { ...init, path: url.replace(/^https?:\/\/[^/]+/, '') }
    sent.push(request)
    // The race lets an abort reject the request even when `answer` never settles.
    return toReply(await Promise.race([answer(request), whenAborted(init.signal)]))
  }
  return { fetcher, sent, sentTo: (path: string) => sent.filter((request) => request.path === path) }
}

function toReply({ status = 200, body, headers = {} }: Answer): FetchReply {
  const bytes = body instanceof Uint8Array ? body : new TextEncoder().encode(textOf(body))
  return { status, bytes, headers: new Headers(headers) }
}

function textOf(body: unknown): string {
  // A string goes out as it is, without JSON quotes; an undefined body, for which `JSON.stringify`
  // gives undefined, becomes empty.
  return typeof body === 'string' ? body : (JSON.stringify(body) ?? '')
}

function whenAborted(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(new Error('Aborted')), { once: true })
  })
}

export const refusalReply = (status: number, code: string): Answer => ({
  status,
  body: { error: { code, message: code } },
})
