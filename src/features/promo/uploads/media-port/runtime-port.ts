import { uploadPart } from '@/api/uploads/upload-part'
import { sha256HexOfFile } from '@/lib/sha256'
import { inOwnBuffer } from '@/lib/bytes'
import { readLocalFileBytes } from '@/platform/local-file-bytes'
import { MediaPortError, type NativeMediaUploadPort, type PreparedLocalMedia } from './media-port'

type ReadBytes = (path: string) => Promise<Uint8Array>
type PutBytes = typeof uploadPart

interface StagedFile {
  media: PreparedLocalMedia
  bytes: Uint8Array<ArrayBuffer>
}

/** For phones without a module for it: holds files in memory, as long as the app runs. */
export function createRuntimeMediaUploadPort(
  readBytes: ReadBytes = (path) => readLocalFileBytes(path),
  putBytes: PutBytes = uploadPart,
): NativeMediaUploadPort {
  const files = new Map<string, StagedFile>()
  const transfers = new Map<string, AbortController>()

  function find(stagedFileId: string): StagedFile {
    const file = files.get(stagedFileId)
    if (!file) throw new MediaPortError('staged_file_missing', undefined, stagedFileId)
    return file
  }

  return {
    getMediaUploadCapabilities: () => ({
      ...{ platform: 'android', prepareLocalMedia: true, uploadFileRange: true, persistentStaging: true },
    }),

    async prepareLocalMedia({ taskId, sourceUri, originalFilename, onProgress }) {
      const bytes = inOwnBuffer(await readBytes(sourceUri))
      const sizeBytes = bytes.length
      if (sizeBytes === 0) throw new MediaPortError('media_empty', undefined, taskId)
      const whole = { taskId, completedBytes: sizeBytes, totalBytes: sizeBytes }
      onProgress({ ...whole, phase: 'staging' })
      const sha256 = await sha256HexOfFile(bytes)
      onProgress({ ...whole, phase: 'hashing' })
      const media: PreparedLocalMedia = {
        ...{ stagedFileId: taskId, stagedPath: sourceUri, originalFilename, sizeBytes, sha256 },
        mimeType: /\.mov$/i.test(originalFilename) ? 'video/quicktime' : 'video/mp4',
        ...{ durationMs: null, width: null, height: null, frameRate: null, estimatedBitrateBps: null },
      }
      files.set(taskId, { media, bytes })
      return { ...media }
    },

    async inspectPreparedLocalMedia(stagedFileId) {
      const { originalFilename: _name, ...media } = find(stagedFileId).media
      return media
    },

    async uploadPreparedRange({ taskId, stagedFileId, offsetBytes, lengthBytes, onProgress, ...request }) {
      const { bytes: whole } = find(stagedFileId)
      const end = offsetBytes + lengthBytes
      if (offsetBytes < 0 || end > whole.length) throw new MediaPortError('range_invalid', undefined, taskId)
      onProgress({ taskId, phase: 'uploading', completedBytes: lengthBytes, totalBytes: lengthBytes })
      const bytes = whole.slice(offsetBytes, end)
      const transfer = new AbortController()
      transfers.set(taskId, transfer)
      try {
        const { etag } = await putBytes({ ...request, bytes, signal: transfer.signal })
        return { bytesSent: lengthBytes, sha256: await sha256HexOfFile(bytes), etag, statusCode: 200 }
      } finally {
        if (transfers.get(taskId) === transfer) transfers.delete(taskId)
      }
    },

    async cancelNativeMediaTask(taskId) {
      transfers.get(taskId)?.abort()
    },
    async deletePreparedLocalMedia(stagedFileId) {
      files.delete(stagedFileId)
    },
  }
}
