import type { RequestFetcher } from './request-types'

export interface FetchOwner {
  /** Throws when the session or the service that the fetch belongs to has been replaced. */
  assertCurrent(): void
  /** One abort call for each fetch under way. */
  fetchesUnderWay: Set<() => void>
}

/** Lets no request of a replaced session out, and no answer to one in. */
export function createOwnedFetcher(fetcher: RequestFetcher, owner: FetchOwner): RequestFetcher {
  return async (url, init) => {
    owner.assertCurrent()
    const controller = new AbortController()
    const abort = (): void => controller.abort()
    if (init.signal.aborted) abort()
    init.signal.addEventListener('abort', abort, { once: true })
    owner.fetchesUnderWay.add(abort)
    try {
      const reply = await fetcher(url, { ...init, signal: controller.signal })
      owner.assertCurrent()
      return reply
    } finally {
      owner.fetchesUnderWay.delete(abort)
      init.signal.removeEventListener('abort', abort)
    }
  }
}
