import { ageMs, serverNowMs } from '@/platform/clock'
import { createStorageKeyLister, type StorageKeyLister } from '@/platform/storage'
import { createCeremonyFiles, type CeremonyFileStore } from './ceremony-files'
import { createPremiereCeremonyNative } from './ceremony-native'
import { isSameTake, type CeremonyRecording } from './ceremony-recording'
import { createDraftCleanup } from './draft-cleanup'
import { normalizeCeremonyDraft, type SubmittedCeremonySample } from './draft-records'
import type { CeremonyDraft } from './draft-rules'
import { createDraftShelf } from './draft-shelf'
import type { abortMediaUploadSession } from './premiere-application-api'
import { createRetiredTakes } from './retired-takes'

/** A draft that nobody has touched for so long goes, and its voice with it. */
const DRAFT_LIFE_MS = 30 * 24 * 3_600_000

/** Few drafts have an upload to end, so its call comes late. */
const abortLate: typeof abortMediaUploadSession = async (uploadSessionId) =>
  (await import('../launch-facade')).launchFacade.abortMediaUploadSession(uploadSessionId)

export interface CeremonyDraftStoreOptions {
  accountId: string
  storage?: StorageKeyLister
  fileStore?: CeremonyFileStore
  abortUpload?: typeof abortMediaUploadSession
}

export interface SubmittedDraft {
  draft: CeremonyDraft
  submittedAt?: string
}

export type CeremonyDraftStore = ReturnType<typeof createCeremonyDraftStore>

/**
 * The applications that one person is writing, with their voices. It keeps no order between two calls for the same drama: pages
 * use `draftLine`.
 */
export function createCeremonyDraftStore(options: CeremonyDraftStoreOptions) {
  const accountId = options.accountId.trim()
  if (!accountId) throw new Error('ceremony_draft_account_required')
  const {
    storage = createStorageKeyLister(),
    fileStore = createPremiereCeremonyNative(),
    abortUpload = abortLate,
  } = options
  const shelf = createDraftShelf(accountId, storage)
  const files = createCeremonyFiles({ accountId, fileStore, abortUpload })
  const retired = createRetiredTakes(shelf, files)
  const { removeDraft, discard, clear } = createDraftCleanup(shelf, files, retired)
  const sweepLater = (dramaId: string): void => void retired.sweep(dramaId).catch(() => undefined)

  async function withCurrentTake(draft: CeremonyDraft): Promise<CeremonyDraft> {
    if (!draft.recording) return draft
    const recording = await files.look(draft.recording)
    if (recording && isSameTake(recording, draft.recording)) return draft
    const next = { ...draft, recording }
    await shelf.writeDraft(next).catch(() => undefined)
    return next
  }

  return {
    accountId,
    read: shelf.readDraft,
    listDrafts: shelf.listDrafts,
    listSubmitted: shelf.listSubmitted,
    discard,
    clear,

    async save(draft: CeremonyDraft): Promise<CeremonyDraft> {
      const next = normalizeCeremonyDraft(draft, accountId)
      const { dramaId } = next
      const previous = await shelf.readDraft(dramaId)
      const old = previous?.recording
      const isReplaced = old && old.savedFilePath !== next.recording?.savedFilePath
      if (isReplaced) {
        const uploadSessionId = previous.uploadSessionId ?? undefined
        await shelf.writeRetired({ dramaId, recording: old, uploadSessionId })
      }
      await shelf.writeDraft(next)
      if (isReplaced) sweepLater(dramaId)
      return next
    },

    /** The draft as one can go on with it. What is of no use any more is cleared away. */
    async load(dramaId: string): Promise<CeremonyDraft | null> {
      if (!dramaId.trim()) return null
      sweepLater(dramaId)
      const draft = await shelf.readDraft(dramaId)
      if (!draft) return null
      const writtenAtMs = Date.parse(draft.updatedAt)
      // Nobody loses their voice to a clock that was set: it has to be old by the phone's time and by the server's.
      if (Math.min(ageMs(writtenAtMs), serverNowMs() - writtenAtMs) < DRAFT_LIFE_MS) return withCurrentTake(draft)
      // Nobody has to wait until the server has been told.
      if (draft.uploadSessionId) void files.endUpload(draft.uploadSessionId).catch(() => undefined)
      return (await removeDraft({ ...draft, uploadSessionId: null })).ok ? null : draft
    },

    /** Spares the file of a new take while `adopt` saves it in its draft, and deletes it when nothing came of that. */
    async whileFresh<T>(dramaId: string, recording: CeremonyRecording, adopt: () => Promise<T>): Promise<T> {
      try {
        return await retired.whileFresh({ dramaId, recording }, adopt)
      } finally {
        sweepLater(dramaId)
      }
    },

    /** The server has it: the draft goes. Its voice stays on the phone as long as the account, if it was used. */
    async markSubmitted({
      draft: submitted,
      submittedAt = '',
    }: SubmittedDraft): Promise<SubmittedCeremonySample | null> {
      const draft = normalizeCeremonyDraft(submitted, accountId)
      const { dramaId, recording, sampleAssetId, voiceMode } = draft
      const time = Number.isNaN(Date.parse(submittedAt)) ? new Date().toISOString() : submittedAt
      const owner = { schemaVersion: 1 as const, accountId, dramaId, sampleAssetId }
      const sample = recording && voiceMode !== 'standard' ? { ...owner, recording, submittedAt: time } : null
      if (sample) {
        const others = (await shelf.listSubmitted()).filter((other) => identityOf(other) !== identityOf(sample))
        await shelf.writeSubmitted([...others, sample])
      } else if (recording) await shelf.writeRetired({ dramaId, recording })
      await shelf.removeDraft(dramaId)
      if (!sample) sweepLater(dramaId)
      return sample
    },

    /** Uploads that may still be gone on with. */
    async listActiveUploadSessions(): Promise<string[]> {
      const drafts = await shelf.listDrafts()
      const active = drafts.filter(({ submissionPhase }) => ['uploading', 'unknown'].includes(submissionPhase))
      return [...new Set(active.flatMap(({ uploadSessionId }) => uploadSessionId ?? []))]
    },

    /** What the voices of this account take on the phone. */
    async usageBytes(): Promise<number> {
      const owners = [...(await shelf.listDrafts()), ...(await shelf.listSubmitted()), ...(await shelf.listRetired())]
      const sizes = owners.flatMap(({ recording }) =>
        recording ? [[recording.savedFilePath, recording.sizeBytes] as const] : [],
      )
      return [...new Map(sizes).values()].reduce((sum, size) => sum + size, 0)
    },
  }
}

const identityOf = ({ dramaId, sampleAssetId, recording }: SubmittedCeremonySample): string =>
  `${dramaId}:${sampleAssetId ?? recording.savedFilePath}`
