/*
 * Turns drama ids and file paths into storage keys under one account's hash, and passes what is
 * read through the record readers, so foreign or unreadable drafts come back as null. Drafts and
 * retired takes have a key each, while the submitted samples share one list. Writes store what
 * they are given without checking it, so a draft has to be normalized before it gets here.
 */
import type { StorageKeyLister } from '@/platform/storage'
import { encodeUtf8 } from '@/lib/encoding'
import { sha256Hex } from '@/lib/sha256'
import type { CeremonyRecording } from './ceremony-recording'
import {
  readCeremonyDraft,
  readRetiredRecording,
  readSubmittedSamples,
  type RetiredCeremonyRecording,
  type SubmittedCeremonySample,
} from './draft-records'
import type { CeremonyDraft } from './draft-rules'

const hashOf = (text: string): string => sha256Hex(encodeUtf8(text))

export type DraftShelf = ReturnType<typeof createDraftShelf>

/** Where the drafts, submitted samples and retired files of one account are written down, and nothing else. */
export function createDraftShelf(accountId: string, storage: StorageKeyLister) {
  const prefixOf = (kind: string): string => `lumo.cache.premiere-ceremony.${kind}.${hashOf(accountId)}`
  // The first two are prefixes and end in a dot; the last is a whole key.
  const [drafts, retired, submitted] = [`${prefixOf('draft')}.`, `${prefixOf('retired')}.`, prefixOf('submitted')]
  // Trimmed and encoded, so " heavy rain" and "heavy rain" both end in "heavy%20rain".
  const draftKey = (dramaId: string): string => drafts + encodeURIComponent(dramaId.trim())
  const retiredKey = ({ savedFilePath }: CeremonyRecording): string => retired + hashOf(savedFilePath)

  // One failed read fails the whole list, whereas an entry that `read` turns into null is just
  // left out.
  async function readAll<T>(prefix: string, read: (stored: unknown, key: string) => T | null): Promise<T[]> {
    const keys = (await storage.listKeys()).filter((key) => key.startsWith(prefix))
    const entries = await Promise.all(keys.map(async (key) => read(await storage.read(key), key)))
    return entries.filter((entry) => entry !== null)
  }

  return {
    async readDraft(dramaId: string): Promise<CeremonyDraft | null> {
      const draft = readCeremonyDraft(await storage.read(draftKey(dramaId)), accountId)
      return draft?.dramaId === dramaId.trim() ? draft : null
    },
    writeDraft: (draft: CeremonyDraft) => storage.write(draftKey(draft.dramaId), draft),
    removeDraft: (dramaId: string) => storage.remove(draftKey(dramaId)),
    listDrafts: () =>
      readAll(drafts, (stored, key) => {
        const draft = readCeremonyDraft(stored, accountId)
        // A draft kept under another drama's key is skipped, since removing it by its own id would
        // miss that key.
        return draft && draftKey(draft.dramaId) === key ? draft : null
      }),

    listSubmitted: async (): Promise<SubmittedCeremonySample[]> =>
      readSubmittedSamples(await storage.read(submitted), accountId),
    // Replaces the whole list, so the samples to keep have to be read first and passed in again.
    writeSubmitted: (samples: readonly SubmittedCeremonySample[]) => storage.write(submitted, samples),
    removeSubmitted: () => storage.remove(submitted),

    readRetired: async (take: CeremonyRecording) => readRetiredRecording(await storage.read(retiredKey(take))),
    writeRetired: (take: RetiredCeremonyRecording) => storage.write(retiredKey(take.recording), take),
    removeRetired: (take: CeremonyRecording) => storage.remove(retiredKey(take)),
    listRetired: () => readAll(retired, readRetiredRecording),
  }
}
