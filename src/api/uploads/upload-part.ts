import { inOwnBuffer, inPieces } from '@/lib/bytes'
import { sendHttp, type HttpResponse } from '@/platform/http'
import { raceWithTimeout } from '../race-with-timeout'
import { transferLimitMs } from './transfer-limit'
import { uploadAbortError } from './upload-abort'

export interface PartUpload {
  uploadUrl: string
  headers: Readonly<Record<string, string>>
  bytes: Uint8Array | ArrayBuffer
  signal?: AbortSignal
  /** Usually as long as a file of this size takes on a slow line. Anything but a number above 0 is no limit. */
  timeoutMs?: number
  /** Without it, a storage that names no ETag is taken at its word. */
  requireEtag?: boolean
  request?: typeof sendHttp
}

/** Why the storage didn't take the bytes. */
class PartUploadError extends Error {
  override readonly name = 'PartUploadError'
  constructor(
    message: 'part_upload_rejected' | 'part_upload_network',
    readonly status?: number,
    cause?: unknown,
  ) {
    super(message, { cause })
  }
}

/** The longest that a timer can wait: 24 days. */
const NO_LIMIT_MS = 2 ** 31 - 1

/** Puts bytes where the server said. Nothing but the granted headers goes along: the address is its own permission. */
export async function uploadPart(upload: PartUpload): Promise<{ etag: string }> {
  const { signal, timeoutMs = transferLimitMs(upload.bytes.byteLength) } = upload
  const limitMs = Number.isFinite(timeoutMs) && timeoutMs > 0 ? timeoutMs : NO_LIMIT_MS
  const response = await raceWithTimeout((stop) => put(upload, limitMs, stop), {
    timeoutMs: limitMs,
    timeoutError: partTimeoutError(),
    signal,
    abortError: uploadAbortError(),
  })
  return { etag: readEtag(response, upload.requireEtag ?? true) }
}

const PIECE = 524_288

async function put(upload: PartUpload, timeoutMs: number, stop: AbortSignal): Promise<HttpResponse> {
  const { uploadUrl: url, headers, bytes, request = sendHttp } = upload
  // A browser hands out plain bytes on the page's own thread, which then stands still for seconds: a file it reads elsewhere.
  const whole = bytes instanceof ArrayBuffer ? new Uint8Array(bytes) : inOwnBuffer(bytes)
  const pieces: Blob[] = []
  await inPieces(whole.length, PIECE, (start, end) => pieces.push(new Blob([whole.subarray(start, end)])))
  if (stop.aborted) throw uploadAbortError()
  const body = new Blob(pieces)
  const call = request({ url, method: 'PUT', headers: { ...headers }, body, timeoutMs, credentials: 'omit' })
  stop.addEventListener('abort', call.abort, { once: true })
  try {
    return await call.response
  } catch (error) {
    throw transportError(error)
  }
}

function transportError(error: unknown): Error {
  const text = error instanceof Error ? `${error.name} ${error.message}` : String(error)
  if (/abort/i.test(text)) return uploadAbortError()
  return /timeout|timed out|超时/i.test(text)
    ? partTimeoutError()
    : new PartUploadError('part_upload_network', undefined, error)
}

const partTimeoutError = (): Error => new Error('上传超时，请检查网络后重试')

function readEtag({ status, headers }: HttpResponse, isRequired: boolean): string {
  const etag = headers.etag?.replaceAll('"', '')
  const isTaken = status >= 200 && status <= 299 && (etag || !isRequired)
  if (!isTaken) throw new PartUploadError('part_upload_rejected', status)
  return etag || 'etag'
}
