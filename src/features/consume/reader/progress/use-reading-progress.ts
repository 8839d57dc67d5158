import { onHide, onUnload } from '@/platform/page-host'
import { fetchReadingProgress, restorePosition, type RestoredReadingPosition } from './fetch-reading-progress'
import { createProgressSequenceStore } from './progress-sequence-store'
import { createReadingProgressTracker, type ReadingProgressTracker } from './reading-progress-tracker'

export type ReadingProgressSync = ReturnType<typeof useReadingProgress>

/** Called while the reader's page is set up. Nothing is tracked before a story was opened with `hydrate`. */
export function useReadingProgress() {
  const sequences = createProgressSequenceStore()
  let tracker: ReadingProgressTracker | null = null
  let isActive = true

  onHide(() => void tracker?.flush())
  onUnload(() => {
    void tracker?.flush()
    isActive = false
  })

  return {
    /** Asks where the reader stopped in a published story. */
    async hydrate(releaseId: string): Promise<RestoredReadingPosition | null> {
      const id = releaseId.trim()
      if (!id) return null
      tracker = createReadingProgressTracker({ releaseId: id, sequences })
      const result = await fetchReadingProgress(id)
      const restored = result.ok && result.progress && isActive ? restorePosition(result.progress) : null
      // Also when the reader asked for another place: reports of this chapter must go on counting from there.
      if (restored?.chapterId) sequences.adopt(`${id}.${restored.chapterId}`, restored.clientSequence)
      return restored
    },
    track: (chapterId: string, ratio: number): boolean => tracker?.track(chapterId, ratio) ?? false,
    seed: (chapterId: string, ratio: number, clientSequence: number): void =>
      tracker?.seed(chapterId, ratio, clientSequence),
    flush: (): Promise<boolean> => tracker?.flush() ?? Promise.resolve(false),
  }
}
