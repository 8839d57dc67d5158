import { createListeners } from '@/lib/listeners'

/** An open reader goes to the chapter that somebody else has chosen. */
export const readerSelectChapterListeners = createListeners<[chapterId: string]>()
