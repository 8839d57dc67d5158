import { monotonicNowMs } from '@/platform/clock'
import { shellModule } from '@/platform/shell'
import { hasNativeAudioRecorder } from '@/platform/recorder/native-audio-recorder'
import { removeRecordedFile } from '@/platform/recorder/phone-take'
import { createRecorderManager } from '@/platform/recorder/recorder-manager'
import { userFiles } from '@/platform/user-files'
import { webMicrophone, type WebMicrophone, type WebRecording } from '@/platform/recorder/web-microphone'
import {
  VOICE_RECORDER_SETTINGS,
  VOICE_RECORDING_LIMIT_MS,
  type RecorderReport,
  type VoiceRecorder,
} from './voice-capture-types'
import type { MeterSource } from './voice-meter'

export interface RouteReports {
  started(): void
  recorded(report: RecorderReport): void
  /** As for a call. What was said until then may still be there, once the take is stopped. */
  brokeOff(): void
  failed(): void
}

/** One way to record takes, one after the other. */
export interface CaptureRoute {
  /** The browser asks the user itself, and only then listens. */
  readonly asksItself: boolean
  /** Whether it tells when it really listens. */
  reportsStart(): boolean
  start(): void | Promise<void>
  /** False: it doesn't listen yet, so there is nothing to stop. */
  stop(): boolean
  /** Gives a take up. */
  abort(): void
  /** Whether it still has to say what became of a take that was given up. */
  isRecovering(): boolean
  levels(): MeterSource
}

/** The best way that this phone or browser offers. */
export function chooseRoute(
  given: VoiceRecorder | undefined,
  reports: RouteReports,
  answerWithinMs: number,
): CaptureRoute {
  const ofPhone = given || hasNativeAudioRecorder() || shellModule('recorderManager')
  // A take that no file can hold would be lost once it was told, so a phone's page doesn't begin one.
  const microphone = ofPhone || !userFiles() ? undefined : webMicrophone()
  if (microphone) return createWebRoute(microphone, reports)
  // A given one has tried to save the take before it says that it has failed.
  if (given) return createRecorderRoute(() => given, reports, answerWithinMs)
  return createRecorderRoute(findRecorder, { ...reports, failed: reports.brokeOff }, answerWithinMs)
}

function findRecorder(): VoiceRecorder {
  const recorder = hasNativeAudioRecorder() ? createRecorderManager() : shellModule('recorderManager')
  if (!recorder) throw new Error('voice_recorder_unavailable')
  return recorder
}

/** Some recorders report late, and don't say for which take. */
function createRecorderRoute(find: () => VoiceRecorder, reports: RouteReports, answerWithinMs: number): CaptureRoute {
  let recorder: VoiceRecorder | undefined
  let startedAt = 0
  let isStopping = false
  let recovery: ReturnType<typeof setTimeout> | undefined
  /** A take was given up, and nobody has heard of it since. */
  let mayReportLate = false

  function connect(): VoiceRecorder {
    if (recorder) return recorder
    const found = find()
    found.onStart?.(reports.started)
    recorder = found
    return found
  }

  /** Before each take: HarmonyOS tells only who asked last, and other pages record as well. */
  function listen(): void {
    recorder?.onStop?.((report) => {
      const cleanup = report.cleanup ?? (() => removeRecordedFile(report.tempFilePath))
      if (isOfAnotherTake()) cleanup()
      else reports.recorded({ ...report, cleanup })
    })
    recorder?.onError?.(() => isOfAnotherTake() || reports.failed())
  }

  function isOfAnotherTake(): boolean {
    if (recovery !== undefined) {
      clearTimeout(recovery)
      recovery = undefined
      return true
    }
    // Nobody has stopped the new take, and it isn't full: this can only be the old one.
    const isUnexpected = !isStopping && monotonicNowMs() - startedAt < VOICE_RECORDING_LIMIT_MS - 1000
    const isLate = mayReportLate && isUnexpected
    mayReportLate = false
    return isLate
  }

  return {
    asksItself: false,
    reportsStart: () => connect().onStart !== undefined,
    start() {
      isStopping = false
      startedAt = monotonicNowMs()
      const found = connect()
      listen()
      found.start(VOICE_RECORDER_SETTINGS)
    },
    stop() {
      isStopping = true
      connect().stop()
      return true
    },
    abort() {
      if (!recorder) return
      if (!recorder.scopedCallbacks) {
        clearTimeout(recovery)
        recovery = setTimeout(() => {
          recovery = undefined
          mayReportLate = true
        }, answerWithinMs)
      }
      try {
        if (recorder.cancel) recorder.cancel()
        else recorder.stop()
      } catch {
        // It is given up anyway.
      }
    },
    isRecovering: () => recovery !== undefined,
    levels: () => ({ getAmplitude: recorder?.getAmplitude && (() => recorder?.getAmplitude?.() ?? 0) }),
  }
}

function createWebRoute(microphone: WebMicrophone, reports: RouteReports): CaptureRoute {
  let recording: WebRecording | undefined
  let opening: symbol | undefined

  return {
    asksItself: true,
    reportsStart: () => false,
    async start() {
      const own = Symbol('take')
      opening = own
      const opened = await microphone.open()
      if (opening !== own) return opened.close()
      recording = opened
      const startedAt = monotonicNowMs()
      const end = (report: () => void) => () => {
        if (recording !== opened) return
        recording = undefined
        report()
      }
      opened.audio.then(
        (audio) => end(() => reports.recorded({ audio, duration: monotonicNowMs() - startedAt }))(),
        end(reports.failed),
      )
    },
    stop() {
      recording?.stop()
      return recording !== undefined
    },
    abort() {
      opening = undefined
      recording?.close()
      recording = undefined
    },
    isRecovering: () => false,
    levels: () => ({ readSpectrum: recording?.readSpectrum }),
  }
}
