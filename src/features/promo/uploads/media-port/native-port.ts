/*
 * Wraps a phone's media module in a port that checks both what goes in and what comes out.
 * Creating the port checks the module's functions and reads its capabilities once; the operations
 * then rely on that reading. Each asynchronous operation runs inside `call`, which checks input,
 * asks the module, and turns whatever is thrown into a `MediaPortError`. Staging and upload also
 * wrap the progress listener, so events are checked while the work is still going on. Results are
 * rebuilt field by field, so extra fields from the module don't reach the caller.
 */
import { failureFacts } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'
import type { MediaUploadModule } from '@/platform/media-upload'
import { mediaType, stagedFileId as fileId } from '../upload-record'
import { isUploadAddress } from '../upload-session'
import {
  MediaPortError,
  type InspectedLocalMedia,
  type MediaUploadCapabilities,
  type MediaUploadProgress,
  type NativeMediaUploadPort,
  type RangeUpload,
  type UploadedRange,
} from './media-port'
import { NATIVE_MEDIA_ERROR_CODES } from './native-error-codes'
import * as v from 'valibot'
import { sha256Digest } from '@/lib/decode'
import { trimmedOr } from '@/lib/text-values'

const OPERATIONS = [
  'getMediaUploadCapabilities',
  'prepareLocalMedia',
  'inspectPreparedLocalMedia',
  'uploadPreparedRange',
  'cancelNativeMediaTask',
  'deletePreparedLocalMedia',
] as const
/**
 * Written in lower case because header names are lowered before they are looked up here.
 */
const FORBIDDEN_HEADERS = ['connection', 'host', 'proxy-connection', 'trailer', 'transfer-encoding', 'upgrade']
const MAX_TIMEOUT_MS = 2_147_483_647

const fail = (code: string, status?: number): never => {
  throw new MediaPortError(code, status)
}
/**
 * This doesn't narrow a type for the compiler. Where the value is needed afterwards, the checks
 * use a conditional that ends in `fail`.
 */
const need = (isRight: boolean, code: string): void => void (isRight || fail(code))
const required = (value: unknown, code: string): string => trimmedOr(value) || fail(code)
const idOf = (value: unknown): string => (v.is(fileId, value) ? value : fail('staged_file_id_invalid'))
/**
 * `isSafeInteger` turns down strings, fractions and NaN before the comparison, so '4' is no count.
 * Zero passes where `least` is 0, as for an offset.
 */
const isCount = (value: unknown, least = 1): value is number => Number.isSafeInteger(value) && Number(value) >= least
const isMeasure = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0

/** A phone's system that has no such module says so in its own spelling. */
export function isUnsupportedPlatformError(error: unknown): boolean {
  const { code, message } = failureFacts(error)
  const told = [error instanceof Error ? error.message : '', trimmedOr(code), trimmedOr(message)].join(' ')
  // Underscores and hyphens become spaces first, so 'UNSUPPORTED_PLATFORM' and
  // 'Unsupported-Platform: web' both match.
  return /\bunsupport(ed)? platform\b/.test(told.toLowerCase().replace(/[_-]+/g, ' '))
}

/** Gives every failure of the module one of the known codes. */
function mapFailure(error: unknown, otherwise: string, taskId?: string): MediaPortError {
  // Failures of the checks in this module come through here as well. A code that is missing from
  // `NATIVE_MEDIA_ERROR_CODES` is replaced by `otherwise`, so a new check inside `call` needs its
  // code in that set.
  const { code, status } = failureFacts(error)
  const told = trimmedOr(code) || (error instanceof Error ? error.message.trim() : '')
  const known = NATIVE_MEDIA_ERROR_CODES.has(told) ? told : otherwise
  // Numbers outside 100 to 599 are dropped: 503 is kept, 0 and 600 are not.
  const isStatus = isCount(status, 100) && status <= 599
  // An unsupported platform wins over a known code. The name given here matches the test above
  // again, which lets the caller that chooses a port recognise the mapped error.
  const name = isUnsupportedPlatformError(error) ? 'unsupported_platform' : known
  return new MediaPortError(name, isStatus ? status : undefined, taskId)
}

function readCapabilities(module: MediaUploadModule): MediaUploadCapabilities {
  const INVALID = 'native_media_capabilities_invalid'
  try {
    const answer: unknown = module.getMediaUploadCapabilities()
    const { platform, prepareLocalMedia, uploadFileRange, persistentStaging } = isObjectRecord(answer) ? answer : {}
    const known = (['android', 'ios', 'harmony', 'unsupported'] as const).find((one) => one === platform)
    // Staging is all or nothing and tied to Android. The three flags must be exactly true there
    // and exactly false on the other platforms, so a missing flag makes the answer invalid on both
    // sides.
    const canDoAll = known === 'android'
    const isRight = [prepareLocalMedia, uploadFileRange, persistentStaging].every((flag) => flag === canDoAll)
    if (!known || !isRight) return fail(INVALID)
    const flags = { prepareLocalMedia: canDoAll, uploadFileRange: canDoAll, persistentStaging: canDoAll }
    return { platform: known, ...flags }
  } catch (error) {
    // The `fail` above lands here too and keeps its code, because the fallback is the same one.
    throw mapFailure(error, INVALID)
  }
}

function checkMedia(answer: unknown, notThere: string): InspectedLocalMedia {
  const media = isObjectRecord(answer) ? answer : fail(notThere)
  const measure = (name: string, code: string): number | null => {
    // A missing measure becomes null, which is allowed, and so is 0. A negative number, NaN or a
    // string is refused, since a wrong value is worse than an unknown one.
    const value = media[name] ?? null
    return value === null || isMeasure(value) ? value : fail(code)
  }
  const stagedFileId = idOf(media.stagedFileId)
  const stagedPath = required(media.stagedPath, 'media_staged_path_invalid')
  const sizeBytes = isCount(media.sizeBytes) ? media.sizeBytes : fail('media_size_invalid')
  const type = required(media.mimeType, 'media_mime_invalid').toLowerCase()
  const hash = required(media.sha256, 'media_sha256_invalid')
  return {
    stagedFileId,
    stagedPath,
    sizeBytes,
    mimeType: v.is(mediaType, type) ? type : fail('media_mime_invalid'),
    sha256: v.is(sha256Digest, hash) ? hash : fail('media_sha256_invalid'),
    durationMs: measure('durationMs', 'media_duration_invalid'),
    width: measure('width', 'media_width_invalid'),
    height: measure('height', 'media_height_invalid'),
    frameRate: measure('frameRate', 'media_frame_rate_invalid'),
    estimatedBitrateBps: measure('estimatedBitrateBps', 'media_bitrate_invalid'),
  }
}

/** A wrong event is refused to the module, and nobody else hears it. */
const checkedProgress = (taskId: string, listener: (event: MediaUploadProgress) => void) => (event: unknown) => {
  const { taskId: told, phase, completedBytes, totalBytes } = isObjectRecord(event) ? event : {}
  const known = (['staging', 'hashing', 'uploading'] as const).find((one) => one === phase)
  // Both byte counts may be 0 or fractional, and they aren't compared with each other. An event
  // for another task is refused even when the rest of it is right.
  if (told !== taskId || !known || !isMeasure(completedBytes) || !isMeasure(totalBytes)) {
    return fail('native_media_progress_invalid')
  }
  listener({ taskId, phase: known, completedBytes, totalBytes })
}

function checkHeaders(headers: unknown, lengthBytes: number): Record<string, string> {
  const INVALID = 'native_media_headers_invalid'
  const entries = isObjectRecord(headers) ? Object.entries(headers) : fail(INVALID)
  const known = new Set<string>()
  for (const [name, value] of entries) {
    const key = name.toLowerCase()
    // Names are compared in lower case, so 'Content-Type' after 'content-type' counts as a repeat,
    // whichever value it has.
    need(/^[\w!#$%&'*+\-.^`|~]+$/.test(name) && !known.has(key) && !FORBIDDEN_HEADERS.includes(key), INVALID)
    known.add(key)
    const text = typeof value === 'string' ? value : fail(INVALID)
    // A line break would end this header early and let the rest of the value pass as another one.
    need(!text.includes('\r') && !text.includes('\n') && !text.includes('\0'), INVALID)
    const length = text.trim()
    // The header may be left out, but when given it must be plain digits equal to the range: for 4
    // bytes ' 4 ' passes, '4.0' and '5' do not.
    need(key !== 'content-length' || (/^\d+$/.test(length) && Number(length) === lengthBytes), INVALID)
  }
  return headers as Record<string, string>
}

function checkRange(range: RangeUpload): RangeUpload {
  const { lengthBytes, offsetBytes, timeoutMs, uploadUrl } = range
  const ids = { taskId: idOf(range.taskId), stagedFileId: idOf(range.stagedFileId) }
  need(isCount(lengthBytes), 'range_length_invalid')
  need(isCount(offsetBytes, 0), 'range_offset_invalid')
  need(isUploadAddress(uploadUrl), 'upload_url_invalid')
  const headers = checkHeaders(range.headers, lengthBytes)
  need(isCount(timeoutMs) && timeoutMs <= MAX_TIMEOUT_MS, 'upload_timeout_invalid')
  // The checked values come after the spread so that they replace the caller's, among them the
  // address without outer spaces.
  return { ...range, ...ids, headers, uploadUrl: uploadUrl.trim() }
}

function checkUploaded(answer: unknown, lengthBytes: number): UploadedRange {
  const { statusCode, bytesSent, sha256, etag } = isObjectRecord(answer) ? answer : fail('native_media_upload_invalid')
  if (!isCount(statusCode, 200) || statusCode > 299) {
    // A refused status travels with the error, so 403 can still be read by the caller. A status
    // that is no positive integer is left out.
    return fail('native_media_upload_rejected', isCount(statusCode) ? statusCode : undefined)
  }
  // A success status isn't enough: 3 bytes sent of a range of 4 would leave a hole in the file.
  need(bytesSent === lengthBytes, 'native_media_upload_byte_count_invalid')
  const hash = v.is(sha256Digest, sha256) ? sha256 : fail('native_media_upload_sha256_invalid')
  // One quote is taken off at each end, so '"tag"' gives 'tag'. What is empty after that is
  // refused like a missing tag.
  const tag = trimmedOr(etag).replace(/^"|"$/g, '') || fail('native_media_upload_etag_invalid')
  return { bytesSent: lengthBytes, sha256: hash, etag: tag, statusCode }
}

/** Asks the phone's own module, and believes nothing that it says unseen. */
export function createNativeMediaUploadPort(module: MediaUploadModule | undefined): NativeMediaUploadPort {
  const offered: Record<string, unknown> = isObjectRecord(module) ? module : fail('native_media_plugin_invalid')
  need(typeof offered.getMediaUploadCapabilities === 'function', 'native_media_plugin_invalid')
  const native = offered as unknown as MediaUploadModule
  // Read before the other functions are looked for, so that a module that throws for an
  // unsupported platform is reported as that, even when it is incomplete.
  const capabilities = readCapabilities(native)
  need(
    OPERATIONS.every((name) => typeof offered[name] === 'function'),
    'native_media_plugin_invalid',
  )

  async function call<T>(otherwise: string, taskId: string, act: () => Promise<T>): Promise<T> {
    try {
      // The `await` is needed: a promise returned as it is would reject outside this `try` and
      // keep its unmapped error.
      return await act()
    } catch (error) {
      throw mapFailure(error, otherwise, taskId)
    }
  }
  const can = (name: Exclude<keyof MediaUploadCapabilities, 'platform'>): void =>
    need(capabilities[name], 'native_media_capability_missing')

  return {
    // A copy, because `can` goes on reading the original and a caller could otherwise change what
    // the port allows.
    getMediaUploadCapabilities: () => ({ ...capabilities }),
    prepareLocalMedia: (media) =>
      call('native_media_prepare_failed', media.taskId, async () => {
        // Input is checked before the capability, so a bad id is reported as one even on a phone
        // that can't stage.
        const taskId = idOf(media.taskId)
        required(media.sourceUri, 'media_source_uri_invalid')
        required(media.originalFilename, 'media_filename_invalid')
        can('prepareLocalMedia')
        const onProgress = checkedProgress(taskId, media.onProgress)
        const answer = await native.prepareLocalMedia({ ...media, taskId, onProgress })
        // The filename must come back from the module. The caller's own name isn't put in its
        // place when it is missing.
        const told = isObjectRecord(answer) ? answer.originalFilename : undefined
        const checked = checkMedia(answer, 'media_result_invalid')
        return { ...checked, originalFilename: required(told, 'media_filename_invalid') }
      }),
    inspectPreparedLocalMedia: (id) =>
      call('native_media_inspect_failed', id, async () => {
        // Called for its check alone, which throws for an id of the wrong form before the module
        // sees it.
        idOf(id)
        can('persistentStaging')
        return checkMedia(await native.inspectPreparedLocalMedia(id), 'media_inspection_invalid')
      }),
    uploadPreparedRange: (range) =>
      call('native_media_upload_failed', range.taskId, async () => {
        const checked = checkRange(range)
        can('uploadFileRange')
        const onProgress = checkedProgress(checked.taskId, range.onProgress)
        return checkUploaded(await native.uploadPreparedRange({ ...checked, onProgress }), checked.lengthBytes)
      }),
    // Cancelling and deleting ask for no capability, so they reach the module even when all three
    // flags are false. What it answers is dropped.
    cancelNativeMediaTask: (id) =>
      call('native_media_cancel_failed', id, async () => void (await native.cancelNativeMediaTask(idOf(id)))),
    deletePreparedLocalMedia: (id) =>
      call('native_media_delete_failed', id, async () => void (await native.deletePreparedLocalMedia(idOf(id)))),
  }
}
