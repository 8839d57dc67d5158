/*
 * Finds the chapter that follows the one being listened to, and returns it with a `commit` that
 * puts it on screen. The two are apart because the search can run while the old chapter still
 * plays. Both check that the page, source, chapter and session are unchanged. Null ends the
 * listening, while an error means the next chapter can't be read aloud.
 */
import { nextTick } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import type { ChaptersOnScreen } from '../page/chapters-on-screen'
import type { ReaderCore } from '../page/reader-core'
import { chapterLacksBody, chapterNeighbours } from '../reader-chapters'
import { splitReaderParagraphs } from '../reader-paragraphs'
import type { FindNextChapter, NextListenChapter } from './listen-loading'
import type { ListenChapterRef } from './listening-records'

/** Finds the chapter to which the page turns when the one on screen has been read to its end. */
export function createNextListenChapter(core: ReaderCore, chapters: ChaptersOnScreen): FindNextChapter {
  const { story } = core

  return async function findNextChapter(chapter, signal) {
    const { source } = story
    const isSameSession = captureSessionCurrency()
    const isStillOpen = (): boolean =>
      core.isLoaded() && story.source === source && story.currentChapterId === chapter.chapterId && isSameSession()
    if (source?.kind !== 'release' || source.releaseId !== chapter.releaseId || !isStillOpen()) {
      throw new Error('reader_chapter_changed')
    }
    const { nextId } = chapterNeighbours(story.chapters, chapter.chapterId)
    if (!nextId) return null
    const known = story.chapters.find(({ chapterId }) => chapterId === nextId)
    const loaded = chapterLacksBody(known) ? await chapters.loadReaderChapter(source, nextId, signal) : undefined
    // After a load, a story that no longer allows listening counts as finished, not as failed.
    if (loaded && !story.listeningAvailable) return null
    const next = loaded?.ok ? loaded.chapter : known
    const isReadable = next && next.contentState !== 'format_error' && splitReaderParagraphs(next.body).length > 0
    if (!isReadable || next.chapterId !== nextId) throw new Error('reader_chapter_unavailable')

    async function commit(): Promise<boolean> {
      if (signal.aborted || !next || !isStillOpen()) return false
      // The list gets the chapter with its text before that chapter is applied.
      story.chapters = story.chapters.map((one) => (one.chapterId === next.chapterId ? next : one))
      core.noteMove()
      // Another chapter that was to be opened no longer is.
      story.openPending = false
      chapters.applyChapter(next)
      // Waits until the new text is rendered, so sound and marks don't begin before it. An abort
      // meanwhile gives false although the page has turned.
      await nextTick()
      if (signal.aborted) return false
      void chapters.refreshNeighbours(next.chapterId)
      return true
    }
    return { chapter: moveTo(chapter, next.chapterId, next.ordinal), commit } satisfies NextListenChapter
  }
}

/**
 * Release `s` and ordinal 2 give the key `s:2`; the token carries over.
 */
const moveTo = (chapter: ListenChapterRef, chapterId: string, ordinal: number): ListenChapterRef => ({
  ...chapter,
  chapterId,
  key: `${chapter.releaseId}:${ordinal}`,
})
