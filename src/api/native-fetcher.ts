/*
 * Adapts the platform's HTTP call to the fetcher interface, with the signal turned into an abort
 * call.
 */
import { sendHttp } from '@/platform/http'
import type { RequestFetcher } from './request-types'

/** Sends through the platform's HTTP call. */
export function createNativeFetcher(send = sendHttp): RequestFetcher {
  return async (url, { signal, ...request }) => {
    const call = send({ url, ...request })
    // An aborted signal fires no further event, so the listener below would miss it.
    if (signal.aborted) call.abort()
    signal.addEventListener('abort', call.abort, { once: true })
    const { status, headers, bytes } = await call.response
    return { status, bytes, headers: new Headers(headers) }
  }
}
