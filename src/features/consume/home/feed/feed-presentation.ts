/*
 * Turns the store's snapshot into the list the viewer sees and keeps list, reader and playback in
 * step. `present` starts a list, `clear` empties the stage, and `takeRows` gathers later rows in
 * `memory.refreshedRows` and reconciles the shown entries with them. A caller has to put its page
 * into the store before `present`, which reads nothing else.
 */
import type { FeedContentItem, FeedItem } from '../../content/feed-item'
import { isSameContentItem } from '../../content/feed-item-identity'
import { reconcileDuplicateReleaseItems } from '../../content/reconcile-release-items'
import { rotateFeedCacheToken } from './feed-cache-token'
import { currentAdPlacer, type HomeFeedCore } from './home-feed-core'
import { getHomeFeedStore } from './home-feed-store'

type Reconciliation = 'unchanged' | 'mapping' | 'restart'

/** Puts a loaded list before the viewer, and keeps it in line with what is read later. */
export function createFeedPresentation(core: HomeFeedCore) {
  const { view, memory, playback, reader } = core
  // Set by `clear(true)` and used up by the next `present`, to find the work again after the list
  // was empty in between.
  let leftReleaseId: string | null = null

  function arrange(items: readonly FeedItem[]): readonly FeedItem[] {
    const placeAd = memory.presentedTab === 'recommend' ? currentAdPlacer(memory) : null
    // Ads already in the list are taken out before placing, so arranging a list a second time
    // doesn't double them.
    return placeAd ? placeAd(items.filter((item) => item.itemType === 'content')) : items
  }

  /** The work that was on stage stays there when the new list has it. */
  function present(restoresDraft: boolean): void {
    // A danmaku intent has the first say, then the work on stage, then the one remembered by
    // `clear`.
    const keptReleaseId = memory.danmakuIntent?.homeTarget.releaseId ?? core.activeItem()?.releaseId ?? leftReleaseId
    leftReleaseId = null
    const snapshot = getHomeFeedStore().getSnapshot()
    // Set before `arrange` is called, which places ads only when the presented tab is `recommend`.
    memory.presentedTab = snapshot.feedTab
    memory.refreshedRows = []
    view.feedTab.value = snapshot.feedTab
    view.mode.value = snapshot.mode
    view.items.value = arrange(snapshot.items.map(core.project))
    const index = view.items.value.findIndex(
      ({ itemType, releaseId }) => itemType === 'content' && releaseId === keptReleaseId,
    )
    // A work that is missing gives -1, which becomes 0, so the new list opens at its first entry.
    view.activeIndex.value = Math.max(0, index)
    reader.setPresented(view.items.value)
    playback.setItems(view.items.value)
    playback.activate(view.activeIndex.value)
    core.bindDanmaku()
    if (restoresDraft) core.restoreDraft()
  }

  function rearrange(): void {
    view.items.value = arrange(view.items.value)
    reader.setPresented(view.items.value)
    playback.setItems(view.items.value)
  }

  /** `keepsPlace`: the same list, loaded again, opens at the work that was on stage. */
  function clear(keepsPlace = false): void {
    // Read before the items are emptied. If the stage is already empty, the work remembered
    // earlier is kept, so clearing twice doesn't lose the place.
    leftReleaseId = keepsPlace ? (core.activeItem()?.releaseId ?? leftReleaseId) : null
    view.items.value = []
    view.mode.value = 'loading'
    playback.setItems([])
    playback.activate(0)
    core.resetDanmaku()
  }

  /** Brings all entries, or one, into line with later rows. Tells what that means for the one on stage. */
  function reconcile(index: number, isOnlyOne = false): Reconciliation {
    const before = view.items.value
    const after = before.map((item, place) => {
      if (isOnlyOne && place !== index) return item
      const latest = reconcileDuplicateReleaseItems(item, memory.refreshedRows)
      return latest === item ? item : core.project(latest)
    })
    if (after.every((item, place) => item === before[place])) return 'unchanged'
    view.items.value = after
    playback.setItems(after)
    // Entries elsewhere have changed and are already handed to playback, but the one on stage is
    // the same object and needs nothing.
    if (after[index] === before[index]) return 'unchanged'
    // `mapping` means new data for the same content, which plays on; `restart` means the entry now
    // stands for other content.
    return isSameContentItem(before[index], after[index]) ? 'mapping' : 'restart'
  }

  function applyReconciliation(): void {
    const change = reconcile(view.activeIndex.value)
    if (change === 'restart') {
      core.resetDanmaku()
      // The index is the same as before, but the entry behind it has other content, so it is
      // activated anew.
      playback.activate(view.activeIndex.value)
    }
    if (change !== 'unchanged') core.bindDanmaku()
  }

  /** Hears of every page that was read. */
  function takeRows(rows: readonly FeedContentItem[]): void {
    const releaseIds = new Set(rows.map(({ releaseId }) => releaseId))
    const isOfThese = (item: FeedItem): boolean => item.itemType === 'content' && releaseIds.has(item.releaseId)
    const earlier = memory.refreshedRows
    // Holds the newest rows per release: with rows for `a` and `b` kept and a new one for `b`, the
    // old `a` and the new `b` remain.
    memory.refreshedRows = [...earlier.filter((row) => !isOfThese(row)), ...rows]
    if (view.mode.value === 'ready' && memory.presentedTab === view.feedTab.value) {
      const known = [...view.items.value, ...earlier].filter(isOfThese)
      if (known.some((item) => plays(item) && !isSameContentItem(item, reconcileDuplicateReleaseItems(item, rows)))) {
        // What was cached plays something else by now.
        void rotateFeedCacheToken()
      }
      applyReconciliation()
    }
    playback.setPrefetchFacts(memory.refreshedRows)
  }

  return { present, rearrange, clear, reconcile, applyReconciliation, takeRows }
}

const plays = (item: FeedItem): boolean => item.itemType === 'content' && item.previewPlayback !== null
