import type { CeremonyRecording } from './ceremony-recording'

/** What an author does with their draft right now, besides writing. */
export type DraftAction = 'requesting-microphone' | 'choosing-audio' | 'deleting'

/** What the recorder does, and the take that it or the draft holds. */
export interface CeremonyRecorderView {
  readonly phase: 'idle' | 'recording' | 'recorded' | 'playing'
  readonly recording: CeremonyRecording | null
}

/** What is known of an author's own voice. */
export interface VoiceView {
  readonly recorderState: CeremonyRecorderView
  /** The server has accepted a sample for this draft. */
  readonly hasUploadedSample: boolean
  /** 30 heights from 0 to 1, once they are known. */
  readonly waveform: readonly number[] | null
  /** From 0 to 1. */
  readonly playbackProgress: number
  /** Nothing can be recorded here. */
  readonly appRequired: boolean
  readonly canChooseAudio: boolean
}
