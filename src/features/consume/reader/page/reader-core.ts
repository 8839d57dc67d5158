import { shallowReactive } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import type { ReaderChapter } from '../reader-chapters'
import type { ReaderSession } from '../reader-session'
import type { ReaderSource } from '../reader-source'

/** What the reader's page shows of a story. Its modules change it; the page only reads it. */
export interface ReaderStory {
  source: ReaderSource | null
  /** Null until the page knows what it was opened for. */
  session: ReaderSession | null
  chapters: readonly ReaderChapter[]
  currentChapterId: string
  contentState: ReaderChapter['contentState']
  paragraphs: string[]
  /** What stands in place of a missing text. */
  emptyReason: string
  loadError: string
  /** The place in the chapter on screen, from 0 to 1. */
  ratio: number
  /** Something is being fetched that has to stand there before anybody can read on. */
  openPending: boolean
  reloadPending: boolean
  /** The server can read the story aloud. */
  listeningAvailable: boolean
}

const EMPTY_STORY: ReaderStory = {
  source: null,
  session: null,
  chapters: [],
  currentChapterId: '',
  contentState: 'ready',
  paragraphs: [],
  emptyReason: '',
  loadError: '',
  ratio: 0,
  openPending: false,
  reloadPending: false,
  listeningAvailable: false,
}

/** What a piece of work began under. Ask it after every wait. */
export interface ReaderMoment {
  /** The page is there, shows the same story, and belongs to the same person. */
  isCurrent(): boolean
  /** Current, and the reader has not gone to another chapter meanwhile. */
  isUndisturbed(): boolean
  /** Nothing has been opened since, also if somebody else is signed in now. */
  isLastMove(): boolean
  /** All is as it was, but somebody has signed in or out. */
  isForAnotherSession(): boolean
}

export type ReaderCore = ReturnType<typeof createReaderCore>

export function createReaderCore() {
  const story = shallowReactive<ReaderStory>({ ...EMPTY_STORY })
  let loads = 0
  let moves = 0
  let isUnloaded = false
  let isPlacing = false

  return {
    story,
    /** Answers to earlier loads no longer count. */
    beginLoad(): void {
      loads += 1
      isPlacing = true
    },
    /** The reader has gone to another place by themselves: nothing that is on its way may take them from there. */
    noteMove(): void {
      moves += 1
      isPlacing = false
    },
    /** Until a chapter stands where it should, what the text reports is no place that anybody chose. */
    isPlacing: (): boolean => isPlacing,
    endPlacing: (): void => void (isPlacing = false),
    isLoaded: (): boolean => !isUnloaded,
    capture(): ReaderMoment {
      const [load, move, isSameSession] = [loads, moves, captureSessionCurrency()]
      const isSameLoad = (): boolean => !isUnloaded && load === loads
      const isCurrent = (): boolean => isSameLoad() && isSameSession()
      return {
        isCurrent,
        isUndisturbed: () => isCurrent() && move === moves,
        isLastMove: () => isSameLoad() && move === moves,
        isForAnotherSession: () => isSameLoad() && !isSameSession(),
      }
    },
    clear(): void {
      loads += 1
      moves += 1
      Object.assign(story, EMPTY_STORY)
    },
    end(): void {
      loads += 1
      moves += 1
      isUnloaded = true
    },
  }
}
