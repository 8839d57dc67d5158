import type { RestoredReadingPosition } from './progress/fetch-reading-progress'
import type { ReaderChapter } from './reader-chapters'
import { ratioToPosition } from './reader-ratio'
import type { ReaderBookmark } from './reader-storage'

export interface ChapterSelection {
  chapter: ReaderChapter | null
  reason: 'navigate' | 'resume'
  resumeRatio: number
  /** The place came from the server: it is adopted, not reported back. */
  seedFromServer: boolean
  /** Opening the chapter counts as reading it. */
  writeProgress: boolean
}

interface OpeningWishes {
  requestedChapterId: string
  chapters: readonly ReaderChapter[]
  restored: RestoredReadingPosition | null
  bookmark: ReaderBookmark | null
}

/** What was asked for goes before the server's place, and that before this phone's. */
export function selectOpeningChapter({
  requestedChapterId,
  chapters,
  restored,
  bookmark,
}: OpeningWishes): ChapterSelection {
  const find = (chapterId: string): ReaderChapter | undefined =>
    chapters.find((chapter) => chapter.chapterId === chapterId.trim())
  const fromStart = (chapter?: ReaderChapter): ChapterSelection => ({
    chapter: chapter ?? chapters[0] ?? null,
    reason: 'navigate',
    resumeRatio: 0,
    seedFromServer: false,
    writeProgress: true,
  })

  if (requestedChapterId.trim()) return fromStart(find(requestedChapterId))
  if (restored) {
    const { chapterId, ordinal, ratio } = restored
    const chapter = find(chapterId) ?? chapters.find((one) => ordinal !== null && one.ordinal === ordinal)
    if (!chapter) return { ...fromStart(), writeProgress: false }
    const resumeRatio = exactRatio(ratio, bookmark?.chapterId === chapter.chapterId ? bookmark.ratio : ratio)
    return { chapter, reason: 'resume', resumeRatio, seedFromServer: true, writeProgress: false }
  }
  const marked = bookmark && find(bookmark.chapterId)
  if (!marked) return fromStart()
  return { ...fromStart(marked), reason: 'resume', resumeRatio: bookmark.ratio }
}

/** The server rounds, which costs a line in a long chapter. When this phone knows the same place, it knows it better. */
const exactRatio = (ratio: number, known: number): number =>
  ratioToPosition(known) === ratioToPosition(ratio) ? known : ratio
