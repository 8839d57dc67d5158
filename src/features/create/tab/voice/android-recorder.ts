/*
 * Records one take at a time by polling the native recorder, and turns its snapshots into a live
 * stream, a waveform and a final report. Starting a take sets a timer, and each tick drains a
 * snapshot, or stops the take once the page has moved on. Snapshots from draining and from
 * stopping go through `apply`, and the first that says it has stopped leads to `finish`. `current`
 * holds the running take. It is cleared before the outcome is told, so a take ends in one report
 * or one error, or silently when it is cancelled.
 */
import type { StreamingRecorderModule } from '@/platform/shell'
import type { RecorderReport, VoiceRecorder } from '../../chat/voice/capture/voice-capture-types'
import type { VoiceCaptureIdentity } from '../../chat/voice/sending/voice-send-types'
import type { VoiceStream } from '../../chat/voice/stream/voice-stream'
import { downsampleWaveform } from '../../chat/voice/waveform'
import { readSnapshot, type TakeSnapshot } from './android-take'

export interface CaptureMetrics {
  sessionId: string
  durationMs?: number
  firstFrameElapsedMs?: number
  pcmBytes: number
  overflow: boolean
}

export interface AndroidRecorderOptions {
  native: StreamingRecorderModule
  /** Names the take that begins now. Fails when nobody is there to own it. */
  captureIdentity(): VoiceCaptureIdentity
  /** Whether the page is still where the take began. */
  isActive(identity: VoiceCaptureIdentity): boolean
  /** Opens the way on which the sound travels while it is recorded. It may fail. */
  openStream(identity: VoiceCaptureIdentity): VoiceStream
  onCaptureMetrics(metrics: CaptureMetrics): void
}

interface Take {
  identity: VoiceCaptureIdentity
  /**
   * Undefined when the stream couldn't be opened; the take then goes on with the file alone.
   */
  stream: VoiceStream | undefined
  timer?: ReturnType<typeof setInterval>
  amplitude: number
  levels: number[]
}

const DRAIN_EVERY_MS = 100
/** The first sound is shown at once: speakers see that they are heard. */
const LOOK_FOR_FIRST_SOUND_EVERY_MS = 20
/**
 * At one level every 100 ms this is enough for six minutes. Later levels are left out of the
 * waveform, while the sound itself goes on.
 */
const MOST_LEVELS = 3600

/** Android's recorder keeps the file, and hands out the sound while it records: so it is heard before the take has ended. */
export function createAndroidRecorder(options: AndroidRecorderOptions): VoiceRecorder {
  const { native, isActive } = options
  let current: Take | undefined
  let tellStart = (): void => undefined
  let tellStop: (report: RecorderReport) => void = () => undefined
  let tellError: (error: unknown) => void = () => undefined

  function close(take: Take): void {
    clearInterval(take.timer)
    if (take === current) current = undefined
  }

  function cancel(): void {
    const take = current
    if (!take) return
    // Comes first, so that the recorder is free for the next take even if the stream or the native
    // module throws below.
    close(take)
    take.stream?.cancel()
    native.cancelRecording(take.identity.voiceMessageId)
  }

  /** What was told before a recorder broke off is worth as much as the rest. */
  function drain(take: Take): void {
    try {
      apply(take, readSnapshot(native.drainRecording(take.identity.voiceMessageId), take.identity))
    } catch {
      // Stopping may still bring the file when draining fails. A take that has been closed
      // meanwhile is left alone, so an error thrown by a stop listener doesn't end it twice.
      if (take === current) stop(take)
    }
  }

  function stop(take: Take): void {
    try {
      apply(take, readSnapshot(native.stopRecording(take.identity.voiceMessageId), take.identity))
    } catch {
      giveUp(take)
    }
  }

  function giveUp(take: Take): void {
    if (take !== current) return
    try {
      cancel()
    } catch {
      // It has failed already.
    }
    tellError(new Error('recording_capture_failed'))
  }

  function apply(take: Take, snapshot: TakeSnapshot): void {
    // Silence before the first frames stays out of the waveform. From then on each snapshot adds a
    // level, with or without frames, and the timer slows from 20 to 100 ms.
    const isFirstSound = take.levels.length === 0 && snapshot.frames.length > 0
    if (isFirstSound) listenEvery(take, DRAIN_EVERY_MS)
    take.amplitude = Math.min(1, Math.max(0, snapshot.amplitude))
    if (isFirstSound || (take.levels.length > 0 && take.levels.length < MOST_LEVELS)) take.levels.push(take.amplitude)
    // Only the live stream is given up when sound was lost. The take goes on, since the file is
    // reported separately.
    if (snapshot.overflow) take.stream?.abandon()
    else take.stream?.push(snapshot.frames)
    if (snapshot.stopped) finish(take, snapshot)
  }

  function listenEvery(take: Take, everyMs: number): void {
    clearInterval(take.timer)
    // Leaving the page stops the take instead of cancelling it, so what was said until then is
    // kept.
    take.timer = setInterval(() => (options.isActive(take.identity) ? drain : stop)(take), everyMs)
  }

  function finish(take: Take, snapshot: TakeSnapshot): void {
    const { identity, stream, levels } = take
    const { filePath, pcmBytes, durationMs, firstFrameElapsedMs, overflow } = snapshot
    // Checked while the take is still current: after a throw, `drain` can still try to stop it,
    // and `stop` can give it up and tell the error.
    if (!native.ownsRecording(identity.ownerId, filePath)) throw new Error('recording_original_missing')
    close(take)
    stream?.finish(pcmBytes)
    options.onCaptureMetrics({
      sessionId: identity.streamSessionId,
      durationMs,
      firstFrameElapsedMs,
      pcmBytes,
      overflow,
    })
    // The waveform is written onto the identity object itself, so the report carries the very
    // object that the stream was opened with.
    tellStop({
      tempFilePath: filePath,
      duration: durationMs,
      capture: Object.assign(identity, { waveform: downsampleWaveform(levels) }),
      cleanup() {
        stream?.cancel()
        native.deleteRecording(identity.ownerId, filePath)
      },
    })
  }

  function begin({ duration }: { duration: number }): Take {
    const identity = options.captureIdentity()
    // Asked before the native recorder starts, so there is nothing to undo when it throws.
    if (!isActive(identity)) throw new Error('recording_owner_required')
    native.startRecording(identity.ownerId, identity.voiceMessageId, duration)
    const take: Take = { identity, stream: openStream(identity), amplitude: 0, levels: [] }
    listenEvery(take, LOOK_FOR_FIRST_SOUND_EVERY_MS)
    return take
  }

  /** Without it, the sound follows once it is recorded. */
  function openStream(identity: VoiceCaptureIdentity): VoiceStream | undefined {
    try {
      return options.openStream(identity)
    } catch {
      return undefined
    }
  }

  return {
    scopedCallbacks: true,
    start(settings) {
      if (current) return tellError(new Error('recording_already_active'))
      try {
        current = begin(settings)
      } catch (cause) {
        return tellError(new Error('recording_start_failed', { cause }))
      }
      // Outside the `try`, so that an error in the listener isn't told as a failed start while the
      // take is running.
      tellStart()
    },
    stop() {
      if (current) stop(current)
    },
    cancel,
    getAmplitude: () => current?.amplitude ?? 0,
    // There is room for one listener of each kind; a later one replaces the earlier.
    onStart: (listener) => void (tellStart = listener),
    onStop: (listener) => void (tellStop = listener),
    onError: (listener) => void (tellError = listener),
  }
}
