/*
 * Fetches a voice file into a temporary file and turns each failure into a code, so callers branch
 * on `ok` and need no catch. A refusal is sorted by its HTTP status, any other error by its
 * message and the number the phone gave it.
 */
import { isAbsoluteHttpUrl } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { DownloadRefused, downloadTemporaryFile, type TemporaryFile } from '@/platform/temporary-file'

export type VoiceDownload = { ok: true; file: TemporaryFile } | ({ ok: false } & VoiceDownloadFailure)

export interface VoiceDownloadFailure {
  /** "download_expired": a fresh address helps. */
  code: 'download_expired' | 'download_invalid' | 'download_timeout' | 'download_failed'
  httpStatus?: number
  nativeCode?: number
}

const LIMIT_MS = 15_000
const EXPIRED = [401, 403]

/** Never rejects. */
export async function downloadVoice(url: string, signal: AbortSignal): Promise<VoiceDownload> {
  try {
    const file = await downloadTemporaryFile(url, { signal, timeoutMs: LIMIT_MS })
    // A path that is still a web address doesn't count as a downloaded file. It is removed here
    // because the caller gets no handle to do so.
    if (!isAbsoluteHttpUrl(file.path)) return { ok: true, file }
    file.remove()
    return { ok: false, code: 'download_invalid' }
  } catch (error) {
    return { ok: false, ...failureOf(error) }
  }
}

function failureOf(error: unknown): VoiceDownloadFailure {
  if (error instanceof DownloadRefused) {
    const { status: httpStatus } = error
    // A 403 gives 'download_expired'. A 404 and a 503 both give 'download_invalid', so the status
    // goes along to tell them apart.
    return { code: EXPIRED.includes(httpStatus) ? 'download_expired' : 'download_invalid', httpStatus }
  }
  const isLate = error instanceof Error && /timeout/i.test(error.message)
  return { code: isLate ? 'download_timeout' : 'download_failed', nativeCode: nativeErrorCode(error) }
}

/** The number that a phone gives its errors. */
export function nativeErrorCode(error: unknown): number | undefined {
  const { errCode, code } = isObjectRecord(error) ? error : {}
  // `errCode` wins when both are numbers, and text is skipped: { errCode: 'x', code: 7 } gives 7.
  return [errCode, code].find((value) => typeof value === 'number')
}
