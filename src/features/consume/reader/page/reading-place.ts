import type { ReadingProgressSync } from '../progress/use-reading-progress'
import { clampRatio } from '../reader-ratio'
import { readerStorage, saveReadingPosition } from '../reader-storage'
import type { ReaderCore } from './reader-core'

const SAVE_AFTER_MS = 300
const REPORT_AFTER_MS = 1500

export type ReadingPlace = ReturnType<typeof createReadingPlace>

/** Keeps the reader's place: on this phone shortly after each movement, on the server after each pause. */
export function createReadingPlace({ story }: ReaderCore, progress: ReadingProgressSync) {
  let saving: ReturnType<typeof setTimeout> | undefined
  let reporting: ReturnType<typeof setTimeout> | undefined

  function save(): void {
    const { source, currentChapterId: chapterId, ratio } = story
    if (source && chapterId) saveReadingPosition(readerStorage, source, { chapterId, ratio })
  }

  function track(): void {
    if (story.source?.kind === 'release' && story.currentChapterId) progress.track(story.currentChapterId, story.ratio)
  }

  return {
    /** The text has come to rest somewhere. */
    follow(ratio: number): void {
      story.ratio = clampRatio(ratio)
      if (!story.currentChapterId) return
      track()
      clearTimeout(saving)
      clearTimeout(reporting)
      saving = setTimeout(save, SAVE_AFTER_MS)
      reporting = setTimeout(() => void progress.flush(), REPORT_AFTER_MS)
    },
    /** Opening a chapter counts as reading it. */
    record(): void {
      save()
      track()
      void progress.flush()
    },
    save,
    /** Keeps the place at once: the chapter or the page is being left. */
    settle(): void {
      clearTimeout(saving)
      clearTimeout(reporting)
      save()
      void progress.flush()
    },
  }
}
