/*
 * Saves finished rows with their panels and puts them back into a new preparation, so that nothing
 * has to be requested for them again. A saved context is taken back where the requirement still
 * has the same stamp and its row is neither filled nor being loaded. Its picture addresses go into
 * the image store too. The time of preparation travels along, so saving again after a restore
 * doesn't lengthen the five minutes.
 */
import { isObjectRecord } from '@/lib/object-record'
import { ageMs } from '@/platform/clock'
import type { PromoCandidatePage } from '../../workbench/records/asset-use'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { AssetPreparationCore } from './asset-preparation-core'
import type { PromoCandidateDisplay, PromoConfirmationPanel, PromoPreparationContext } from './preparation-types'

const VERSION = 2
const LASTS_MS = 300_000

interface SavedContext {
  requirement: PromoStageRequirement
  stamp: string
  page: PromoCandidatePage | null
  usedCursors: string[]
  displayState: PromoCandidateDisplay
  /** Null unless all of them were ready. */
  panel: [tileKey: string, panel: PromoConfirmationPanel][] | null
}

/** Finished displays, for the time in which the page is built anew. It is kept in memory only. */
export interface PromoPreparedDisplaySnapshot {
  version: typeof VERSION
  identity: string
  /** When the oldest of them was prepared. */
  at: number
  contexts: SavedContext[]
}

function isRecent(snapshot: unknown, identity: string): snapshot is PromoPreparedDisplaySnapshot {
  if (!isObjectRecord(snapshot) || snapshot.version !== VERSION || snapshot.identity !== identity) return false
  return Array.isArray(snapshot.contexts) && ageMs(Number(snapshot.at)) < LASTS_MS
}

function save(context: PromoPreparationContext): SavedContext {
  const { requirement, stamp, page, usedCursors, displayState, previews, state } = context
  // Panels are saved all together or not at all: one with an older fingerprint, or a state other
  // than ready, makes the whole list null.
  const isWhole = state === 'ready' && [...previews.values()].every((panel) => panel.fingerprint === stamp)
  return {
    requirement,
    stamp,
    page,
    usedCursors: [...usedCursors],
    displayState: { ...displayState, moreState: null },
    panel: isWhole ? [...previews] : null,
  }
}

/** Lets a page that is opened again show at once what it has shown before. */
export function createDisplaySnapshots(core: AssetPreparationCore, identity: () => string) {
  const { contexts, images, dependencies } = core
  let restoredAt: number | undefined

  function seedImages({ displayState, panel }: SavedContext): void {
    for (const { media, thumbnail, displayImage } of displayState.tiles) {
      const [medium] = media
      if (medium && thumbnail) images.seed(medium, true, thumbnail)
      if (medium && displayImage) images.seed(medium, 'preview', displayImage)
    }
    // Panel pictures carry no medium of their own here; they are matched with the subject's media
    // by position, so both lists must keep the same order.
    for (const [, { view, images: shown }] of panel ?? []) {
      view?.subject?.media.forEach((medium, at) => {
        const url = shown[at]?.url
        if (url) images.seed(medium, 'preview', url)
      })
    }
  }

  function restore(saved: SavedContext): boolean {
    const context = contexts.get(saved.requirement.id)
    const isOpen = context && !context.displayRequest && context.displayState.state !== 'ready'
    // A different stamp means that the row was made for other circumstances, and it is left to be
    // loaded normally.
    if (!isOpen || context.stamp !== saved.stamp) return false
    const { page, usedCursors, displayState, panel } = saved
    Object.assign(context, { page, displayState, usedCursors: new Set(usedCursors), previews: new Map(panel) })
    // An empty list of panels is still "ready"; null leaves the context "loading" with an empty
    // map, so that its panels are made anew.
    context.state = panel ? 'ready' : 'loading'
    seedImages(saved)
    return true
  }

  return {
    displaySnapshot: (): PromoPreparedDisplaySnapshot => ({
      version: VERSION,
      identity: identity(),
      at: restoredAt ?? Date.now(),
      contexts: [...contexts.values()]
        .filter(({ displayState }) => displayState.state === 'ready' && !displayState.error)
        .map(save),
    }),
    restoreDisplay(snapshot: unknown): void {
      core.guard()
      if (core.state()?.workspace.catalog_revision === undefined || !isRecent(snapshot, identity())) return
      // The filter does the restoring and counts what was taken. If nothing fitted, the page isn't
      // told of a change.
      if (snapshot.contexts.filter(restore).length === 0) return
      // The oldest time wins. Prepared at 0 s and restored at 200 s, a new snapshot still says 0 s
      // and ends at 300 s.
      restoredAt = Math.min(restoredAt ?? snapshot.at, snapshot.at)
      dependencies.changed()
    },
  }
}
