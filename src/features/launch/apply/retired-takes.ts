import type { CeremonyFiles } from './ceremony-files'
import type { RetiredCeremonyRecording } from './draft-records'
import type { DraftShelf } from './draft-shelf'

/**
 * Every file is written down here before a draft names it, so that none is left behind when the app is closed at any moment. It
 * is deleted once nothing needs it any more.
 */
export function createRetiredTakes(shelf: DraftShelf, files: CeremonyFiles) {
  /** Files that a draft is about to name. */
  const fresh = new Set<string>()

  async function isNeeded({ dramaId, recording }: RetiredCeremonyRecording): Promise<boolean> {
    // In this order: one that isn't fresh any more is named by now, if ever.
    if (fresh.has(recording.savedFilePath)) return true
    const owners = [await shelf.readDraft(dramaId), ...(await shelf.listSubmitted())]
    return owners.some((owner) => owner?.recording?.savedFilePath === recording.savedFilePath)
  }

  async function clearAway(take: RetiredCeremonyRecording): Promise<number> {
    if (await isNeeded(take)) return 0
    await files.remove(take.recording)
    try {
      // Its upload may have been written down since the list was read.
      const { uploadSessionId } = (await shelf.readRetired(take.recording)) ?? {}
      if (uploadSessionId) await files.endUpload(uploadSessionId)
      await shelf.removeRetired(take.recording)
    } catch {
      // Without a network the entry stays, and with it the upload that has to be ended.
    }
    return 1
  }

  return {
    /** Of one drama or of all. Gives the number of deleted files. One that can't be deleted now doesn't keep the others. */
    async sweep(dramaId?: string): Promise<number> {
      const takes = (await shelf.listRetired()).filter((take) => dramaId === undefined || take.dramaId === dramaId)
      const runs = takes.map(clearAway)
      await Promise.allSettled(runs)
      return (await Promise.all(runs)).reduce((sum, deleted) => sum + deleted, 0)
    },

    /** Spares the file of a new take while `adopt` has a draft name it. */
    async whileFresh<T>(take: RetiredCeremonyRecording, adopt: () => Promise<T>): Promise<T> {
      const path = take.recording.savedFilePath
      fresh.add(path)
      try {
        await shelf.writeRetired(take)
        return await adopt()
      } catch (error) {
        // Without room for its entry, nothing else would ever delete it.
        await files.remove(take.recording).catch(() => undefined)
        throw error
      } finally {
        fresh.delete(path)
      }
    },
  }
}
