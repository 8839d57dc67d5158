/*
 * Builds an `ApiClientError` from a status, headers and a body that may have any shape. Each part
 * of the body is checked before it is used, so a malformed one leads to defaults and not to an
 * exception. The code is chosen from the server's own code first, then from the status, then from
 * the range of the status.
 */
import { isObjectRecord } from '@/lib/object-record'
import {
  ApiClientError,
  SERVER_CODE_TABLE,
  type ApiErrorCode,
  type FieldError,
  type HeaderLookup,
} from './api-client-error'

export interface FailedResponse {
  status: number
  headers: HeaderLookup
  /** The parsed body, of any shape. */
  body: unknown
}

/** Turns a response outside 200 to 299 into the error that its caller gets. */
export function mapFailedResponse({ status, headers, body }: FailedResponse, requestId: string): ApiClientError {
  // With an empty object in place of a missing error, the checks below simply find nothing.
  const error = isObjectRecord(body) && isObjectRecord(body.error) ? body.error : {}
  const serverCode = typeof error.code === 'string' ? error.code : undefined
  const message = typeof error.message === 'string' ? error.message : `Request failed with status ${status}`
  return new ApiClientError(codeOf(serverCode, status), message, {
    status,
    requestId,
    serverCode,
    fieldErrors: Array.isArray(error.fieldErrors) ? error.fieldErrors.filter(isFieldError) : [],
    details: status === 409 ? conflictingOrder(error.details) : undefined,
    responseHeaders: headers,
  })
}

const CODE_OF_STATUS: Readonly<Record<number, ApiErrorCode>> = {
  401: 'unauthorized',
  403: 'forbidden',
  404: 'not_found',
  409: 'conflict',
  429: 'rate_limited',
}

function codeOf(serverCode: string | undefined, status: number): ApiErrorCode {
  // Only own keys count: a plain lookup of "constructor" would find what every object inherits.
  const known = serverCode !== undefined && Object.hasOwn(SERVER_CODE_TABLE, serverCode)
  const code = known ? SERVER_CODE_TABLE[serverCode] : CODE_OF_STATUS[status]
  // 422 without a known code ends as "validation_error", 503 as "unknown_error".
  return code ?? (status >= 400 && status < 500 ? 'validation_error' : 'unknown_error')
}

function isFieldError(entry: unknown): entry is FieldError {
  return isObjectRecord(entry) && typeof entry.field === 'string'
}

function conflictingOrder(details: unknown): { orderId: string } | undefined {
  const orderId = isObjectRecord(details) ? details.orderId : undefined
  // A new object with the id alone, so other details don't reach the caller. The id itself is not
  // trimmed.
  return typeof orderId === 'string' && orderId.trim() ? { orderId } : undefined
}
