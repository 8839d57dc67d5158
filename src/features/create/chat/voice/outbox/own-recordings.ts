import { longBase64ToBytes } from '@/lib/bytes'
import { androidVoiceRecorder } from '@/platform/android-voice-recorder'
import { readRecordingBytes } from '../../voice-recording-bytes'
import { deleteVoiceOutboxFile } from './voice-outbox-files'

/** Where Android's recorder keeps its files. It alone can delete them, also those of an owner it has forgotten. */
const RECORDER_FOLDER = '/no_backup/lumo-voice-outbox/'

/** Reads a recording that Android's recorder or the app keeps. */
export async function readOwnRecording(owner: string, path: string): Promise<Uint8Array> {
  const recorder = androidVoiceRecorder()
  if (!recorder?.ownsRecording(owner, path)) return readRecordingBytes(path)
  return longBase64ToBytes(recorder.readRecordingBase64(owner, path))
}

/** Deletes a recording that Android's recorder or the app keeps. */
export async function releaseRecording(owner: string, path: string): Promise<void> {
  const recorder = androidVoiceRecorder()
  const isOfRecorder = recorder?.ownsRecording(owner, path) || path.includes(RECORDER_FOLDER)
  if (recorder && isOfRecorder) recorder.deleteRecording(owner, path)
  else await deleteVoiceOutboxFile(path)
}
