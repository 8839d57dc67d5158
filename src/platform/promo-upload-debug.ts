/*
 * Records the steps of an upload as short JSON entries that hold only listed words, checked ids
 * and whole numbers. Each event is cleaned, added to a capped list in memory and written to the
 * log; then the whole list goes to storage and to a document file. The two copies hold the same
 * text, and a failure of one doesn't stop the other.
 */
import { writeLog } from './log'
import { shellModule } from './shell'
import { storage } from './storage'

const KEY = 'lumo-promo-debug'
const FILE = 'lumo-promo-debug.json'
const MAX_EVENTS = 8
const UNKNOWN_ERROR = 'promo_upload_unknown_error'

export const PROMO_DEBUG_EVENTS: readonly string[] =
  'start uploading fail cancel invalid_file too_large pause_failed resume_failed cancel_failed restore_failed navigation_failed lifecycle_pause_failed'.split(
    ' ',
  )

export const PROMO_UPLOAD_PHASES: readonly string[] =
  'idle staging hashing ready_to_upload uploading paused finalizing verifying completed failed cancel_pending cancelled'.split(
    ' ',
  )

export const PROMO_DEBUG_ERROR_CODES: readonly string[] = [
  'network_error',
  'network_timeout',
  'native_http_unavailable',
  'native_media_upload_failed',
  'promo_upload_failed',
  'promo_upload_pause_failed',
  'promo_upload_resume_failed',
  'promo_upload_cancel_failed',
  'promo_upload_restore_failed',
  'promo_upload_storage_unavailable',
  'promo_upload_storage_remove_unavailable',
  'promo_upload_navigation_failed',
  'promo_upload_lifecycle_pause_failed',
  'promo_upload_cancel_not_allowed',
  UNKNOWN_ERROR,
]

export interface PromoDebugFields {
  taskId?: unknown
  phase?: unknown
  partNumber?: unknown
  completedBytes?: unknown
  totalBytes?: unknown
  elapsedMs?: unknown
  errorCode?: unknown
}

/**
 * None of these has the global flag, so testing one pattern repeatedly keeps no position between
 * calls.
 */
const SENSITIVE = [
  /[0-9a-f]{32}/i,
  /(^|[^\w-])eyJ[\w-]*\.[\w-]+\.[\w-]+(?![\w-])/i,
  /[\\/?=&]/,
  /authorization|bearer|signature|token|object[_-]?key|staged[_-]?path/i,
]

/** Digests, tokens, paths and queries never reach the log. */
export function isSensitiveDebugText(text: string): boolean {
  return SENSITIVE.some((pattern) => pattern.test(text))
}

const isListed = (value: unknown, list: readonly string[]): value is string =>
  typeof value === 'string' && list.includes(value)
/**
 * Text such as "5" is refused, because the integer check doesn't convert; the conversion after it
 * only satisfies the type checker.
 */
const isCount = (value: unknown, least: number): boolean => Number.isSafeInteger(value) && Number(value) >= least

export function sanitizePromoDebugFields(fields: PromoDebugFields): PromoDebugFields {
  const { taskId, phase, partNumber, completedBytes, totalBytes, elapsedMs, errorCode } = fields
  // The shape alone isn't enough: "my-token" fits it, and so do 32 hexadecimal digits, but the
  // second check drops both.
  const isTaskId = typeof taskId === 'string' && /^[\w-]{1,100}$/.test(taskId) && !isSensitiveDebugText(taskId)
  // Spreading false adds nothing, so a refused field is absent rather than undefined. Only an
  // error code gets a substitute, which still shows that there was an error.
  return {
    ...(isTaskId && { taskId }),
    ...(isListed(phase, PROMO_UPLOAD_PHASES) && { phase }),
    ...(isCount(partNumber, 1) && { partNumber }),
    ...(isCount(completedBytes, 0) && { completedBytes }),
    ...(isCount(totalBytes, 0) && { totalBytes }),
    ...(isCount(elapsedMs, 0) && { elapsedMs }),
    ...(errorCode !== undefined &&
      errorCode !== null && { errorCode: isListed(errorCode, PROMO_DEBUG_ERROR_CODES) ? errorCode : UNKNOWN_ERROR }),
  }
}

const kept: object[] = []

/** Keeps the last events of an upload, so that support can read what happened also after a restart. Never throws. */
export function recordPromoUploadDebugEvent(event: string, fields: PromoDebugFields = {}): void {
  const name = isListed(event, PROMO_DEBUG_EVENTS) ? event : 'unknown'
  // The cleaned fields can't overwrite the time or the name, as the cleaning gives back neither
  // key.
  const record = { t: new Date().toISOString(), event: name, ...sanitizePromoDebugFields(fields) }
  kept.push(record)
  // With nine entries this removes the oldest one. With three the count is -5, which splice takes
  // as zero.
  kept.splice(0, kept.length - MAX_EVENTS)
  writeLog({
    level: 'info',
    source: 'platform/promo-upload-debug',
    message: `[lumo-promo] ${JSON.stringify(record)}`,
  })
  const text = JSON.stringify(kept)
  try {
    storage.set(KEY, text)
  } catch {
    // The file below may still take it.
  }
  // Not awaited, so the caller goes on at once; the function catches its own failures, so no
  // rejection is left unhandled.
  void writeFile(text)
}

async function writeFile(text: string): Promise<void> {
  try {
    await shellModule('files')?.writeDocument?.(FILE, text)
  } catch {
    // An upload goes on without its log.
  }
}
