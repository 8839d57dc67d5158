/*
 * Holds the fixed settings of the pages that show a single scene. The keys come from
 * PREMIERE_SCENE_PAGES, so a scene added there without a row here fails the type check.
 */
import type { LiveRole } from '../../live/live-session'
import type { PREMIERE_SCENE_PAGES } from '../../live/scenes'

/** The scenes that have a page of their own. */
export type PageScene = keyof typeof PREMIERE_SCENE_PAGES

interface ScenePageRow {
  /**
   * The role a page starts with; a 'viewer' or 'creator' named in its address takes precedence in
   * the link to the room.
   */
  readonly role: LiveRole
  readonly surfaceIdPrefix: string
  /** Of the phone's own bars. */
  readonly backgroundColor: string
}

export const SCENE_PAGES: Readonly<Record<PageScene, ScenePageRow>> = {
  theater: { role: 'viewer', surfaceIdPrefix: 'premiere-theater', backgroundColor: '#05050a' },
  'creator-ready': { role: 'creator', surfaceIdPrefix: 'premiere-creator-ready', backgroundColor: '#12060a' },
  'pre-ad': { role: 'viewer', surfaceIdPrefix: 'premiere-opening-ad', backgroundColor: '#05060a' },
  'live-viewer': { role: 'viewer', surfaceIdPrefix: 'premiere-viewer', backgroundColor: '#060712' },
  'live-creator': { role: 'creator', surfaceIdPrefix: 'premiere-creator', backgroundColor: '#060712' },
  credits: { role: 'viewer', surfaceIdPrefix: 'premiere-credits', backgroundColor: '#03040a' },
  curtain: { role: 'viewer', surfaceIdPrefix: 'premiere-curtain', backgroundColor: '#05050a' },
}
