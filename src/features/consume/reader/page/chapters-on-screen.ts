import { showToast } from '@/platform/messages'
import { fetchReaderChapters, type ReaderChaptersResult } from '../fetch-reader-chapters'
import { createListeningAvailability } from '../listening/listening-availability'
import type { ReadingProgressSync } from '../progress/use-reading-progress'
import { chapterLacksBody, chapterNeighbours, pickChapter, type ReaderChapter } from '../reader-chapters'
import { splitReaderParagraphs } from '../reader-paragraphs'
import { clampRatio } from '../reader-ratio'
import type { ReaderSource } from '../reader-source'
import { readerChapterCache, type ReaderChapterList } from './chapter-list-cache'
import type { ManuscriptRead } from './manuscript-read'
import type { ReaderCore } from './reader-core'
import type { ReadingPlace } from './reading-place'
import type { ReadingTime } from './reading-time'
import { requestWithSignal } from './request-with-signal'

export interface ChapterOpening {
  /** Without it, the chapter opens at its beginning. */
  resumeRatio?: number
  /** The place came from the server, with the number of its last report. */
  seedSequence?: number
  /** False: showing it doesn't count as reading it yet. */
  writesProgress?: boolean
}

export type LoadedChapter =
  | { ok: true; list: ReaderChapterList; chapter: ReaderChapter }
  | Exclude<ReaderChaptersResult, { ok: true }>
  | { ok: false; kind: 'empty'; message: string }

interface Neighbours {
  core: ReaderCore
  place: ReadingPlace
  progress: ReadingProgressSync
  readingTime: ReadingTime
  manuscriptRead: ManuscriptRead
  /** Another chapter was opened, or the story can't be listened to any more. */
  cancelListening(): void
  /** The story belongs to somebody else, or to nobody. */
  resetReader(): void
}

export type ChaptersOnScreen = ReturnType<typeof createChaptersOnScreen>

/** Puts chapters on screen, and has the texts of both neighbours at hand. */
export function createChaptersOnScreen(neighbours: Neighbours) {
  const { core, place, progress, readingTime, manuscriptRead } = neighbours
  const { story } = core
  const expectListeningAnswer = createListeningAvailability(core, neighbours.cancelListening)
  /** The last list that came from the server, and not from the cache. */
  let freshList: readonly ReaderChapter[] | undefined

  function takeList(source: ReaderSource, list: ReaderChapterList): void {
    story.chapters = freshList = list.chapters
    readerChapterCache.store(source, list)
  }

  async function askForList(source: ReaderSource, chapterId = '', signal?: AbortSignal): Promise<ReaderChaptersResult> {
    const noteListening = expectListeningAnswer(source)
    const result = await fetchReaderChapters(source, signal && requestWithSignal(signal), chapterId)
    if (!signal?.aborted) noteListening(result)
    return result
  }

  /** Asks for a chapter's text. The list that it comes in is taken over by the caller. */
  async function loadReaderChapter(
    source: ReaderSource,
    chapterId: string,
    signal?: AbortSignal,
  ): Promise<LoadedChapter> {
    const moment = core.capture()
    const result = await askForList(source, chapterId, signal)
    if (!signal?.aborted && moment.isCurrent()) resetWhenDenied(source, result)
    if (!result.ok) return result
    const chapter = pickChapter(result.chapters, chapterId)
    return chapter ? { ok: true, list: result, chapter } : { ok: false, kind: 'empty', message: '暂无章节' }
  }

  function resetWhenDenied(source: ReaderSource, result: ReaderChaptersResult): void {
    const isOriginalStory = source.kind === 'manuscript' && source.promoId !== undefined
    if (!result.ok && result.kind === 'denied' && isOriginalStory) neighbours.resetReader()
  }

  function applyChapter(chapter: ReaderChapter | null, opening: ChapterOpening = {}): void {
    place.settle()
    const { resumeRatio = 0, seedSequence, writesProgress = true } = opening
    story.currentChapterId = chapter?.chapterId ?? ''
    story.contentState = chapter?.contentState ?? 'ready'
    // A new list also when the text is the same: the viewport then goes to the place that is meant now.
    story.paragraphs = chapter && chapter.contentState !== 'format_error' ? splitReaderParagraphs(chapter.body) : []
    story.ratio = chapter ? clampRatio(resumeRatio) : 0
    story.emptyReason = emptyReasonOf(chapter)
    manuscriptRead.chapterApplied(chapter !== null && freshList === story.chapters)
    if (!chapter || !story.source) return
    const { title: chapterTitle, ordinal } = chapter
    if (story.session) story.session = { ...story.session, chapterTitle, chapter: ordinal }
    if (seedSequence !== undefined) progress.seed(chapter.chapterId, story.ratio, seedSequence)
    else if (writesProgress) place.record()
    if (chapter.contentState === 'ready' && story.paragraphs.length > 0) {
      readingTime.begin(story.source, chapter.chapterId)
    }
    place.save()
  }

  function emptyReasonOf(chapter: ReaderChapter | null): string {
    if (!chapter) return '暂无章节'
    return chapter.contentState === 'format_error' || story.paragraphs.length > 0 ? '' : '本章暂无正文'
  }

  async function openChapter(chapterId: string, isAtEnd = false): Promise<void> {
    const { source } = story
    const chapter = story.chapters.find((one) => one.chapterId === chapterId)
    if (!source || !chapter) return
    neighbours.cancelListening()
    core.noteMove()
    const opening = isAtEnd ? { resumeRatio: 1 } : {}
    if (!chapterLacksBody(chapter)) {
      story.openPending = false
      applyChapter(chapter, opening)
      return refreshNeighbours(chapterId)
    }
    const moment = core.capture()
    story.openPending = true
    const loaded = await loadReaderChapter(source, chapterId)
    // A guest has become known meanwhile: the answer may have been given up.
    if (moment.isLastMove() && moment.isForAnotherSession()) return openChapter(chapterId, isAtEnd)
    if (moment.isLastMove()) story.openPending = false
    if (!moment.isUndisturbed()) return
    if (!loaded.ok) return void showToast({ text: loaded.message })
    takeList(source, loaded.list)
    applyChapter(loaded.chapter, opening)
    await refreshNeighbours(chapterId)
  }

  /** Turning to either side must not wait for the network. */
  async function refreshNeighbours(chapterId: string): Promise<void> {
    const { source, chapters } = story
    const { prevId, nextId } = chapterNeighbours(chapters, chapterId)
    const isAtHand = (id: string | null): boolean => !chapterLacksBody(chapters.find((one) => one.chapterId === id))
    if (!source || (isAtHand(prevId) && isAtHand(nextId))) return
    const moment = core.capture()
    const result = await askForList(source, chapterId)
    if (result.ok && moment.isUndisturbed()) takeList(source, result)
  }

  /** The server may have mended a chapter that it could not read. */
  async function reloadChapterContent(): Promise<void> {
    const { source, currentChapterId } = story
    if (!source || story.reloadPending) return
    const moment = core.capture()
    story.reloadPending = true
    const loaded = await loadReaderChapter(source, currentChapterId)
    story.reloadPending = false
    if (!moment.isUndisturbed()) return
    if (!loaded.ok) return void showToast({ text: '重新加载失败，请稍后再试' })
    takeList(source, loaded.list)
    applyChapter(loaded.chapter, { resumeRatio: story.ratio })
  }

  const beside = () => chapterNeighbours(story.chapters, story.currentChapterId)

  return {
    askForList,
    resetWhenDenied,
    takeList,
    loadReaderChapter,
    applyChapter,
    openChapter,
    refreshNeighbours,
    reloadChapterContent,
    openPreviousChapter: (isAtEnd = false): Promise<void> => openChapter(beside().prevId ?? '', isAtEnd),
    openNextChapter: (): Promise<void> => openChapter(beside().nextId ?? ''),
  }
}
