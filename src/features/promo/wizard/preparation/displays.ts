/*
 * Reads pages of candidates and their pictures and turns them into the row shown for a
 * requirement. load allows one request per context and sends it through fill, which reads the
 * display and puts it into the context, and finish, which frees the context and tells the page. A
 * row is replaced when its new tiles are complete, so the old one stays visible until then. After
 * each wait the code asks whether the context is still current; if not, the work is dropped
 * without an error.
 */
import { answerOf, readOn } from '@/components/list/read-rows'
import type { PromoCandidatePage } from '../../workbench/records/asset-use'
import { isSameVersion } from '../../workbench/records/fields'
import { tileLibraryVersion, type PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { selectedAssetTile } from '../../workbench/tiles/build-tiles'
import { promoTileIdentity } from '../../workbench/tiles/tile-query'
import { isAccessDenied, PromoWorkbenchError } from '../../workbench/workbench-error'
import { listCandidates, withoutShown } from './candidate-list'
import { refreshPanelState } from './panel-state'
import type { AssetPreparationCore } from './asset-preparation-core'
import type { PromoCandidateDisplay, PromoPreparationContext, PromoPreparationState } from './preparation-types'
import { loadRowImages, loadTileImages } from './tile-images'

/** "first" shows what there is, "more" adds to it, "refresh" reads everything anew. */
type DisplayMode = 'first' | 'more' | 'refresh'

/** "dropped": nobody waits for it any more. */
type Outcome = 'filled' | 'failed' | 'dropped'

/**
 * Serves both as the size of a requested page and as the number of tiles that one step adds to a
 * row.
 */
const AT_ONCE = 4

interface ReadList {
  page: PromoCandidatePage | null
  cursors: ReadonlySet<string>
}

type Candidate = PromoCandidatePage['items'][number]
const NO_PAGE: PromoCandidatePage = { items: [], next_cursor: null }
const NOTHING: Pick<PromoCandidateDisplay, 'tiles' | 'selected' | 'more'> = { tiles: [], selected: null, more: false }
const SETTLED = { state: 'ready', moreState: null, error: null } as const

/** Fills the rows of candidates, a few at a time. What somebody looks at goes before what they will see next. */
export function createDisplays(core: AssetPreparationCore) {
  const { contexts, dependencies } = core
  const { api, changed, invalidated } = dependencies

  // Gives a function, not a number, so that a queued request can rise from 1 to 3 when load clears
  // isBackground. Without a request, as for lost pictures, it is 3.
  const priorityOf = (context: PromoPreparationContext) => (): number => (context.displayRequest?.isBackground ? 1 : 3)

  async function readPage(
    context: PromoPreparationContext,
    { page, cursors }: ReadList,
    mode: DisplayMode,
  ): Promise<ReadList | null> {
    const shown = (mode === 'more' && page) || NO_PAGE
    const isWanted = (): boolean => core.isCurrent(context)
    // A copy, so that a read that fails halfway leaves the cursors of the context as they were.
    let usedCursors = new Set(cursors)

    async function read(cursor: string | null): Promise<PromoCandidatePage & { nextCursor: string | null }> {
      const next = await core.pools.pages(async () => {
        core.guard()
        return isWanted() ? api.candidates(context.requirement.id, cursor, true, AT_ONCE) : null
      }, priorityOf(context))
      const { items, next_cursor: after } = next ?? NO_PAGE
      // Reading from the top forgets the old cursors. Otherwise the next cursor must be new: after
      // "a" and "b" were used, a page that leads back to "a" is refused, as is one that leads to
      // itself. A null ends the list and is fine.
      if (cursor === null) usedCursors = new Set()
      else if (after !== null && (after === cursor || usedCursors.has(after))) {
        throw new PromoWorkbenchError('候选分页暂未更新，请重试', 'invalid')
      } else usedCursors.add(cursor)
      return { items, next_cursor: after, nextCursor: after }
    }

    const answer = await readOn(
      { keyOf: ({ id }: Candidate) => id, read: ({ cursor }: { cursor: string | null }) => answerOf(read(cursor)) },
      { cursor: shown.next_cursor, shownCount: shown.items.length, isWanted },
    )
    if (!isWanted()) return null
    if (!answer.ok) throw answer.error
    const { items, nextCursor } = answer.data
    // A whole answer was read from the top and replaces the old items; otherwise the new ones are
    // put behind those already held.
    return {
      page: { items: answer.isWhole ? items : [...shown.items, ...items], next_cursor: nextCursor },
      cursors: usedCursors,
    }
  }

  async function readDisplay(
    context: PromoPreparationContext,
    state: PromoPreparationState,
    mode: DisplayMode,
  ): Promise<typeof NOTHING | null> {
    const { requirement, displayState: shown } = context
    const asset = selectedAssetTile(state.workspace, requirement)
    const isSelection = (tile: PromoAssetTile): boolean =>
      asset !== null && isSameVersion(tileLibraryVersion(tile), tileLibraryVersion(asset))
    const choice = core.choiceOf(requirement)
    const list = ({ page }: ReadList) => listCandidates(state, requirement, page, choice)
    const candidatesOf = (read: ReadList): PromoAssetTile[] =>
      mode === 'more' ? withoutShown(list(read), shown.tiles, shown.selected) : list(read).tiles

    let read: ReadList =
      mode === 'refresh' ? { page: null, cursors: new Set() } : { page: context.page, cursors: context.usedCursors }
    let candidates = candidatesOf(read)
    // A first fill never reads past a page it already holds, even if that has fewer than four
    // candidates. Only "more" follows the cursor.
    const hasFurther = !read.page || (mode === 'more' && read.page.next_cursor !== null)
    if (mode === 'refresh' || (candidates.length < AT_ONCE && hasFurther)) {
      const next = await readPage(context, read, mode)
      if (!next) return null
      read = next
      // Should a picture fail now, the page needn't be read again.
      if (mode !== 'more' && shown.state !== 'ready') keep(context, read)
      candidates = candidatesOf(read)
    }

    // A row that has grown to eight tiles is filled again with eight, so it doesn't shrink under
    // somebody's eyes. A refresh goes back to four.
    const count = mode === 'first' ? Math.max(AT_ONCE, shown.tiles.length) : AT_ONCE
    const next = await loadRowImages(core, context, candidates.slice(0, count), isSelection, priorityOf(context))
    if (!core.isCurrent(context)) return null
    // For "more" this waits until the pictures are there. Had they failed, the old cursor would
    // still be in place, and the next try would read the same page.
    keep(context, read)
    const tiles = mode === 'more' ? [...shown.tiles, ...next] : next
    const selected = mode === 'more' ? shown.selected : (next.find(isSelection) ?? null)
    // Even after the last page there can be more: with six candidates and four tiles shown, two
    // are left to offer without a request.
    const hasMore = !read.page || read.page.next_cursor !== null || withoutShown(list(read), tiles, selected).length > 0
    return { tiles, selected, more: hasMore }
  }

  async function fill(context: PromoPreparationContext, mode: DisplayMode): Promise<Outcome> {
    const shown = context.displayState
    try {
      core.guard()
      const state = core.state()
      if (!state || !core.isCurrent(context)) return 'dropped'
      // A requirement that isn't separate gets an empty row that counts as ready, so nothing waits
      // for it.
      const next = context.requirement.separate ? await readDisplay(context, state, mode) : NOTHING
      if (!next) return 'dropped'
      // Must come before the next two calls: the panels are compared with the tiles of the new
      // row, and the panel state follows from what is left.
      context.displayState = { ...SETTLED, ...next }
      dropForeignPanels(context)
      refreshPanelState(context)
      return 'filled'
    } catch (failure) {
      // A failure that arrives after the context was given up isn't reported and doesn't mark the
      // row as failed.
      if (!core.isCurrent(context)) return 'dropped'
      if (isAccessDenied(failure)) invalidated(failure)
      context.displayState = afterFailure(shown, mode, failure)
      return 'failed'
    }
  }

  function finish(context: PromoPreparationContext, outcome: Outcome): boolean {
    // Cleared before changed is called, so that whoever reacts to the change can start the next
    // load.
    context.displayRequest = undefined
    // The page was hidden meanwhile, and can be shown again.
    if (outcome === 'dropped') context.displayState = { ...context.displayState, moreState: null }
    else changed()
    return outcome === 'filled'
  }

  /** Gives whether there is something new to see. A call while one is loading waits for that one. */
  function load(context: PromoPreparationContext, mode: DisplayMode = 'first', isBackground = false): Promise<boolean> {
    const { displayRequest: running, displayState: shown } = context
    // The caller shares the running request whatever mode it asked for, and a caller in the
    // foreground raises its priority. A background call doesn't lower it again.
    if (running) {
      if (!isBackground) running.isBackground = false
      return running.promise
    }
    // "more" needs something left to show and "first" a row that isn't ready; a refresh passes in
    // any case.
    if (mode === 'more' ? !shown.more : mode === 'first' && shown.state === 'ready') return Promise.resolve(false)
    if (mode === 'more') context.displayState = { ...shown, moreState: 'loading' }
    else if (shown.state === 'failed') context.displayState = { ...shown, state: 'loading', error: null }

    // Begins once it is known that it runs.
    const promise = Promise.resolve()
      .then(() => fill(context, mode))
      .then((outcome) => finish(context, outcome))
    context.displayRequest = { isBackground, promise }
    changed()
    return promise
  }

  async function readLostPicture(context: PromoPreparationContext, lost: PromoAssetTile): Promise<void> {
    const { thumbnailFailed: _lost, ...tile } = lost
    try {
      const found = await loadTileImages(core, context, tile, { priority: priorityOf(context) })
      if (!core.isCurrent(context)) return
      const { displayState } = context
      // Compared by object: if the row was filled anew while the picture was read, the lost tile
      // is no longer in it and nothing is replaced. The row is taken from the context after the
      // wait, so that several pictures read side by side don't undo one another.
      const tiles = displayState.tiles.map((one) => (one === lost ? found : one))
      context.displayState = { ...displayState, tiles }
      changed()
    } catch (failure) {
      // Other failures are left alone; the tile keeps its mark and is tried again at the next
      // look.
      if (core.isCurrent(context) && isAccessDenied(failure)) invalidated(failure)
    }
  }

  const listed = (ids: readonly string[] = [...contexts.keys()]): PromoPreparationContext[] =>
    ids.flatMap((id) => contexts.get(id) ?? [])

  return {
    load,
    async prepareDisplay(ids?: readonly string[], isBackground = false): Promise<void> {
      core.guard()
      const loaded = new Set<PromoPreparationContext>()
      // Goes round again because rows may have become stale during the wait. Each context is
      // loaded once per call, so a row that keeps failing can't hold the loop for ever.
      while (core.isActive()) {
        const open = listed(ids).filter((context) => context.displayState.state !== 'ready' && !loaded.has(context))
        if (open.length === 0) return
        open.forEach((context) => loaded.add(context))
        await Promise.all(open.map((context) => load(context, 'first', isBackground)))
      }
    },
    /** Somebody looks at the row again: pictures that couldn't be read may be there by now. */
    async readLostPictures(id: string): Promise<void> {
      const context = contexts.get(id)
      // A running load will replace the tiles anyway, so pictures read for the old ones would be
      // wasted.
      if (!context || !core.isCurrent(context) || context.displayRequest) return
      const lost = context.displayState.tiles.filter(({ thumbnailFailed }) => thumbnailFailed)
      await Promise.all(lost.map((tile) => readLostPicture(context, tile)))
    },
    displayReady: (ids: readonly string[] = [...contexts.keys()]): boolean =>
      core.state() !== undefined && ids.every((id) => contexts.get(id)?.displayState.state === 'ready'),
    hasCachedDisplay(id: string): boolean {
      const context = contexts.get(id)
      if (!context || (!context.retainedDisplay && context.displayState.state !== 'ready')) return false
      core.guard()
      return true
    },
    // Open rows that no request is working on, such as those dropped while the page was hidden.
    displayPending: (ids?: readonly string[]): boolean =>
      listed(ids).some((context) => context.displayState.state === 'loading' && !context.displayRequest),
    displayFailed: (ids?: readonly string[]): boolean =>
      listed(ids).some((context) => context.displayState.state === 'failed'),
  }
}

function keep(context: PromoPreparationContext, { page, cursors }: ReadList): void {
  context.page = page
  context.usedCursors = cursors
}

function afterFailure(shown: PromoCandidateDisplay, mode: DisplayMode, error: unknown): PromoCandidateDisplay {
  if (mode === 'more') return { ...shown, moreState: 'failed' }
  // A ready row survives a failed refresh unchanged, and the error isn't kept; a row that was
  // never filled carries it.
  return shown.state === 'ready' ? shown : { ...shown, state: 'failed', error }
}

/** A panel belongs to the very candidate for which it was made. */
function dropForeignPanels({ displayState, previews, jobs }: PromoPreparationContext): void {
  // The key alone doesn't tell: a tile can keep its key and change its identity. A key that is
  // gone gives undefined, which matches no identity, so its panel and job are dropped too.
  const identities = new Map(displayState.tiles.map((tile) => [tile.key, promoTileIdentity(tile)]))
  for (const [key, { tile }] of previews) if (identities.get(key) !== promoTileIdentity(tile)) previews.delete(key)
  for (const [key, { identity }] of jobs) if (identities.get(key) !== identity) jobs.delete(key)
}
