import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { trimmedOr } from '@/lib/text-values'

/** Stops work that nobody wants any more. It is no failure. */
export class PromoUploadFenceError extends Error {
  override readonly name = 'PromoUploadFenceError'
  constructor(message: 'promo_upload_owner_changed' | 'promo_upload_cancelled') {
    super(message)
  }
}

/** One word for a failure: the server's own code before all others. */
export function promoUploadErrorCode(error: unknown, otherwise = 'promo_upload_failed'): string {
  const { serverCode, code, status } = failureFacts(error)
  const told = trimmedOr(serverCode) || trimmedOr(code)
  if (told) return told
  if (typeof status === 'number') return `http_${status}`
  return (error instanceof Error && error.message.trim()) || otherwise
}

const names = (error: unknown, words: RegExp): boolean => words.test(promoUploadErrorCode(error))

/** The bytes of a part may get through at another try. */
export function isRetryableRangeError(error: unknown): boolean {
  const { status } = failureFacts(error)
  if (status !== undefined) return status >= 500
  return names(error, /network|timeout|tempor|offline|^native_media_upload_failed$|^native_http_unavailable$/i)
}

/** The server may have done it although there was no answer, or may do it at another try. */
export function isRetryableControlPlaneError(error: unknown): boolean {
  if (failureFacts(error).status !== undefined) return isWorthRetrying(error)
  return names(error, /network|timeout|offline|response_lost|connection|aborted/i)
}

/** What is gone already needn't be taken away. */
export const isGone = (error: unknown): boolean => [404, 410].includes(failureFacts(error).status ?? 0)
