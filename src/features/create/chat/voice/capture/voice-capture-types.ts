import type { RecorderSettings } from '@/platform/recorder/recorder-manager'

export type VoiceFailureReason =
  | 'busy'
  | 'permission_denied'
  | 'record_failed'
  | 'too_short'
  | 'empty'
  | 'failed'
  | 'unauthorized'
  | 'points-insufficient'
  | 'format'

export interface VoiceFailure {
  ok: false
  reason: VoiceFailureReason
  /** For the user; can be empty. */
  message: string
}

/** How a take has ended. */
export type VoiceResult = { ok: true } | VoiceFailure

export type VoiceRecognition = { ok: true; text: string; duration?: number } | VoiceFailure

/** A take that is kept as it was spoken. Its receiver owns the file. */
export interface CapturedVoiceSegment {
  filePath: string
  durationMs: number
  recordedAt: number
  /** What the recorder has to say about it, untouched. */
  capture?: unknown
  /** Deletes the recording. */
  cleanup?(): void
}

export interface RecorderReport {
  tempFilePath?: string
  /** What a browser records has no file yet. */
  audio?: Blob
  /** In milliseconds. */
  duration?: number
  capture?: unknown
  cleanup?(): void
}

/** What records a take. It may report within `start` and `stop`. */
export interface VoiceRecorder {
  start(settings: RecorderSettings): void
  stop(): void
  cancel?(): void
  onStart?(listener: () => void): void
  onStop?(listener: (report: RecorderReport) => void): void
  onError?(listener: (error: unknown) => void): void
  /** From 0 to 1. */
  getAmplitude?(): number
  /** It never reports what became of an earlier recording. */
  scopedCallbacks?: boolean
}

export const VOICE_RECORDING_LIMIT_MS = 180_000
export const VOICE_RECORDER_SETTINGS: RecorderSettings = {
  format: 'aac',
  sampleRate: 16_000,
  numberOfChannels: 1,
  encodeBitRate: 48_000,
  duration: VOICE_RECORDING_LIMIT_MS,
}

export const VOICE_TOO_SHORT_MESSAGE = '录音太短，请多说几句再发送'
export const VOICE_RECORD_FAILED_MESSAGE = '这次没能完成录音，请重新录一次'

export const voiceProblem = (reason: VoiceFailureReason, message: string): VoiceFailure => ({
  ok: false,
  reason,
  message,
})
export const recordFailed = (): VoiceFailure => voiceProblem('record_failed', VOICE_RECORD_FAILED_MESSAGE)
