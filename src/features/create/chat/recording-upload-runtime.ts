/*
 * Sends a finished voice recording in parts and resolves to the id of its media. Calls that
 * overlap for the same owner and recording wait on one promise in a shared map. The upload behind
 * it reads the whole file, hands the session the bytes and their hash, and drops the retry
 * checkpoint once the session has finished.
 */
import type { RequestClient } from '@/api/request-client'
import { uploadPart } from '@/api/uploads/upload-part'
import { assertAiConsent } from '@/features/account/ai-consent/ai-consent'
import { sha256HexOfFile } from '@/lib/sha256'
import { writeLog } from '@/platform/log'
import { VOICE_INTERRUPTED } from './voice/delivery/guarded-voice-client'
import { readOwnRecording } from './voice/outbox/own-recordings'
import { createRecordingUploadSession, HEADER_BYTES } from './voice/upload/recording-upload-session'
import { clearUploadRetryCheckpoint, createUploadRetryCheckpoint } from './voice/upload/upload-retry-checkpoint'

export interface RecordingUploadOrder {
  owner: string
  /** The voice message, whose id the upload has too. */
  recordingId: string
  filePath: string
  /** Everything has to be done within a minute from then. */
  stoppedAt: number
  client: Pick<RequestClient, 'request'>
  isActive(): boolean
}

const running = new Map<string, Promise<string>>()

/** Goes on with an upload in parts that was begun earlier, and gives the media. Calls for the same recording share one upload. */
export function resumeRecordingUpload(order: RecordingUploadOrder): Promise<string> {
  const key = `${order.owner}:${order.recordingId}`
  // A caller that joins gets the running upload, so its own client, `stoppedAt` and `isActive` are
  // ignored. The entry goes on failure too, which lets a later call start afresh.
  const upload = running.get(key) ?? uploadRecording(order).finally(() => running.delete(key))
  running.set(key, upload)
  return upload
}

async function uploadRecording(order: RecordingUploadOrder): Promise<string> {
  const { owner, recordingId, filePath, stoppedAt, client, isActive } = order
  const bytes = new Uint8Array(await readOwnRecording(owner, filePath))
  // Reading the file takes time, in which the order may have ended.
  if (!isActive()) throw new Error(VOICE_INTERRUPTED)
  const upload = createRecordingUploadSession({
    recordingId,
    stoppedAt,
    client,
    isActive,
    readRange: (_path, offset, length) => bytes.subarray(offset, offset + length),
    putPart(part) {
      // Asked before each part, not once per upload.
      assertAiConsent()
      return uploadPart(part)
    },
    retry: createUploadRetryCheckpoint(owner, recordingId, isActive),
    onMetrics(metrics) {
      const told = JSON.stringify({ voiceMessageId: recordingId, resumed: true, ...metrics })
      const source = 'features/create/chat/recording-upload-runtime'
      writeLog({ level: 'info', source, message: `[creation_voice_upload] ${told}` })
    },
  })
  const pcmBytes = bytes.length - HEADER_BYTES
  upload.update({ filePath, pcmBytes, stopped: true, fileSha256: await sha256HexOfFile(bytes) })
  const mediaId = await upload.finish()
  // Reached only on success: after a failure the checkpoint stays for the next call.
  clearUploadRetryCheckpoint(owner, recordingId)
  return mediaId
}
