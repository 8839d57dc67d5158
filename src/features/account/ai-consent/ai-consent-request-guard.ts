/*
 * Tells from address, method and body whether a request needs the AI consent. Exceptions for
 * stopping and deleting come first, then two exact paths that depend on verb or upload purpose,
 * and last the patterns.
 */
import { isObjectRecord } from '@/lib/object-record'

/**
 * `(\/|$)` ends the name, so `/api/v1/creation/chats` matches and `/api/v1/creations` doesn't.
 */
const GATED = [
  /^\/api\/v1\/(creation|ai|voice)(\/|$)/,
  /^\/api\/v1\/upload-sessions\/voice-archives\//,
  /^\/api\/v1\/(outlines|novels)\/generate$/,
  /cover:generate|cover-generate|cover-candidates:generate/,
  /^\/api\/v1\/promo-videos\/[^/]+\/generation-tasks$/,
  /^\/api\/v1\/premieres\/ceremony-voice-quote$/,
]

const VOICE_UPLOAD_PURPOSES: unknown[] = ['creation_voice_message', 'premiere_ceremony_voice']
export const isVoiceUploadPurpose = (purpose: unknown): boolean => VOICE_UPLOAD_PURPOSES.includes(purpose)

/** Whether a request hands material to an AI service. What only stops or deletes something never does. */
export function needsAiConsent(url: string, method = 'GET', body?: unknown): boolean {
  // Origin and query go first, because the exact comparisons and the patterns ending in `$` need
  // the bare path.
  const path = url.replace(/^[a-z]+:\/\/[^/]+/i, '').replace(/\?.*$/s, '')
  const verb = method.toUpperCase()
  if (verb === 'DELETE' || /\/(abort|cancel)$/.test(path)) return false
  if (path === '/api/v1/premieres') return verb === 'POST'
  if (path === '/api/v1/upload-sessions') return isVoiceUploadPurpose(purposeOf(body))
  return GATED.some((pattern) => pattern.test(path))
}

function purposeOf(body: unknown): unknown {
  try {
    const record: unknown = typeof body === 'string' ? JSON.parse(body) : body
    return isObjectRecord(record) ? record.purpose : undefined
  } catch {
    // Text that isn't JSON, such as `{`, has no purpose and so isn't a voice upload.
    return undefined
  }
}
