import { serverNowMs } from '@/platform/clock'
import type { VideoFailure } from '@/platform/video-source'

const REFUSED = /(^|\D)403(?!\d)/

/** "http_403" and "auth_expired" ask for a fresh address; code 2 is a lost network. */
export function mediaFailureCode(failure: VideoFailure, expiresAt: string | null): string {
  if (Number(failure.status) === 403 || REFUSED.test(failure.message ?? '')) return 'http_403'
  if (expiresAt && Date.parse(expiresAt) <= serverNowMs()) return 'auth_expired'
  return `html5_media_${failure.code ?? 'unknown'}`
}
