/*
 * Gives the media id for a recording, either by resuming its upload in parts or by running an
 * ordinary upload session. Resuming comes first when the earlier session is one in parts; two
 * kinds of failure let it fall through to a new session.
 */
import type { RequestClient } from '@/api/request-client'
import { runUploadSession } from '@/api/uploads/upload-session'
import { assertAiConsent } from '@/features/account/ai-consent/ai-consent'
import { resumeRecordingUpload } from '../../chat/recording-upload-runtime'
import { readOwnRecording } from '../../chat/voice/outbox/own-recordings'
import { voiceErrorCodeOf } from '../../chat/voice/outbox/voice-readers'
import type { RecordedVoiceSegment, VoiceUploadOptions } from '../../chat/voice/sending/voice-send-types'

interface TakeSender {
  owner: string
  client: RequestClient
  isActive(): boolean
}

/** Uploads a recording whose message can only be sent with its sound, and gives the media that it has become. */
export async function uploadTake(
  { owner, client, isActive }: TakeSender,
  segment: RecordedVoiceSegment,
  options: VoiceUploadOptions,
): Promise<string> {
  assertAiConsent()
  const { recordingId, previousSessionId, stoppedAt, onUploadSessionId } = options
  const { filePath, filename, mimeType } = segment
  // An upload in parts goes by the name of its recording. With recording 'a', the earlier session
  // 'a' is resumed in parts, while 'b' is handed to the ordinary upload below.
  const isInParts = previousSessionId === recordingId
  if (isInParts) {
    try {
      return await resumeRecordingUpload({ owner, recordingId, filePath, stoppedAt, client, isActive })
    } catch (error) {
      if (!mayBeginAnew(error, options)) throw error
    }
  }
  const upload = runUploadSession({ client, readBytes: (path) => readOwnRecording(owner, path) })
  // After a failed resumption the old session id is left out, so that the upload begins anew
  // instead of taking up the same session.
  const { mediaId } = await upload({
    purpose: 'creation_voice_message',
    filePath,
    filename,
    mimeType,
    onUploadSessionId,
    ...(previousSessionId && !isInParts && { previousSessionId }),
  })
  if (!mediaId.trim()) throw new Error('voice_upload_media_missing')
  return mediaId
}

/**
 * An upload in parts that isn't supported may always be replaced; an expired one only if the
 * caller has allowed it. Any other error goes up to the caller.
 */
function mayBeginAnew(error: unknown, { allowExpiredSessionReplacement }: VoiceUploadOptions): boolean {
  const code = voiceErrorCodeOf(error)
  return (
    code === 'recording_upload_unsupported' || (allowExpiredSessionReplacement === true && code === 'upload_expired')
  )
}
