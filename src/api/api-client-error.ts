import { isObjectRecord } from '@/lib/object-record'

export type ApiErrorCode =
  | 'unauthorized'
  | 'forbidden'
  | 'not_found'
  | 'conflict'
  | 'rate_limited'
  | 'validation_error'
  | 'unknown_error'
  | 'refresh_replay_detected'
  | 'refresh_token_expired'
  | 'refresh_failed'
  | 'timeout'
  | 'aborted'
  | 'network_error'

/** Response headers, found by name in any letter case. */
export interface HeaderLookup {
  get(name: string): string | null
}

/** What else the server says of the field travels along. */
export interface FieldError {
  field: string
  message?: string
}

export interface ApiErrorOptions {
  /** Status of the response that failed; absent when the client itself gave up. */
  status?: number
  requestId?: string
  /** The server's own code, as it was sent. */
  serverCode?: string
  fieldErrors?: readonly FieldError[]
  /** The order that already exists, when the server answers a purchase with a conflict. */
  details?: { orderId: string }
  responseHeaders?: HeaderLookup
  cause?: unknown
}

/** What every failed server call throws. */
export class ApiClientError extends Error {
  override readonly name = 'ApiClientError'
  readonly status?: number
  readonly requestId?: string
  readonly serverCode?: string
  readonly fieldErrors: readonly FieldError[]
  readonly details?: { orderId: string }
  readonly responseHeaders?: HeaderLookup

  constructor(
    readonly code: ApiErrorCode,
    message: string,
    options: ApiErrorOptions = {},
  ) {
    super(message, { cause: options.cause })
    this.status = options.status
    this.requestId = options.requestId
    this.serverCode = options.serverCode
    this.fieldErrors = options.fieldErrors ?? []
    this.details = options.details
    this.responseHeaders = options.responseHeaders
  }
}

/** For code that refuses something itself. Whoever catches it reads it with `failureFacts`, as all failures. */
export const refuseCall = (...facts: ConstructorParameters<typeof ApiClientError>): Error =>
  new ApiClientError(...facts)

/** What is known of a failed call; a member is absent when nobody told it. */
export interface FailureFacts extends Partial<Pick<ApiClientError, 'details' | 'fieldErrors' | 'responseHeaders'>> {
  /** Absent: there was no answer, or the answer could not be read. */
  status?: number
  /** The server's own code. */
  serverCode?: string
  /** The app's code for it; failures of other makers have codes of their own. */
  code?: string
  message?: string
}

const textOrNothing = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined

/** Reads any failure. */
export function failureFacts(failure: unknown): FailureFacts {
  const { status, serverCode, code, message } = isObjectRecord(failure) ? failure : {}
  const { details, fieldErrors, responseHeaders } = failure instanceof ApiClientError ? failure : {}
  return {
    details,
    fieldErrors,
    responseHeaders,
    status: typeof status === 'number' ? status : undefined,
    serverCode: textOrNothing(serverCode),
    code: textOrNothing(code),
    message: textOrNothing(message),
  }
}

/** The app's own code for a failed call; nothing for failures of other makers. */
export const apiErrorCodeOf = (failure: unknown): ApiErrorCode | undefined =>
  failure instanceof ApiClientError ? failure.code : undefined

const NO_ANSWER_CODES: readonly ApiErrorCode[] = ['timeout', 'aborted', 'network_error']

/**
 * May it have happened? For what a person sends once. Neither "no" nor "not now" leaves a doubt.
 * What is sent again after a lost answer goes through `sendOnce`.
 */
export function isOutcomeUnknown(error: unknown): boolean {
  const { status } = failureFacts(error)
  if (status !== undefined) return status === 408 || status >= 500
  return !(error instanceof ApiClientError) || NO_ANSWER_CODES.includes(error.code)
}

/** Is another try worth it? For reads, and for what the app repeats without being told to. */
export const isWorthRetrying = (error: unknown): boolean =>
  isOutcomeUnknown(error) || failureFacts(error).status === 429

/** Would it be refused again? For what the app repeats by itself. 401 asks for a new token, and 429 for patience. */
export function isRefusal(error: unknown): boolean {
  const { status = 0 } = failureFacts(error)
  return status >= 400 && status < 500 && ![401, 408, 429].includes(status)
}

const STILL_AT_IT_CODES: readonly unknown[] = [
  'idempotency_key_in_use',
  'model_billing_in_progress_replay',
  'model_billing_start_in_progress',
]

/** The server has the very same request already, and hasn't finished it. */
export const isStillAtIt = (error: unknown): boolean => STILL_AT_IT_CODES.includes(failureFacts(error).serverCode)

/** True when the signed-in person may not have it, or is signed in no more. */
export function isAccessRefused(error: unknown): boolean {
  const { status } = failureFacts(error)
  return status === 401 || status === 403
}

/** The app's code for each code of the server. Any other one is judged by the response's status. */
export const SERVER_CODE_TABLE: Readonly<Record<string, ApiErrorCode>> = {
  unauthorized: 'unauthorized',
  permission_denied: 'forbidden',
  forbidden: 'forbidden',
  not_found: 'not_found',
  phone_taken: 'conflict',
  conflict: 'conflict',
  cooldown_active: 'rate_limited',
  daily_limit_exceeded: 'rate_limited',
  rate_limited: 'rate_limited',
  validation_error: 'validation_error',
  invalid_request: 'validation_error',
  refresh_replay_detected: 'refresh_replay_detected',
  refresh_token_expired: 'refresh_token_expired',
  invalid_refresh_token: 'refresh_failed',
  refresh_token_required: 'refresh_failed',
  creation_story_needs_reconfirm: 'conflict',
  creation_story_interview_drift: 'conflict',
  creation_story_single_live: 'conflict',
  creation_story_selection_failed: 'conflict',
  creation_story_in_flight_legacy: 'conflict',
  creation_story_needs_confirmation: 'conflict',
  creation_story_selection_needs_confirmation: 'conflict',
  creation_body_generation_deferred: 'conflict',
  snapshot_unreadable: 'conflict',
  snapshot_version_mismatch: 'conflict',
  creation_material_assessment_unavailable: 'conflict',
  creation_story_card_not_ready: 'conflict',
  creation_story_card_confirm_rejected: 'conflict',
  creation_story_card_started_writing: 'unknown_error',
}

const REJECTED_REFRESH_CODES = [
  'invalid_refresh_token',
  'refresh_token_expired',
  'refresh_replay_detected',
  'refresh_token_required',
]

/**
 * True when the server will never take this refresh token again, so that only a new sign-in helps. A 403 of some firewall on the
 * way, which has no code of the server, says nothing of the token.
 */
export function isRefreshRejected(error: unknown): boolean {
  if (!(error instanceof ApiClientError)) return false
  const { status, serverCode = '', code } = error
  return (
    status === 401 ||
    (status === 403 && serverCode !== '') ||
    [serverCode, code].some((name) => REJECTED_REFRESH_CODES.includes(name))
  )
}
