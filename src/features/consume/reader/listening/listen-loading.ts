import { downloadTemporaryFile, type TemporaryFile } from '@/platform/temporary-file'
import type { ListenChapterRef } from './listening-records'
import { requestListenSegment, type ListenSegment } from './request-listen-segment'

/** Where to go on. */
export interface ListenTarget {
  chapter: ListenChapterRef
  offset: number
  /** Where in the segment's sound to begin, when the cues don't say it. */
  resumeMs?: number
  /** At the start of the chapter after this one. */
  isNextChapter?: boolean
}

export interface NextListenChapter {
  chapter: ListenChapterRef
  /** Turns the page to the chapter. False: the reader is elsewhere by now. */
  commit(): Promise<boolean>
}

export interface ListenAudio {
  target: ListenTarget
  segment: ListenSegment
  file: TemporaryFile
  commit?: NextListenChapter['commit']
}

/** "over": there is nothing left to listen to. */
export type ListenLoad = ListenAudio | 'over' | 'failed'

export type FindNextChapter = (chapter: ListenChapterRef, signal: AbortSignal) => Promise<NextListenChapter | null>

const DOWNLOAD_LIMIT_MS = 15_000

/** Gets the sound of a place in the story. Never rejects, so that it can be waited for later. */
export async function loadListenAudio(
  { chapter, offset, resumeMs, isNextChapter }: ListenTarget,
  findNextChapter: FindNextChapter,
  signal: AbortSignal,
): Promise<ListenLoad> {
  try {
    const next = isNextChapter ? await findNextChapter(chapter, signal) : undefined
    if (next === null) return 'over'
    const target = { chapter: next?.chapter ?? chapter, offset, resumeMs }
    const segment = await requestListenSegment(target.chapter, offset, signal)
    const file = await downloadTemporaryFile(segment.audioUrl, { signal, timeoutMs: DOWNLOAD_LIMIT_MS })
    return { target, segment, file, commit: next?.commit }
  } catch {
    return 'failed'
  }
}

export function releaseLoad(load: ListenLoad): void {
  if (typeof load === 'object') load.file.remove()
}

export const targetAfter = ({ target: { chapter }, segment: { nextOffset } }: ListenAudio): ListenTarget =>
  nextOffset === null ? { chapter, offset: 0, isNextChapter: true } : { chapter, offset: nextOffset }

/** Where the sound of a place begins, or nothing when its segment ends before it. */
export function startMsOf({ target: { offset, resumeMs }, segment }: ListenAudio): number | undefined {
  const cue = segment.cues.find(({ endOffset }) => endOffset > offset)
  if (!cue) return undefined
  return resumeMs ?? (offset === segment.startOffset ? 0 : cue.startMs)
}
