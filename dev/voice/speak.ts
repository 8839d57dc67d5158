import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { getVoiceArchive, putVoiceArchive } from '@/features/create/chat/voice/archive/voice-archives'
import { startVoiceOutboxWorker } from '@/features/create/chat/voice/archive/voice-outbox-worker'
import type { CapturedVoiceSegment } from '@/features/create/chat/voice/capture/voice-capture-types'
import { createVoiceMessageApi } from '@/features/create/chat/voice/delivery/voice-message-api'
import { resolveVoiceOutboxFile } from '@/features/create/chat/voice/outbox/voice-outbox-files'
import { putVoiceOutboxEntry, readVoiceOutbox } from '@/features/create/chat/voice/outbox/voice-outbox-records'
import type { VoiceOutboxEntry } from '@/features/create/chat/voice/outbox/voice-outbox-entry'

/** A chat of the sample person that `?as=linwan` signs in. */
const chatId = 'chat-grandma-1'
const owner = (): string => getConsumerLoginIdentity()?.userId ?? ''

export const readKept = (): VoiceOutboxEntry[] => readVoiceOutbox(owner())

/** Keeps a take before anything else happens to it. */
export async function keepTake(segment: CapturedVoiceSegment): Promise<void> {
  const filename = `take.${segment.filePath.split('.').pop()}`
  const filePath = await resolveVoiceOutboxFile(segment.filePath, filename)
  if (!filePath) throw new Error('The recording could not be kept')
  const { durationMs, recordedAt } = segment
  const [clientRequestId, voiceMessageId] = [crypto.randomUUID(), crypto.randomUUID()]
  putVoiceOutboxEntry(owner(), {
    ...{ chatId, clientRequestId, voiceMessageId, filePath, filename, mimeType: 'audio/wav', durationMs, recordedAt },
    ...{ stage: 'recorded', attempts: 0, updatedAt: recordedAt },
  })
}

/** Sends everything that is kept; what was sent already stays one message. */
export async function sendKept(): Promise<void> {
  for (const entry of readKept()) {
    const { clientRequestId, voiceMessageId, filePath, filename, mimeType, durationMs } = entry
    const archive = { ownerId: owner(), voiceMessageId, chatId, filePath, filename, mimeType }
    if (!getVoiceArchive(owner(), voiceMessageId)) {
      putVoiceArchive({ ...archive, state: 'pending', attempts: 0, retryAt: 0 })
    }
    const message = { chatId, clientRequestId, voiceMessageId, durationMs }
    await createVoiceMessageApi()
      .sendStreamVoiceMessage(message)
      .catch(() => undefined)
  }
  startVoiceOutboxWorker()
}
