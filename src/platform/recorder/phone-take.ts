import { nativeFileModule } from '../native-files'
import { shellModule, type RecorderManagerModule } from '../shell'
import { hasNativeAudioRecorder } from './native-audio-recorder'
import { createRecorderManager, type RecordedFile, type RecorderSettings } from './recorder-manager'

/** One recording with the phone's own recorder. */
export interface PhoneTake {
  /** There once it was stopped or has reached its longest time. Fails when the phone ends it, as for a call, or says nothing. */
  readonly file: Promise<RecordedFile>
  stop(): void
  /** Gives it up. */
  cancel(): void
}

const REPORT_LIMIT_MS = 8000
const lastTakes = new WeakMap<RecorderManagerModule, Promise<unknown>>()

/** Fails when the phone doesn't begin to record. */
export async function startPhoneTake(settings: RecorderSettings): Promise<PhoneTake> {
  if (hasNativeAudioRecorder()) return openTake(createRecorderManager(), settings)
  const recorder = shellModule('recorderManager')
  if (!recorder) throw new Error('audio_recorder_unavailable')
  // HarmonyOS doesn't say which recording it reports, so each waits for what it has to say of the one before.
  const opening = (lastTakes.get(recorder) ?? Promise.resolve()).then(() => openTake(recorder, settings))
  lastTakes.set(
    recorder,
    opening.then(({ file }) => file).catch(() => undefined),
  )
  return opening
}

type Recorder = Pick<RecorderManagerModule, 'start' | 'stop' | 'onStop' | 'onError'>

async function openTake(recorder: Recorder, settings: RecorderSettings): Promise<PhoneTake> {
  const { report, fail, expect } = listenTo(recorder)
  let isCancelled = false
  const file = report.then((recorded) => {
    if (!isCancelled) return recorded
    removeRecordedFile(recorded.tempFilePath)
    throw new Error('recording_cancelled')
  })
  // After `cancel` nobody listens for a failure.
  file.catch(() => undefined)
  recorder.start(settings)
  // Those that refuse do so at once.
  await Promise.race([report, Promise.resolve()])
  expect(settings.duration + REPORT_LIMIT_MS)

  function stop(): void {
    expect(REPORT_LIMIT_MS)
    try {
      recorder.stop()
    } catch (error) {
      fail(error)
    }
  }

  return {
    file,
    stop,
    cancel() {
      isCancelled = true
      stop()
    },
  }
}

function listenTo(recorder: Recorder) {
  let silence: ReturnType<typeof setTimeout> | undefined
  let fail: (error: unknown) => void = () => undefined
  const report = new Promise<RecordedFile>((resolve, reject) => {
    fail = reject
    recorder.onStop(({ tempFilePath = '', duration = NaN }) => resolve({ tempFilePath, duration }))
    recorder.onError(reject)
  })
  const settle = (): void => clearTimeout(silence)
  report.then(settle, settle)
  return {
    report,
    fail,
    /** Fails when the phone says nothing for so long. */
    expect(withinMs: number): void {
      clearTimeout(silence)
      silence = setTimeout(() => fail(new Error('recorder_silent')), withinMs)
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
