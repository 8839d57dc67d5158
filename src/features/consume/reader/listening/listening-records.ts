export type ListeningStatus = 'idle' | 'loading' | 'playing' | 'paused' | 'retry'

/** A chapter of a published story that is read aloud. */
export interface ListenChapterRef {
  releaseId: string
  chapterId: string
  /** Ties what is marked in the text to the chapter on screen. */
  key: string
  /** What a shared link allows. */
  token?: string
}
