import type { Ref } from 'vue'
import type { VoicePlaybackState } from '../../chat/speech/voice-playback'

/** A voice message that somebody wants to hear. */
export interface VoiceReplayRequest {
  voiceMessageId: string
  /** The open chat, when it names none. */
  chatId?: string
  /** Without one, or when it has expired, the server is asked for another. */
  audioUrl?: string | null
  durationMs: number
}

/** Plays the chat's voice messages, one at a time. */
export interface VoiceReplay {
  readonly view: Readonly<Ref<VoicePlaybackState>>
  /** Plays it from the start; the message that is heard just now is paused, and goes on where it was. */
  toggle(request: VoiceReplayRequest): void
  interrupt(): void
}
