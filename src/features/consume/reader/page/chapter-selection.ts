type Listener = (chapterId: string) => void

const listeners = new Set<Listener>()

/** An open reader goes to the chapter that somebody else has chosen. */
export const readerSelectChapterListeners = {
  add(listener: Listener): () => void {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
  tell(chapterId: string): void {
    for (const listener of [...listeners]) listener(chapterId)
  },
}
