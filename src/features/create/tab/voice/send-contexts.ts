import { androidVoiceRecorder } from '@/platform/android-voice-recorder'
import { writeLog } from '@/platform/log'
import { newClientRequestId } from '../../chat/history/chat-rules'
import { getVoiceArchive, putVoiceArchive } from '../../chat/voice/archive/voice-archives'
import { startVoiceOutboxWorker } from '../../chat/voice/archive/voice-outbox-worker'
import { createGuardedVoiceClient } from '../../chat/voice/delivery/guarded-voice-client'
import { createVoiceMessageApi } from '../../chat/voice/delivery/voice-message-api'
import { releaseRecording } from '../../chat/voice/outbox/own-recordings'
import { resolveVoiceOutboxFile } from '../../chat/voice/outbox/voice-outbox-files'
import type { VoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-entry'
import { putVoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-records'
import type { VoiceSendContext } from '../../chat/voice/sending/voice-send-types'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'

/** The lines of the log are found by this name. */
export const LOG_SOURCE = 'pages/create/create-entry'

export interface ContextOptions {
  /** The owner of the recording; without one, the owner of the chat. */
  ownerId?: string
  /** The input that it belongs to. Without one, it goes on also when the user says something else. */
  token?: number
  clientRequestId?: string
  isCurrent?(): boolean
  signal?: AbortSignal
}

interface ContextParts {
  visit: Visit
  room: ConversationRoom
  /** An entry has got further. */
  onProgress(): void
  /** The server has a message that may be more than a word to the interviewer. */
  onReceipt?(entry: VoiceOutboxEntry): unknown
}

export type VoiceContexts = (options?: ContextOptions) => VoiceSendContext

/** What the sending of a voice message may use. A context outlives its visit, and does nothing to the page then. */
export function createVoiceContexts({ visit, room, onProgress, onReceipt }: ContextParts): VoiceContexts {
  const { conversation, requests } = room
  const { principalUserId, currentChatId, messages } = conversation

  return ({ token, signal, isCurrent = () => true, ...given } = {}) => {
    const { ownerId = principalUserId.value, clientRequestId } = given
    const chatId = currentChatId.value
    const isSameVisit = visit.captureVisit()
    const isActive = (): boolean =>
      isCurrent() && isSameVisit() && principalUserId.value === ownerId && currentChatId.value === chatId
    const isForeground = (): boolean => isActive() && token !== undefined && conversation.isInputIntentCurrent(token)
    const client = createGuardedVoiceClient(isActive)

    return {
      requests,
      isActive,
      ...(chatId && { talk: { chatId, takeBack: conversation.takeBackVoice } }),
      historyAfterSeq: newestSeq(messages.value),
      ...(signal && { readSignal: signal }),
      ...(token !== undefined && { isForeground }),
      identity: {
        newClientRequestId: () => clientRequestId ?? newClientRequestId(),
        newVoiceMessageId: newClientRequestId,
      },
      store: { write: putVoiceOutboxEntry },
      delivery: createVoiceMessageApi({ client, isCurrent: isActive }),
      archive: { enqueue: (entry) => keepSound(ownerId, entry), wake: startVoiceOutboxWorker },
      async persistRecording({ filePath, filename }) {
        if (androidVoiceRecorder()?.ownsRecording(ownerId, filePath)) return filePath
        return (await resolveVoiceOutboxFile(filePath, filename)) ?? ''
      },
      releaseRecording: (path) => releaseRecording(ownerId, path),
      // Messages go ahead of their sound, so hardly any comes this way.
      upload: async (segment, options) =>
        (await import('./upload-take')).uploadTake({ owner: ownerId, client, isActive }, segment, options),
      onDispatch({ clientRequestId: requestId }) {
        if (token !== undefined && isForeground() && chatId) {
          conversation.noteInputDispatch({ ownerId, chatId, requestId, inputToken: token })
        }
      },
      onReceiptPersisted: (entry) => isForeground() && onReceipt?.(entry),
      onProgress(stage, entry) {
        logProgress(stage, entry)
        if (isActive()) onProgress()
      },
    }
  }
}

const newestSeq = (rows: readonly { seq?: number }[]): number =>
  Math.max(0, ...rows.map(({ seq }) => seq ?? 0).filter(Number.isSafeInteger))

/** Sees to it that the sound follows its message. */
function keepSound(ownerId: string, entry: VoiceOutboxEntry): boolean {
  const { voiceMessageId, chatId, filePath, filename, mimeType } = entry
  const known = getVoiceArchive(ownerId, voiceMessageId)
  const recording = { chatId, filePath, filename, mimeType } as const
  if (!known) {
    return putVoiceArchive({ ownerId, voiceMessageId, ...recording, state: 'pending', attempts: 0, retryAt: 0 })
  }
  return Object.entries(recording).every(([name, value]) => known[name as keyof typeof recording] === value)
}

function logProgress(stage: string, { voiceMessageId, recordedAt }: VoiceOutboxEntry): void {
  const told = JSON.stringify({ voiceMessageId, stage, elapsedSinceIntentMs: Date.now() - recordedAt })
  writeLog({ level: 'info', source: LOG_SOURCE, message: `[creation_voice_checkpoint] ${told}` })
}
