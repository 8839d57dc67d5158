import type { ReaderChaptersResult } from '../fetch-reader-chapters'
import type { RestoredReadingPosition } from '../progress/fetch-reading-progress'
import type { ReadingProgressSync } from '../progress/use-reading-progress'
import { chapterLacksBody } from '../reader-chapters'
import { resolveReaderSession, withSessionTheme, type ReaderResourceState } from '../reader-session'
import { storyIdOf, type ReaderSource } from '../reader-source'
import { readReaderBookmark, readerStorage, type ReaderBookmark } from '../reader-storage'
import { selectOpeningChapter, type ChapterSelection } from '../select-opening-chapter'
import type { ReaderPrefs } from '../reader-prefs'
import { readerChapterCache, type ReaderChapterList } from './chapter-list-cache'
import type { ChaptersOnScreen } from './chapters-on-screen'
import type { ReaderCore, ReaderMoment } from './reader-core'

type Failure = Exclude<ReaderChaptersResult, { ok: true }>

export interface StoryLoad {
  source: ReaderSource
  requestedChapterId: string
  /** Where in the requested chapter to go on. */
  resumeRatio?: number
  /** Where the reader stopped, as the page before knew it. It helps out when neither server nor phone can say. */
  lastChapterId?: string
}

/** A story is shown without the server's place when that takes longer. */
const PLACE_PATIENCE_MS = 1000

const bookmarkOf = ({ source, lastChapterId }: StoryLoad): ReaderBookmark | null =>
  readReaderBookmark(readerStorage, source) ??
  (lastChapterId ? { chapterId: lastChapterId, ratio: 0, updatedAt: 0 } : null)

interface Neighbours {
  core: ReaderCore
  chapters: ChaptersOnScreen
  progress: ReadingProgressSync
  theme: () => ReaderPrefs['theme']
  /** Likes, wishes and the card of a published story, which the text doesn't wait for. */
  loadEngagement(): Promise<unknown>
}

/** Opens a story where its reader stopped: from what the phone still has, and then from what the server says. */
export function createStoryLoading({ core, chapters, progress, theme, loadEngagement }: Neighbours) {
  const { story } = core
  let lastLoad: StoryLoad | undefined

  function showSession(source: ReaderSource, rest: { title?: string; resourceState?: ReaderResourceState }): void {
    story.session = withSessionTheme(resolveReaderSession({ novelId: storyIdOf(source), ...rest }), theme())
  }

  async function loadStory(load: StoryLoad): Promise<void> {
    const { source, requestedChapterId } = load
    lastLoad = load
    core.beginLoad()
    const moment = core.capture()
    story.loadError = ''
    const asked = source.kind === 'release' ? progress.hydrate(source.releaseId) : Promise.resolve(null)
    showCachedCopy(load)
    const wantedId = requestedChapterId || bookmarkOf(load)?.chapterId
    const result = await chapters.askForList(source, wantedId)
    if (!moment.isCurrent()) return loadAnew(load, moment)
    chapters.resetWhenDenied(source, result)
    if (!core.story.source) return
    if (!result.ok) return showFailure(source, result)
    const restored = requestedChapterId ? null : await placeInTime(load, result, asked, moment)
    if (moment.isUndisturbed()) await openStory(load, result, restored, moment)
    else if (moment.isCurrent()) void chapters.refreshNeighbours(story.currentChapterId)
    if (!moment.isCurrent()) return loadAnew(load, moment)
    if (story.session?.resourceState === 'ready') void loadEngagement()
  }

  /** Nobody has to look at an empty page for a place that comes late. It still counts until the text is touched. */
  async function placeInTime(
    load: StoryLoad,
    list: ReaderChapterList,
    asked: Promise<RestoredReadingPosition | null>,
    moment: ReaderMoment,
  ): Promise<RestoredReadingPosition | null> {
    const timer = setTimeout(() => moment.isUndisturbed() && showEarly(load, list), PLACE_PATIENCE_MS)
    const restored = await asked
    clearTimeout(timer)
    return restored
  }

  /** The answer belongs to an earlier session. The present one asks again, or the page would wait for good. */
  function loadAnew(load: StoryLoad, moment: ReaderMoment): void {
    if (moment.isForAnotherSession() && load.source.kind === 'release') void loadStory(load)
  }

  function showCachedCopy(load: StoryLoad): void {
    const list = readerChapterCache.read(load.source)
    if (list) showEarly(load, list)
  }

  function showEarly(load: StoryLoad, list: ReaderChapterList): void {
    const { source, requestedChapterId, resumeRatio } = load
    if (story.paragraphs.length > 0) return
    const bookmark = bookmarkOf(load)
    const selection = selectOpeningChapter({ requestedChapterId, chapters: list.chapters, restored: null, bookmark })
    if (!selection.chapter || chapterLacksBody(selection.chapter)) return
    story.chapters = list.chapters
    showSession(source, { title: list.title })
    story.openPending = false
    const ratio = resumeRatio ?? selection.resumeRatio
    chapters.applyChapter(selection.chapter, { resumeRatio: ratio, writesProgress: false })
  }

  async function openStory(
    load: StoryLoad,
    list: ReaderChapterList,
    restored: RestoredReadingPosition | null,
    moment: ReaderMoment,
  ): Promise<void> {
    const { source, requestedChapterId } = load
    const bookmark = bookmarkOf(load)
    const selection = selectOpeningChapter({ requestedChapterId, chapters: list.chapters, restored, bookmark })
    const complete = await completeChapter(source, list, selection, moment)
    if (!complete || !moment.isUndisturbed()) return
    const { chapter } = complete
    chapters.takeList(source, complete.list)
    showSession(source, { title: list.title })
    story.openPending = false
    const isRequested = chapter !== null && chapter.chapterId === requestedChapterId
    const asRequested = isRequested && load.resumeRatio !== undefined
    chapters.applyChapter(chapter, {
      resumeRatio: asRequested ? load.resumeRatio : selection.resumeRatio,
      writesProgress: selection.writeProgress,
      ...(selection.seedFromServer && { seedSequence: restored?.clientSequence ?? 0 }),
    })
    story.loadError = complete.error
    core.endPlacing()
    if (chapter) void chapters.refreshNeighbours(chapter.chapterId)
  }

  /** The list may have come without the text of the chapter that turned out to be the right one. */
  async function completeChapter(
    source: ReaderSource,
    list: ReaderChapterList,
    { chapter }: ChapterSelection,
    moment: ReaderMoment,
  ) {
    if (!chapter || !chapterLacksBody(chapter)) return { list, chapter, error: '' }
    const loaded = await chapters.loadReaderChapter(source, chapter.chapterId)
    if (!moment.isCurrent()) return null
    if (loaded.ok) return { list: loaded.list, chapter: loaded.chapter, error: '' }
    if (loaded.kind === 'denied') return (showFailure(source, loaded), null)
    return { list, chapter, error: loaded.message }
  }

  function showFailure(source: ReaderSource, failure: Failure): void {
    story.openPending = false
    core.endPlacing()
    if (failure.kind === 'network') {
      story.loadError = failure.message
      if (story.paragraphs.length > 0) return
    } else {
      core.noteMove()
      readerChapterCache.drop(source)
      story.chapters = []
      story.currentChapterId = ''
      story.contentState = 'ready'
    }
    showSession(source, { resourceState: failure.kind === 'denied' ? failure.resourceState : 'invalid' })
    if (failure.kind === 'network' && story.session) story.session = { ...story.session, message: null }
    story.paragraphs = []
    story.emptyReason = ''
  }

  return {
    loadStory,
    showSession,
    /** A touch on the text chooses a place: a load that is still under way must not leave it. */
    endPlacing(): void {
      if (core.isPlacing() && !story.openPending && story.paragraphs.length > 0) core.noteMove()
    },
    retryLoad(): void {
      const { source, currentChapterId, ratio } = story
      if (!source || story.openPending) return
      story.openPending = story.paragraphs.length === 0
      const isOpen = currentChapterId !== ''
      const load = isOpen ? { source, requestedChapterId: currentChapterId, resumeRatio: ratio } : lastLoad
      if (load) void loadStory(load)
    },
  }
}
