import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import type { ChatDisplayMessage } from '../messages/display-message'
import type { VoiceBubble } from '../messages/voice-bubble'

type KeptVoice = Omit<VoiceBubble, 'audioUrl' | 'playback' | 'progress' | 'playbackError' | 'expanded'>

/** A row as it is kept on the phone, so that the next visit has something to show at once. */
export interface CachedChatMessage {
  id: string
  role: 'user' | 'assistant'
  content: string
  timestamp: number
  seq?: number
  userMessageEventId?: string
  /** By it, the phone finds the message of which it still keeps a record, and shows it once. */
  inputAttemptId?: string
  voice?: KeptVoice
  /** There is a line below it, which must not push it up when it comes back. */
  materialCountReserved?: boolean
}

const voiceSchema = v.object({
  voiceMessageId: nonEmpty,
  durationMs: v.pipe(v.number(), v.finite(), v.minValue(0)),
  state: v.picklist(['uploading', 'sending', 'failed', 'ready']),
})
const cachedSchema = v.pipe(
  v.object({
    id: nonEmpty,
    role: v.picklist(['user', 'assistant']),
    timestamp: v.number(),
    content: v.string(),
    voice: v.optional(voiceSchema),
  }),
  v.check(({ role, content, voice }) => (voice ? role === 'user' : content !== '')),
)

export const isCachedChatMessage = (value: unknown): value is CachedChatMessage => v.is(cachedSchema, value)

const isPlace = (seq: number | undefined): boolean => Number.isSafeInteger(seq) && Number(seq) >= 0

/** The rows that the server knows. What is still on its way is in the journal. */
export function historyCacheMessages(
  messages: readonly (ChatDisplayMessage | CachedChatMessage)[],
): CachedChatMessage[] {
  return messages.filter(isLasting).map(keptRow)
}

function keptRow(message: ChatDisplayMessage | CachedChatMessage): CachedChatMessage {
  const { id, role, content, timestamp, seq, voice } = message
  const { userMessageEventId, inputAttemptId, materialCountReserved } = message
  return {
    id,
    role,
    content,
    timestamp,
    ...(isPlace(seq) && { seq }),
    ...(userMessageEventId && { userMessageEventId }),
    ...(inputAttemptId && { inputAttemptId }),
    ...(voice && { voice: withoutPlayback(voice) }),
    ...(materialCountReserved && { materialCountReserved }),
  }
}

function isLasting(message: ChatDisplayMessage | CachedChatMessage): boolean {
  const { role, content, seq, userMessageEventId, voice } = message
  if ('kind' in message && message.kind === 'welcome') return false
  if (!content && !voice) return false
  return role === 'assistant' || Boolean(voice || userMessageEventId || isPlace(seq) || !message.id.startsWith('u-'))
}

function withoutPlayback(voice: VoiceBubble): KeptVoice {
  const {
    audioUrl: _url,
    playback: _playback,
    progress: _progress,
    playbackError: _error,
    expanded: _open,
    ...kept
  } = voice
  return kept
}
