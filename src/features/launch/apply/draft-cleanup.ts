/*
 * Clears away drafts, their sound files, open uploads and the list of submitted samples, for one
 * drama or a whole account. The deleting steps run through `failureOf`, which turns a thrown error
 * into a result with a reason, and the first failure ends the work. `discard` and `clear` both use
 * `removeDraft` and also sweep retired takes: `discard` before the draft, `clear` after drafts and
 * samples. The order matters, because it decides what a later try can still find.
 */
import { chineseTextOr } from '@/lib/chinese-text'
import type { CeremonyFiles } from './ceremony-files'
import type { CeremonyRecording } from './ceremony-recording'
import type { CeremonyDraft } from './draft-rules'
import type { DraftShelf } from './draft-shelf'
import type { createRetiredTakes } from './retired-takes'

interface CleanupFailure {
  ok: false
  reasonCode: 'upload_abort_failed' | 'file_delete_failed' | 'storage_failed'
  /** What was cleared away stays so; the next try does the rest. */
  retryable: true
  message: string
}
interface Cleaned {
  ok: true
  deletedFiles: number
  deletedDrafts: number
  deletedSubmitted: number
}
export type CeremonyCleanupResult = Cleaned | CleanupFailure

const UPLOAD_STAYS = ['upload_abort_failed', '首映上传会话取消失败，请重试'] as const
const DRAFT_STAYS = ['storage_failed', '首映草稿清理失败，请重试'] as const
const FILE_STAYS = ['file_delete_failed', '首映录音删除失败，请重试'] as const
const SAMPLE_STAYS = ['file_delete_failed', '已提交首映录音删除失败，请重试'] as const
const LIST_STAYS = ['storage_failed', '首映提交样本登记清理失败，请重试'] as const

type InTurn = <T>(action: () => Promise<T>) => Promise<T>

/** Null when it worked. */
async function failureOf(
  [reasonCode, fallback]: readonly [CleanupFailure['reasonCode'], string],
  work: () => Promise<unknown>,
): Promise<CleanupFailure | null> {
  try {
    await work()
    return null
  } catch (error) {
    const message = chineseTextOr(error instanceof Error && error.message, fallback)
    return { ok: false, reasonCode, message, retryable: true }
  }
}

const cleaned = (counts: Partial<Cleaned>): Cleaned => ({
  ok: true,
  deletedFiles: 0,
  deletedDrafts: 0,
  deletedSubmitted: 0,
  ...counts,
})

/** Deletes what somebody no longer wants to keep, or may no longer be kept. */
export function createDraftCleanup(
  shelf: DraftShelf,
  files: CeremonyFiles,
  retired: ReturnType<typeof createRetiredTakes>,
) {
  async function removeTake(take: CeremonyRecording): Promise<void> {
    // A file that is already gone counts as removed, so a retry gets past it. If deleting throws,
    // the retired entry isn't touched.
    await files.remove(take)
    await shelf.removeRetired(take)
  }

  /** The file goes last: if the app is closed before, it still knows of it. */
  async function removeDraft(
    { dramaId, recording, uploadSessionId }: CeremonyDraft,
    inTurn: InTurn = (action) => action(),
  ): Promise<CeremonyCleanupResult> {
    // `failureOf` gives null on success, and a draft without an upload or a recording skips that
    // step, so the chain runs on until something fails or the counts are reached. `||` also passes
    // over an empty session id, which `??` would return.
    return (
      (uploadSessionId && (await failureOf(UPLOAD_STAYS, () => files.endUpload(uploadSessionId)))) ||
      (await failureOf(DRAFT_STAYS, () => inTurn(() => shelf.removeDraft(dramaId)))) ||
      (recording && (await failureOf(FILE_STAYS, () => removeTake(recording)))) ||
      cleaned({ deletedFiles: recording ? 1 : 0, deletedDrafts: 1 })
    )
  }

  return {
    removeDraft,

    /** One drama's draft with its voice. Only the draft itself has to wait for its turn. */
    async discard(dramaId: string, inTurn?: InTurn): Promise<CeremonyCleanupResult> {
      // Set from inside the step, because `failureOf` hands back only failures.
      let swept = 0
      const draft = await shelf.readDraft(dramaId)
      const failure = await failureOf(FILE_STAYS, async () => void (swept = await retired.sweep(dramaId)))
      if (failure || !draft) return failure ?? cleaned({ deletedFiles: swept })
      const result = await removeDraft(draft, inTurn)
      // With 2 swept files and a draft that has a recording, this gives 1 + 2 = 3.
      return result.ok ? { ...result, deletedFiles: result.deletedFiles + swept } : result
    },

    /** Everything of an account that is being closed. */
    async clear(): Promise<CeremonyCleanupResult> {
      const total = cleaned({})
      for (const draft of await shelf.listDrafts()) {
        const result = await removeDraft(draft)
        if (!result.ok) return result
        total.deletedFiles += result.deletedFiles
        total.deletedDrafts += 1
      }
      // Read before the list is removed, as it names the files to delete and gives the count. With
      // 2 drafts that have a recording each, 1 swept file and 3 samples, `deletedFiles` ends at 2
      // + 1 + 3 = 6.
      const samples = await shelf.listSubmitted()
      return (
        (await failureOf(SAMPLE_STAYS, async () => {
          // One failure here leaves the list in place, so the next try still knows the samples.
          for (const { recording } of samples) await removeTake(recording)
        })) ??
        (await failureOf(LIST_STAYS, () => shelf.removeSubmitted())) ??
        (await failureOf(FILE_STAYS, async () => void (total.deletedFiles += await retired.sweep()))) ??
        (await failureOf(UPLOAD_STAYS, async () => {
          // Takes still listed after a sweep that didn't throw make this a failure too.
          if ((await shelf.listRetired()).length > 0) throw new Error('uploads_left')
        })) ?? { ...total, deletedFiles: total.deletedFiles + samples.length, deletedSubmitted: samples.length }
      )
    },
  }
}
