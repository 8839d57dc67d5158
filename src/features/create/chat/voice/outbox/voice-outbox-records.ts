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

/**
 * Takes an entry along to the chat in which the talk goes on: in one write, and under a new name, because the server may
 * know the old one. What it answered stays behind.
 */
export function moveVoiceEntry(
  owner: string,
  entry: VoiceOutboxEntry,
  place: Pick<VoiceOutboxEntry, 'chatId' | 'voiceMessageId'>,
): VoiceOutboxEntry | null {
  const moved: VoiceOutboxEntry = {
    ...entry,
    ...place,
    creationDeliveryRef: undefined,
    review: undefined,
    streamSessionId: undefined,
    uploadSessionId: undefined,
    deliveryRevision: undefined,
  }
  return voiceOutboxStore.put(owner, moved) ? moved : null
}

/** The entry that was sent most often, the last one among equals. */
export function latestVoiceDelivery(owner: string, voiceMessageId: string): VoiceOutboxEntry | null {
  const entries = readVoiceOutbox(owner).filter((entry) => entry.voiceMessageId === voiceMessageId)
  entries.sort((first, second) => second.attempts - first.attempts || second.updatedAt - first.updatedAt)
  return entries[0] ?? null
}

/**
 * Merges a change into a stored entry and gives the entry as it is now. A member that is set to undefined is cleared.
 * Null: there is no such entry, or the change is refused and nothing has changed.
 */
export function updateVoiceOutboxRecord(
  owner: string,
  clientRequestId: string,
  patch: Partial<VoiceOutboxEntry>,
  now = Date.now(),
): VoiceOutboxEntry | null {
  const known = getVoiceOutboxEntry(owner, clientRequestId)
  const changed = known && { ...known, ...patch, updatedAt: now }
  if (!changed || changed.clientRequestId !== clientRequestId) return null
  return putVoiceOutboxEntry(owner, changed) ? (getVoiceOutboxEntry(owner, clientRequestId) ?? null) : null
}

/** Takes away what the chat's history shows by now, and gives how many entries that were. Their recordings stay. */
export function pruneDeliveredVoiceEntries(
  owner: string,
  historyEventIds: readonly string[],
  preservedIds: readonly string[] = [],
): number {
  const isDone = (entry: VoiceOutboxEntry): boolean =>
    entry.stage === 'awaiting-history' &&
    !preservedIds.includes(entry.clientRequestId) &&
    (!entry.review || entry.reviewIntentHandedOff === true) &&
    historyEventIds.includes(entry.userMessageEventId ?? '')
  const done = readVoiceOutbox(owner).filter(isDone)
  for (const { clientRequestId } of done) voiceOutboxStore.remove(owner, clientRequestId)
  return done.length
}
