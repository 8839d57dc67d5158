/** How far the playing of a voice message is, as its bubble shows it. */
export interface VoicePlaybackState {
  /** Null while nothing plays. */
  voiceMessageId: string | null
  state: 'idle' | 'loading' | 'playing' | 'paused' | 'ended' | 'failed'
  /** From 0 to 1. */
  progress: number
  positionSeconds: number
  /** Set when it has failed. */
  errorCode?: VoicePlaybackErrorCode
}

export const IDLE_VOICE_PLAYBACK: Readonly<VoicePlaybackState> = {
  voiceMessageId: null,
  state: 'idle',
  progress: 0,
  positionSeconds: 0,
}

export type VoicePlaybackErrorCode =
  | 'download_expired'
  | 'download_invalid'
  | 'download_timeout'
  | 'download_failed'
  | 'playback_failed'
  | 'playback_timeout'
