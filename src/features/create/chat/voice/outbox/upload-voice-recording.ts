import { runUploadSession } from '@/api/uploads/upload-session'
import { readRecordingBytes } from '../../voice-recording-bytes'

/** Uploads a recording with what the voice chat knows about reading them. */
export const uploadVoiceRecording = runUploadSession({ readBytes: (path) => readRecordingBytes(path) })
