import { onHide, onUnload } from '@/platform/page-host'
import { progressSequenceStore as sequences } from '../../content/progress-sequence-store'
import { fetchReadingProgress, restorePosition, type RestoredReadingPosition } from './fetch-reading-progress'
import { createReadingProgressTracker, sequenceKeyOf, type ReadingProgressTracker } from './reading-progress-tracker'
import { noteUnsentPlace, recallUnsentPlace } from './unsent-place'

export type ReadingProgressSync = ReturnType<typeof useReadingProgress>

/** Called while the reader's page is set up. Nothing is tracked before a story was opened with `hydrate`. */
export function useReadingProgress() {
  let open: { releaseId: string; tracker: ReadingProgressTracker } | null = null
  let isActive = true

  async function flush(): Promise<boolean> {
    if (!open) return false
    const { releaseId, tracker } = open
    const hasSent = await tracker.flush()
    if (tracker.latestPosition() === tracker.lastSentPosition()) noteUnsentPlace(releaseId, false)
    return hasSent
  }

  onHide(() => void flush())
  onUnload(() => {
    void flush()
    isActive = false
  })

  return {
    /** Asks where the reader stopped in a published story. Null also when this phone knows it better. */
    async hydrate(releaseId: string): Promise<RestoredReadingPosition | null> {
      const id = releaseId.trim()
      if (!id) return null
      open = { releaseId: id, tracker: createReadingProgressTracker({ releaseId: id, sequences }) }
      const hasReadOn = recallUnsentPlace(id)
      const result = await fetchReadingProgress(id)
      const restored = result.ok && result.progress && isActive ? restorePosition(result.progress) : null
      if (!restored) return null
      // Also when the reader asked for another place: reports of this chapter must go on counting from there.
      if (restored.chapterId) sequences.adopt(sequenceKeyOf(id, restored.chapterId), restored.clientSequence)
      return hasReadOn(restored.updatedAt) ? null : restored
    },
    track(chapterId: string, ratio: number): boolean {
      if (!open?.tracker.track(chapterId, ratio)) return false
      noteUnsentPlace(open.releaseId, true)
      return true
    },
    seed: (chapterId: string, ratio: number, clientSequence: number): void =>
      open?.tracker.seed(chapterId, ratio, clientSequence),
    flush,
  }
}
