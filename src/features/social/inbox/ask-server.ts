/*
 * Sends a request and turns what comes of it into a result, so callers need not catch a failed
 * request.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-types'
import type { Decoded } from './inbox-pages'
import { inboxFailure, mapInboxError, type InboxResult } from './inbox-result'

/** One request. `decode` decides whether its answer counts; one that doesn't leaves the outcome open. */
export async function ask<T>(
  path: string,
  request: ApiRequestOptions,
  decode: (data: unknown) => Decoded<T>,
  fallback: string,
  mapError = mapInboxError,
): Promise<InboxResult<T>> {
  try {
    const { data } = await getConsumerApiClient().request(path, request)
    const decoded = decode(data)
    // The server did answer, so the request may have taken effect. The outcome is unknown and may
    // be tried again.
    return decoded.ok ? decoded : inboxFailure('unknown', decoded.reason, true)
  } catch (error) {
    // An error thrown by `decode` ends up here too.
    return mapError(error, fallback)
  }
}
export const post = (body?: object): ApiRequestOptions => ({
  method: 'POST',
  ...(body && { body: JSON.stringify(body) }),
})
export const checked = <T>(data: T | null, reason: string): Decoded<T> =>
  data === null ? { ok: false, reason } : { ok: true, data }
