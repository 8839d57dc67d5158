/*
 * Makes chat rows from voice items of the history. A record that can't be read still gives a row
 * with a placeholder bubble, so the message doesn't vanish from the chat.
 */
import { isObjectRecord } from '@/lib/object-record'
import type { HistoryItem } from '../api/chat-records'
import type { ChatDisplayMessage } from './display-message'
import { normalizeVoiceBubble, voiceBubbleFromHistory, type VoiceBubble } from './voice-bubble'

/** The row of a voice message that the history holds; null for every other item. */
export function voiceMessageFromHistory(item: HistoryItem): ChatDisplayMessage | null {
  // The id is read before the full decoding, so a record that is damaged elsewhere keeps its own
  // id.
  const { voiceMessageId } = isObjectRecord(item.voice) ? item.voice : {}
  const knownId = typeof voiceMessageId === 'string' ? voiceMessageId.trim() : ''
  if (item.role !== 'user' || (item.kind !== 'voice' && !knownId)) return null
  const bubble =
    voiceBubbleFromHistory(item.voice) ??
    unreadableBubble(knownId || `unavailable-${item.userMessageEventId ?? item.seq}`)
  // An unreadable date gives NaN, which becomes 0 so that times stay comparable.
  return voiceRow(bubble, {
    clientRequestId: item.clientRequestId,
    inputAttemptId: item.inputAttemptId,
    userMessageEventId: item.userMessageEventId,
    seq: item.seq,
    timestamp: Date.parse(item.createdAt) || 0,
  })
}

/**
 * The fixed members come after the spread, so the given row can't override them.
 */
export const voiceRow = (
  bubble: VoiceBubble,
  row: Pick<ChatDisplayMessage, 'timestamp'> & Partial<ChatDisplayMessage>,
): ChatDisplayMessage => ({ ...row, id: `voice-${bubble.voiceMessageId}`, role: 'user', content: '', voice: bubble })

const unreadableBubble = (voiceMessageId: string): VoiceBubble =>
  normalizeVoiceBubble({
    voiceMessageId,
    durationMs: 0,
    state: 'ready',
    waveformState: 'absent',
    archiveState: 'pending',
  })
