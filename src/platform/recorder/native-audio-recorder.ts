import { nativeFileModule } from '../native-files'
import { shellModule, type AppAudioRecorder, type AndroidMediaRecorder } from '../shell'

/** One recording of the phone's. Both callbacks may run before `record` or `stop` has returned. */
export interface NativeAudioRecorder extends AppAudioRecorder {
  /** How loud it is, from 0 to 1, where the phone can tell. */
  getAmplitude?(): number
}

export const RECORDING_BUSY_MESSAGE = '录音正在进行中'
const FAILURE = { code: 3, message: 'Android 录音失败' }
const LOUDEST = 32_767

// Android's own names for what it records.
const MICROPHONE = 1
const MPEG_4 = 2
const AAC = 3

/** Android has one microphone for the whole app. */
let microphoneOwner: AndroidMediaRecorder | undefined
let lastNumber = 0

/** Phones that record through a recorder manager, and browsers, have none of these. */
export const hasNativeAudioRecorder = (): boolean =>
  Boolean(shellModule('androidMediaRecorder') ?? shellModule('appAudioRecorder'))

export function createNativeAudioRecorder(): NativeAudioRecorder {
  const android = shellModule('androidMediaRecorder')
  if (android) return createAndroidRecorder(android.create)
  const recorder = shellModule('appAudioRecorder')?.create()
  if (!recorder) throw new Error('audio_recorder_unavailable')
  return recorder
}

function createAndroidRecorder(create: () => AndroidMediaRecorder): NativeAudioRecorder {
  let own: AndroidMediaRecorder | undefined
  let callbacks: { done(path: string): void; fail(error: unknown): void } | undefined
  let path = ''

  function release(): void {
    const released = own
    own = undefined
    try {
      released?.release()
    } finally {
      if (microphoneOwner === released) microphoneOwner = undefined
    }
  }

  function fail(): void {
    const told = callbacks
    callbacks = undefined
    try {
      release()
    } catch {
      // The recorder is gone either way.
    }
    told?.fail(FAILURE)
  }

  function start(sampleRate: number): void {
    const recorder = create()
    own = recorder
    microphoneOwner = recorder
    recorder.onError(() => {
      if (own === recorder) fail()
    })
    recorder.setAudioSource(MICROPHONE)
    recorder.setOutputFormat(MPEG_4)
    recorder.setAudioEncoder(AAC)
    recorder.setAudioSamplingRate(sampleRate)
    recorder.setAudioChannels(1)
    recorder.setAudioEncodingBitRate(48_000)
    recorder.setOutputFile(nativeFileModule()?.toAbsolutePath(path) || path)
    recorder.prepare()
    recorder.start()
  }

  return {
    record({ samplerate }, done, onFailure) {
      if (own || microphoneOwner) throw new Error(RECORDING_BUSY_MESSAGE)
      callbacks = { done, fail: onFailure }
      lastNumber += 1
      path = `_doc/lumo-recording-${Date.now()}-${lastNumber}.m4a`
      try {
        start(Number(samplerate) || 16_000)
      } catch {
        fail()
      }
    },
    stop() {
      if (!own) return
      try {
        own.stop()
        release()
      } catch {
        return fail()
      }
      const told = callbacks
      callbacks = undefined
      told?.done(path)
    },
    getAmplitude() {
      try {
        return own ? Math.min(1, own.getMaxAmplitude() / LOUDEST) : 0
      } catch {
        return 0
      }
    },
  }
}
