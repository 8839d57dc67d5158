/** Drawing a cover takes its time. */
export const COVER_QUOTE_TIMEOUT_MS = 135_000
/**
 * Says outright that no drawing was started, which fits only a failure in the quote phase.
 */
export const COVER_QUOTE_UNAVAILABLE_MESSAGE = '封面报价暂未获取，本次未开始生成封面，请稍后重试'
export const COVER_WORK_CHANGED_MESSAGE = '作品信息已更新，请刷新页面后再试'

// Server codes by what the user can do about them. They are compared trimmed and in lower case.
export const AUTH_REQUIRED_CODES: ReadonlySet<string> = new Set([
  'unauthorized',
  'authentication_required',
  'auth_required',
  'login_required',
  'unauthenticated',
  'access_token_required',
  'invalid_access_token',
  'access_token_expired',
  'session_expired',
  'session_revoked',
  'session_rotated',
  'realm_mismatch',
  'audience_mismatch',
])

/**
 * No code stands in two of these sets, so the order in which they are looked through doesn't
 * change the result. Keep it so when adding one.
 */
export const COVER_INSUFFICIENT_POINTS_CODES: ReadonlySet<string> = new Set([
  'insufficient_available',
  'insufficient_balance',
])

export const COVER_CONFLICT_CODES: ReadonlySet<string> = new Set([
  'version_conflict',
  'idempotency_conflict',
  'binding_revision_conflict',
  'replacement_generation_not_newer',
  'cover_candidate_stale',
  'cover_candidate_invalid',
  'cover_candidate_not_found',
  'cover_candidate_pending',
  'not_a_novel',
  'not_a_drama',
  'novel_not_found',
  'drama_not_eligible',
])

/**
 * The quote can't be used any more: it has expired, was consumed, can't be found, or the policy
 * behind it has changed.
 */
export const COVER_QUOTE_STALE_CODES: ReadonlySet<string> = new Set([
  'model_quote_stale',
  'quote_stale',
  'quote_policy_changed',
  'policy_changed',
  'policy_version_changed',
  'quote_expired',
  'quote_already_consumed',
  'quote_not_open',
  'quote_not_found',
])

export const COVER_PROVIDER_BUSY_CODES: ReadonlySet<string> = new Set([
  'rate_limited',
  'provider_rate_limited',
  'ai_cover_provider_busy',
  'provider_busy',
])

/**
 * `object_store_unavailable`, `operation_blocked_by_env` and `ai_cover_provider_unavailable` are
 * also known to cover-answer.ts, which can mark a 503 with them as blocked. Rename them in both
 * places.
 */
export const COVER_PROVIDER_UNAVAILABLE_CODES: ReadonlySet<string> = new Set([
  'ai_cover_provider_unavailable',
  'provider_unavailable',
  'provider_identity_unavailable',
  'provider_identity_changed',
  'model_provider_disabled',
  'model_policy_missing',
  'model_billing_disabled',
  'model_reserve_unapproved',
  'ai_rate_unavailable',
  'rate_catalog_missing',
  'provider_models_unavailable',
  'storage_unavailable',
  'storage_not_configured',
  'media_persistence_failed',
  'object_store_unavailable',
  'object_store_error',
  'object_store_rejected',
  'object_store_timeout',
  'operation_blocked_by_env',
])

export const COVER_INPUT_INVALID_CODES: ReadonlySet<string> = new Set([
  'invalid_request',
  'validation_error',
  'invalid_media',
  'invalid_source_kind',
  'invalid_image',
  'image_too_large',
  'cover_input_invalid',
  'novel_profile_incomplete',
  'drama_profile_incomplete',
  'invalid_tags',
  'invalid_intro',
  'invalid_author_name',
])

/**
 * The answer never came or couldn't be read, so such a code alone doesn't tell whether the server
 * acted. Entries must be in lower case, hence `mediaid`; one with a capital would never match.
 */
export const COVER_TRANSPORT_FAILURE_CODES: ReadonlySet<string> = new Set([
  'timeout',
  'network_error',
  'network',
  'transport_error',
  'request_failed',
  'unknown_error',
  'decode',
  'decode_failed',
  'ai_cover_generate_decode_failed',
  'ai_cover_generate_missing_mediaid',
  'malformed_response',
])

/**
 * In cover-drawing.ts `outcomeUnknown` also decides what is kept: when false, the pending record
 * is cleared; when true, it stays so that the cover can be looked for later, and a creator who has
 * left the editor isn't told of a failure.
 */
export interface CoverGenerationFailure {
  message: string
  /** What the page offers next. */
  action: 'reload' | 'retry' | 'refresh' | 'login' | 'points' | 'upload'
  /** A cover may still come, so another request could draw, and cost, a second one. */
  outcomeUnknown: boolean
}

/**
 * The quote phase wins over the recovery mode: 'quote' with 'review' still offers a retry. Any
 * other phase, even an unfamiliar one, counts as an unknown outcome.
 */
export function coverFailureCopy(phase: string, recoveryMode: string): CoverGenerationFailure {
  if (phase === 'quote') return { message: COVER_QUOTE_UNAVAILABLE_MESSAGE, action: 'retry', outcomeUnknown: false }
  // The mode changes the wording alone. Everything except 'review' gets the second sentence.
  const message =
    recoveryMode === 'review'
      ? '本次生成结果暂未确认，请稍后查看作品封面状态，避免重复生成'
      : '本次生成结果暂未确认，请稍后再次点击 AI 推荐重试'
  return { message, action: 'refresh', outcomeUnknown: true }
}
