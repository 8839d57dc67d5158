import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { storage } from '@/platform/storage'
import { createNamespacedStore } from '../../record-store/namespaced-store'

const finite = v.pipe(v.number(), v.finite())

const archiveSchema = v.object({
  ownerId: nonEmpty,
  voiceMessageId: nonEmpty,
  chatId: nonEmpty,
  filePath: nonEmpty,
  filename: v.string(),
  mimeType: v.string(),
  state: v.picklist(['pending', 'verifying', 'ready', 'failed']),
  attempts: finite,
  /** In epoch milliseconds. */
  retryAt: finite,
})

/** A recording whose message is in the chat already, and whose sound still has to reach the server. */
export type VoiceArchive = v.InferOutput<typeof archiveSchema> & {
  sessionId?: string
  mediaId?: string
  failureCode?: string
}

export const isVoiceArchiveRecord = (value: unknown): value is VoiceArchive => v.is(archiveSchema, value)

export const VOICE_ARCHIVE_CANCELLED = 'voice_archive_cancelled'

export const voiceArchiveStore = createNamespacedStore<VoiceArchive>({
  namespace: 'lumo.voice-archives.v2',
  identity: ({ voiceMessageId }) => voiceMessageId,
  valid: isVoiceArchiveRecord,
  legacy(owner) {
    const stored = storage.get(`lumo.voice-archives.v1:${owner}`) ?? ''
    if (stored === '') return []
    if (!Array.isArray(stored) || !stored.every(isVoiceArchiveRecord)) throw new Error('voice_archive_unreadable')
    return stored.filter(({ ownerId }) => ownerId === owner)
  },
})

export const readVoiceArchives = (owner: string): VoiceArchive[] =>
  voiceArchiveStore.read(owner).records.filter(({ ownerId }) => ownerId === owner)

export function getVoiceArchive(owner: string, voiceMessageId: string): VoiceArchive | undefined {
  const archive = voiceArchiveStore.get(owner, voiceMessageId)
  return archive?.ownerId === owner ? archive : undefined
}

/** An archive keeps its chat and its file. False: refused, nothing has changed. */
export function putVoiceArchive(archive: VoiceArchive): boolean {
  const known = getVoiceArchive(archive.ownerId, archive.voiceMessageId)
  const fixed = ['chatId', 'filePath', 'filename', 'mimeType'] as const
  if (known && fixed.some((name) => known[name] !== archive[name])) return false
  return voiceArchiveStore.put(archive.ownerId, archive)
}

/** Notes a step of the upload. Fails when the archive was cancelled or removed meanwhile, or when the note is refused. */
export function checkpointVoiceArchive(
  { ownerId, voiceMessageId }: VoiceArchive,
  change: Partial<Pick<VoiceArchive, 'state' | 'attempts' | 'retryAt' | 'sessionId' | 'mediaId' | 'failureCode'>>,
): void {
  const known = getVoiceArchive(ownerId, voiceMessageId)
  if (!known || known.failureCode === VOICE_ARCHIVE_CANCELLED) throw new Error(VOICE_ARCHIVE_CANCELLED)
  if (!putVoiceArchive({ ...known, ...change })) throw new Error('voice_archive_checkpoint_failed')
}

/**
 * Has an upload tried at once, also one that was given up: the message is on its way now, and the server doesn't wait long
 * for its sound.
 */
export function hurryVoiceArchive(owner: string, voiceMessageId: string): void {
  const archive = getVoiceArchive(owner, voiceMessageId)
  if (!archive || archive.failureCode === VOICE_ARCHIVE_CANCELLED) return
  const anew = { state: 'pending', sessionId: undefined, failureCode: undefined } as const
  putVoiceArchive({ ...archive, ...(archive.state === 'failed' && anew), attempts: 0, retryAt: 0 })
}

/** Cancelling twice only writes down again what may not have been written the first time. */
export function cancelVoiceArchive(owner: string, voiceMessageId: string): boolean {
  const archive = getVoiceArchive(owner, voiceMessageId)
  if (!archive) return true
  if (archive.state !== 'failed' || archive.failureCode !== VOICE_ARCHIVE_CANCELLED) {
    return putVoiceArchive({ ...archive, state: 'failed', failureCode: VOICE_ARCHIVE_CANCELLED })
  }
  voiceArchiveStore.flushEntry(owner, voiceMessageId)
  return true
}

export const removeVoiceArchive = (owner: string, voiceMessageId: string): void =>
  voiceArchiveStore.remove(owner, voiceMessageId)
