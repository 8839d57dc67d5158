import { sendHttp } from '@/platform/http'
import type { HeaderLookup } from './api-client-error'
import type { RequestFetcher } from './request-types'

/** Sends through the platform's HTTP call. An abort is answered at once, without waiting for the platform. */
export function createNativeFetcher(send = sendHttp): RequestFetcher {
  return (url, { signal, ...request }) =>
    new Promise((resolve, reject) => {
      if (signal.aborted) return reject(abortError())
      const call = send({ url, ...request })
      const stop = (): void => {
        reject(abortError())
        call.abort()
      }
      signal.addEventListener('abort', stop, { once: true })
      call.response
        .then(({ status, headers, bytes }) => resolve({ status, bytes, headers: lookUp(headers) }), reject)
        .finally(() => signal.removeEventListener('abort', stop))
    })
}

function abortError(): Error {
  return Object.assign(new Error('Aborted'), { name: 'AbortError' })
}

function lookUp(headers: Record<string, string>): HeaderLookup {
  const values = new Map(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))
  return { get: (name) => values.get(name.toLowerCase()) ?? null }
}
