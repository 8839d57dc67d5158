import { monotonicNowMs } from '../clock'
import { createNativeAudioRecorder, RECORDING_BUSY_MESSAGE, type NativeAudioRecorder } from './native-audio-recorder'

export interface RecorderSettings {
  format: string
  sampleRate: number
  /** The longest that it may take, in milliseconds. */
  duration: number
  numberOfChannels?: number
  encodeBitRate?: number
}

export interface RecordedFile {
  tempFilePath: string
  /** In milliseconds. */
  duration: number
}

interface Recording {
  recorder: NativeAudioRecorder
  startedAt: number
  isStopping: boolean
  limit?: ReturnType<typeof setTimeout>
}

const LONGEST_MS = 600_000

/** Records one file at a time. Nothing of an earlier recording is told. */
export function createRecorderManager(create: () => NativeAudioRecorder = createNativeAudioRecorder) {
  const folder = `_doc/tmp-${Date.now()}/recorder/`
  let current: Recording | undefined
  let onStop: ((file: RecordedFile) => void) | undefined
  let onError: ((error: unknown) => void) | undefined

  function drop({ limit }: Recording): void {
    clearTimeout(limit)
    current = undefined
  }

  /** Whoever hears of it may stop the recording at once, and gets what it holds until then. */
  function fail(recording: Recording, error: unknown): void {
    if (recording !== current) return
    onError?.(error)
    if (recording.isStopping) return
    drop(recording)
    try {
      recording.recorder.stop()
    } catch {
      // It has failed already.
    }
  }

  function requestStop(recording: Recording): void {
    if (recording !== current || recording.isStopping) return
    recording.isStopping = true
    clearTimeout(recording.limit)
    try {
      recording.recorder.stop()
    } catch (error) {
      fail(recording, error)
    }
  }

  function finish(recording: Recording, tempFilePath: string): void {
    if (recording !== current) return
    drop(recording)
    onStop?.({ tempFilePath, duration: monotonicNowMs() - recording.startedAt })
  }

  function start({ format, sampleRate, duration }: RecorderSettings): void {
    if (current && !current.isStopping) return onError?.(new Error(RECORDING_BUSY_MESSAGE))
    // The phone hasn't answered the last stop yet. Its answer to that one comes too late.
    if (current) drop(current)
    let recording: Recording
    try {
      recording = { recorder: create(), startedAt: monotonicNowMs(), isStopping: false }
    } catch (error) {
      return onError?.(error)
    }
    current = recording
    try {
      recording.recorder.record(
        { format, samplerate: String(sampleRate), filename: folder },
        (path) => finish(recording, path),
        (error) => fail(recording, error),
      )
    } catch (error) {
      return fail(recording, error)
    }
    // It can have failed, or ended, before `record` has returned.
    if (recording !== current) return
    recording.limit = setTimeout(() => requestStop(recording), Math.max(0, Math.min(duration, LONGEST_MS)))
  }

  return {
    /** All events belong to the latest recording. */
    scopedCallbacks: true,
    start,
    stop: () => current && requestStop(current),
    /** How loud it is now, from 0 to 1. */
    getAmplitude: (): number => current?.recorder.getAmplitude?.() ?? 0,
    onStop: (listener: (file: RecordedFile) => void) => void (onStop = listener),
    onError: (listener: (error: unknown) => void) => void (onError = listener),
  }
}
