import type { ReaderPrefs } from './reader-prefs'

export const RESOURCE_MESSAGES = {
  deleted: '故事已下架',
  expired: '阅读资源已失效',
  invalid: '阅读资源不可用',
} as const

export type DeniedResourceState = keyof typeof RESOURCE_MESSAGES
export type ReaderResourceState = 'ready' | DeniedResourceState

/** What the reader's screen knows of the open story. */
export interface ReaderSession {
  /** The release's id, or a manuscript's own. With the chapter's number it makes the key of the chapter on screen. */
  novelId: string
  title: string
  chapter: number
  chapterTitle: string
  resourceState: ReaderResourceState
  theme: ReaderPrefs['theme']
  canReadFull: boolean
  /** Why the story can't be read. */
  message: string | null
}

type SessionStart = Pick<ReaderSession, 'novelId'> &
  Partial<Pick<ReaderSession, 'title' | 'chapter' | 'chapterTitle' | 'resourceState'>>

/** Its theme is that of the preferences: see `withSessionTheme`. */
export function resolveReaderSession(start: SessionStart): ReaderSession {
  const { novelId, title = '', chapter = 1, chapterTitle = '', resourceState = 'ready' } = start
  const isReady = resourceState === 'ready'
  return {
    novelId,
    title,
    chapter,
    chapterTitle,
    resourceState,
    theme: 'night',
    canReadFull: isReady,
    message: isReady ? null : RESOURCE_MESSAGES[resourceState],
  }
}

export const withSessionTheme = (session: ReaderSession, theme: ReaderPrefs['theme']): ReaderSession => ({
  ...session,
  theme,
})
