import { newClientRequestId } from '../../chat/history/chat-rules'
import type { VoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-entry'
import type { CapturedVoiceSegment } from '../../chat/voice/capture/voice-capture-types'
import type { RecordedVoiceSegment, VoiceCaptureIdentity } from '../../chat/voice/sending/voice-send-types'

/** For whom, and for what, a take was begun. It stays so, wherever the page is when the take ends. */
export interface TakeOrigin {
  ownerId: string
  chatId: string
  /** Names the input. */
  token: number
  /** Whether the page is still where the take began. */
  isHere(): boolean
  /** The summary that "yes" would confirm. */
  review?: VoiceOutboxEntry['review']
  /** The question that this answers. */
  creationDeliveryRef?: VoiceCaptureIdentity['creationDeliveryRef']
}

/** The names under which a take is streamed, stored and sent. */
export const identifyTake = ({ ownerId, chatId, ...purpose }: TakeOrigin): VoiceCaptureIdentity => ({
  ownerId,
  chatId,
  ...purposeOf(purpose),
  voiceMessageId: newClientRequestId(),
  clientRequestId: newClientRequestId(),
  streamSessionId: newClientRequestId(),
})

/** Who answers a question confirms nothing else. */
function purposeOf({ review, creationDeliveryRef }: Pick<TakeOrigin, 'review' | 'creationDeliveryRef'>) {
  if (creationDeliveryRef) return { creationDeliveryRef }
  return review ? { review } : {}
}

const MIME_TYPES: Readonly<Record<string, string>> = {
  wav: 'audio/wav',
  mp3: 'audio/mpeg',
  aac: 'audio/aac',
  ogg: 'audio/ogg',
  opus: 'audio/ogg',
  webm: 'audio/webm',
}

/** Name and type of a recording, from the path that its recorder gave it. */
export function describeRecording(filePath: string): Pick<RecordedVoiceSegment, 'filename' | 'mimeType'> {
  const extension = /\.([a-z\d]+)$/i.exec(filePath.trim())?.[1]?.toLowerCase() ?? 'm4a'
  return { filename: `voice-message.${extension}`, mimeType: MIME_TYPES[extension] ?? 'audio/mp4' }
}

export function segmentOf(taken: CapturedVoiceSegment, origin: TakeOrigin): RecordedVoiceSegment {
  const { filePath, durationMs, recordedAt } = taken
  // Only Android's recorder gives one, and it has it from `identifyTake`.
  const capture = taken.capture as VoiceCaptureIdentity | undefined
  return {
    filePath,
    durationMs,
    recordedAt,
    ...describeRecording(filePath),
    ...purposeOf(origin),
    ...(capture && { capture }),
  }
}
