import { nativeFileModule } from '../native-files'
import { shellModule } from '../shell'
import { hasNativeAudioRecorder } from './native-audio-recorder'
import { createRecorderManager, type RecordedFile, type RecorderSettings } from './recorder-manager'

/** One recording with the phone's own recorder. */
export interface PhoneTake {
  /** There once it was stopped or has reached its longest time. Fails when the phone ends it, as for a call. */
  readonly file: Promise<RecordedFile>
  stop(): void
  /** Gives it up. */
  cancel(): void
}

const REPORT_LIMIT_MS = 3000
let lastReport: Promise<unknown> = Promise.resolve()

export const canRecordOnPhone = (): boolean => hasNativeAudioRecorder() || Boolean(shellModule('recorderManager'))

/** Fails when the phone doesn't begin to record. */
export async function startPhoneTake(settings: RecorderSettings): Promise<PhoneTake> {
  // HarmonyOS doesn't say which recording it reports, so the next one waits for what it has to say of the last.
  await lastReport
  const recorder = hasNativeAudioRecorder() ? createRecorderManager() : shellModule('recorderManager')
  if (!recorder) throw new Error('audio_recorder_unavailable')
  let refusal: { error: unknown } | undefined
  const file = new Promise<RecordedFile>((resolve, reject) => {
    recorder.onStop(({ tempFilePath = '', duration = NaN }) => resolve({ tempFilePath, duration }))
    recorder.onError((error) => {
      refusal = { error }
      reject(error)
    })
    recorder.start(settings)
  })
  const report = file.catch(() => undefined)
  if (refusal) throw refusal.error

  function stop(): void {
    lastReport = Promise.race([report, new Promise((resolve) => setTimeout(resolve, REPORT_LIMIT_MS))])
    recorder?.stop()
  }

  return {
    file,
    stop,
    cancel() {
      void report.then((recorded) => removeRecordedFile(recorded?.tempFilePath))
      stop()
    },
  }
}

/** Recorders without a way to delete their files leave them in the app's own folder, where nobody else does. */
export function removeRecordedFile(path = ''): void {
  if (path.startsWith('_doc/'))
    void nativeFileModule()
      ?.remove(path)
      .catch(() => undefined)
}
