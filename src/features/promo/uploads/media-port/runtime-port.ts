/*
 * Reads a local film whole, measures and hashes it, and later cuts byte ranges out of that copy to
 * send them. Preparing has to come first: it puts the film into a map under its task id, and
 * inspecting or sending looks it up there and throws when it is missing. Preparing and sending
 * both run under a controller kept for the task, which cancelling aborts. Cancelling leaves a
 * prepared film in the map until it is deleted.
 */
import { uploadPart } from '@/api/uploads/upload-part'
import { inOwnBuffer } from '@/lib/bytes'
import { sha256HexOfFile } from '@/lib/sha256'
import { readLocalFileBytes } from '@/platform/local-file-bytes'
import { nativeFileModule } from '@/platform/native-files'
import { PROMO_UPLOAD_MAX_BYTES } from '../upload-record'
import { MediaPortError, type NativeMediaUploadPort, type PreparedLocalMedia } from './media-port'

type ReadBytes = (path: string) => Promise<Uint8Array>
type PutBytes = typeof uploadPart

interface StagedFile {
  media: PreparedLocalMedia
  bytes: Uint8Array<ArrayBuffer>
}

/** A film that is too large isn't even read, where the phone can tell. */
async function readFilm(path: string): Promise<Uint8Array> {
  // Without a module, or when opening fails, the size stays unknown here and the film is read
  // without this check.
  const file = await nativeFileModule()
    ?.open(path)
    .catch(() => undefined)
  if (file && file.size > PROMO_UPLOAD_MAX_BYTES) throw new Error('promo_upload_size_invalid')
  return readLocalFileBytes(path)
}

/** For phones without a module for it: holds files in memory, as long as the app runs. */
export function createRuntimeMediaUploadPort(
  readBytes: ReadBytes = readFilm,
  putBytes: PutBytes = uploadPart,
): NativeMediaUploadPort {
  const files = new Map<string, StagedFile>()
  /** What is under way for each task. */
  const works = new Map<string, AbortController>()

  function find(stagedFileId: string): StagedFile {
    const file = files.get(stagedFileId)
    if (!file) throw new MediaPortError('staged_file_missing', undefined, stagedFileId)
    return file
  }

  /** Ends at once when the task is cancelled. What still comes of the work is dropped. */
  async function whileWanted<T>(taskId: string, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const controller = new AbortController()
    const { signal } = controller
    works.set(taskId, controller)
    // This promise can only reject. The race also handles whatever loses it, so work that fails
    // after a cancel causes no unhandled rejection.
    const cancelled = new Promise<never>((_resolve, reject) => {
      const tell = () => reject(new MediaPortError('native_media_task_cancelled', undefined, taskId))
      signal.addEventListener('abort', tell, { once: true })
    })
    try {
      return await Promise.race([work(signal), cancelled])
    } finally {
      // A newer piece of work may have taken the same task id meanwhile. Removing its controller
      // here would leave it impossible to cancel.
      if (works.get(taskId) === controller) works.delete(taskId)
    }
  }

  return {
    getMediaUploadCapabilities: () => ({
      platform: 'android',
      prepareLocalMedia: true,
      uploadFileRange: true,
      persistentStaging: true,
    }),

    prepareLocalMedia: ({ taskId, sourceUri, originalFilename, onProgress }) =>
      whileWanted(taskId, async (signal) => {
        const bytes = inOwnBuffer(await readBytes(sourceUri))
        const sizeBytes = bytes.length
        if (sizeBytes === 0) throw new MediaPortError('media_empty', undefined, taskId)
        // Reading and hashing each finish in one go, so both reports come after their step and
        // give the full count.
        const whole = { taskId, completedBytes: sizeBytes, totalBytes: sizeBytes }
        onProgress({ ...whole, phase: 'staging' })
        const sha256 = await sha256HexOfFile(bytes)
        onProgress({ ...whole, phase: 'hashing' })
        const media: PreparedLocalMedia = {
          stagedFileId: taskId,
          stagedPath: sourceUri,
          originalFilename,
          sizeBytes,
          sha256,
          mimeType: /\.mov$/i.test(originalFilename) ? 'video/quicktime' : 'video/mp4',
          durationMs: null,
          width: null,
          height: null,
          frameRate: null,
          estimatedBitrateBps: null,
        }
        // Reading and hashing run on after a cancel. Without this check the film would land in the
        // map after the caller had been told that it was cancelled.
        if (!signal.aborted) files.set(taskId, { media, bytes })
        return { ...media }
      }),

    async inspectPreparedLocalMedia(stagedFileId) {
      const { originalFilename: _name, ...media } = find(stagedFileId).media
      return media
    },

    async uploadPreparedRange({ taskId, stagedFileId, offsetBytes, lengthBytes, onProgress, ...request }) {
      const { bytes: whole } = find(stagedFileId)
      const end = offsetBytes + lengthBytes
      // The end is exclusive: of 10 bytes, offset 8 with length 2 ends at 10 and passes, while
      // length 3 ends at 11 and is refused.
      if (offsetBytes < 0 || end > whole.length) throw new MediaPortError('range_invalid', undefined, taskId)
      onProgress({ taskId, phase: 'uploading', completedBytes: lengthBytes, totalBytes: lengthBytes })
      // This is a copy, so the bytes that are sent and those that are hashed stay the same even if
      // the staged film is deleted meanwhile.
      const bytes = whole.slice(offsetBytes, end)
      return whileWanted(taskId, async (signal) => {
        const { etag } = await putBytes({ ...request, bytes, signal })
        return { bytesSent: lengthBytes, sha256: await sha256HexOfFile(bytes), etag, statusCode: 200 }
      })
    },

    async cancelNativeMediaTask(taskId) {
      works.get(taskId)?.abort()
    },
    async deletePreparedLocalMedia(stagedFileId) {
      files.delete(stagedFileId)
    },
  }
}
