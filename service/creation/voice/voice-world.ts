import type { VoiceMessageInput } from '@/features/create/chat/voice/delivery/voice-message-records'
import type { World } from '../../world'
import { createListener, type Sound } from './hearing'

/** As the app's own schema takes it, and a little stricter. */
export type SpokenStatus = VoiceMessageInput & {
  clientRequestId: string
  /** The latest attempt. */
  deliveryRequestId: string
  mediaId: string | null
  transcript: string
  userMessageEventId: string | null
}

/** A message that was spoken, from the first word of it on. */
export interface SpokenMessage {
  /** What came of it for the story, beside the reply. */
  outcome?: object
  ownerId: string
  status: SpokenStatus
  receivedAtMs: number
  /** What has arrived of it. */
  sound?: Sound
}

/** A recording that arrives while it is made. */
export interface VoiceStream {
  sessionId: string
  ownerId: string
  pieces: Uint8Array[]
  /** Heard to its end. */
  sound?: Sound
}

/** What goes wrong with the next stream. */
export const STREAM_FAULTS = ['silent', 'close', 'no-final'] as const
export type StreamFault = (typeof STREAM_FAULTS)[number]

export interface VoiceWorld {
  messages: Map<string, SpokenMessage>
  streams: Map<string, VoiceStream>
  streamFaults: StreamFault[]
  /** What is heard in the next recordings, in place of their sound. */
  nextTexts: string[]
  listen(sound: Sound): string
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
interface WithVoices {
  voices?: VoiceWorld
}

export function voicesOf(world: World): VoiceWorld {
  const holder: World & WithVoices = world
  return (holder.voices ??= {
    messages: new Map(),
    streams: new Map(),
    streamFaults: [],
    nextTexts: [],
    listen: createListener(),
  })
}
