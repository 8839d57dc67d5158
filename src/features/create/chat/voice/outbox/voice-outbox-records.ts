import { isObjectRecord } from '@/lib/object-record'
import { storage } from '@/platform/storage'
import { createNamespacedStore } from '../../record-store/namespaced-store'
import { isVoiceOutboxEntry, type VoiceOutboxEntry } from './voice-outbox-entry'

export class VoiceOutboxReadError extends Error {
  override readonly name = 'VoiceOutboxReadError'
  constructor(cause?: unknown) {
    super('voice_outbox_unavailable', { cause })
  }
}

/** Earlier versions kept all entries of an owner in one list. One bad entry makes it unreadable, and it stays. */
function legacy(owner: string): VoiceOutboxEntry[] {
  try {
    const stored = storage.get(`lumo.createChat.voiceOutbox.v1:${owner}`)
    if (stored === undefined || stored === null || stored === '') return []
    const entries = isObjectRecord(stored) && stored.version === 1 ? stored.entries : undefined
    if (Array.isArray(entries) && entries.every(isVoiceOutboxEntry)) return entries
  } catch (error) {
    throw new VoiceOutboxReadError(error)
  }
  throw new VoiceOutboxReadError()
}

export const voiceOutboxStore = createNamespacedStore<VoiceOutboxEntry>({
  namespace: 'lumo.createChat.voiceOutbox.v2',
  identity: ({ clientRequestId }) => clientRequestId,
  valid: isVoiceOutboxEntry,
  legacy,
})

export const readVoiceOutbox = (owner: string): VoiceOutboxEntry[] => voiceOutboxStore.read(owner).records
export const getVoiceOutboxEntry = (owner: string, clientRequestId: string): VoiceOutboxEntry | undefined =>
  voiceOutboxStore.get(owner, clientRequestId)

/** An entry keeps its chat, its voice message and the question that it answers. False: refused, nothing has changed. */
export function putVoiceOutboxEntry(owner: string, entry: VoiceOutboxEntry): boolean {
  if (!owner || !isVoiceOutboxEntry(entry)) return false
  const known = getVoiceOutboxEntry(owner, entry.clientRequestId)
  return (!known || isSameVoiceDelivery(known, entry)) && voiceOutboxStore.put(owner, entry)
}

function isSameVoiceDelivery(known: VoiceOutboxEntry, entry: VoiceOutboxEntry): boolean {
  return (
    known.chatId === entry.chatId &&
    known.voiceMessageId === entry.voiceMessageId &&
    known.creationDeliveryRef?.deliveryId === entry.creationDeliveryRef?.deliveryId
  )
}

/** The entry that was sent most often, the last one among equals. */
export function latestVoiceDelivery(owner: string, voiceMessageId: string): VoiceOutboxEntry | null {
  const entries = readVoiceOutbox(owner).filter((entry) => entry.voiceMessageId === voiceMessageId)
  entries.sort((first, second) => second.attempts - first.attempts || second.updatedAt - first.updatedAt)
  return entries[0] ?? null
}
