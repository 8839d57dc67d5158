/*
 * Keeps up to two feed entries prepared, the ones beside the active index, and tells subscribers
 * how far each has come. syncWindow compares both slots with the entries now wanted, drops what no
 * longer fits and starts a descriptor request, a poster load or both for the newcomer. Their
 * answers arrive later, in either order, and count only while their entry still sits in its slot.
 * Slots and counters are shared by all the inner functions and leave only as frozen snapshots.
 */
import { createListeners } from '@/lib/listeners'
import type { FeedContentItem, FeedItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { isSameContentItem } from '../../content/feed-item-identity'

export type PreloadPolicy = 'resource-window' | 'off'

/** Loads a picture; the answer comes once, unless the load is cancelled. */
export type PreloadPoster = (url: string, onDone: (isLoaded: boolean) => void) => { cancel(): void }

export interface ResourceWindowOptions {
  policy: PreloadPolicy
  ensureDescriptor: (item: FeedContentItem) => Promise<PlaybackDescriptor | null>
  preloadPoster: PreloadPoster
  posterUrlFor: (item: FeedItem) => string | null
  isBudgetConstrained?: () => boolean
}

type SlotName = 'previous' | 'next'
const OFFSETS: Record<SlotName, number> = { next: 1, previous: -1 }

export interface WindowSlotView {
  readonly slot: SlotName
  readonly feedItemId: string
  /** "" without a preview. */
  readonly mediaId: string
  readonly generation: number
  readonly state: 'preloading' | 'ready' | 'failed'
}

export interface WindowMetrics {
  readonly policy: PreloadPolicy
  readonly hits: number
  readonly cancels: number
  readonly failures: number
}

export interface ResourceWindowSnapshot {
  readonly metrics: WindowMetrics
  readonly previous: WindowSlotView | null
  readonly next: WindowSlotView | null
}

interface Entry {
  readonly target: FeedContentItem
  /**
   * Kept from the moment of preparing, so that a changed address for the same item makes the entry
   * outdated.
   */
  readonly posterUrl: string | null
  readonly slot: SlotName
  readonly mediaId: string
  /**
   * Starts as the preview's generation and takes that of the fetched descriptor once it has come.
   */
  generation: number
  state: WindowSlotView['state']
  isDescriptorDone: boolean
  isPosterDone: boolean
  cancelPoster?: () => void
}

export type ResourceWindow = ReturnType<typeof createResourceWindow>

/** Makes the entries before and after the playing one ready: a fresh address, or the picture that stands for a video. */
export function createResourceWindow(options: ResourceWindowOptions) {
  const { policy, posterUrlFor } = options
  const counts = { hits: 0, cancels: 0, failures: 0 }
  const slots: Record<SlotName, Entry | null> = { previous: null, next: null }
  const listeners = createListeners<[snapshot: ResourceWindowSnapshot]>()
  let isDisposed = false

  function getSnapshot(): ResourceWindowSnapshot {
    const metrics = Object.freeze({ policy, ...counts })
    return Object.freeze({ metrics, previous: viewOf(slots.previous), next: viewOf(slots.next) })
  }

  const notify = (): void => listeners.tell(getSnapshot())

  function syncWindow(activeIndex: number, items: readonly FeedItem[]): void {
    if (isDisposed) return
    // Asked anew on each sync. When preloading isn't allowed, both slots are synced with nothing
    // wanted, which also drops entries that were already loading or ready.
    const isAllowed = policy !== 'off' && !options.isBudgetConstrained?.()
    for (const slot of ['next', 'previous'] as const) {
      // At index 0 the previous slot reads items[-1], which is undefined, so the slot is emptied;
      // the same happens past the end of the list.
      const neighbour = items[activeIndex + OFFSETS[slot]]
      syncSlot(slot, isAllowed && neighbour?.itemType === 'content' ? neighbour : undefined)
    }
    // Tells listeners even when neither slot changed. A sync that replaces an entry tells them in
    // between as well, so one call can bring several snapshots.
    notify()
  }

  function syncSlot(slot: SlotName, wanted: FeedContentItem | undefined): void {
    const entry = slots[slot]
    // An entry that still fits is left alone whatever its state, so a failed one isn't tried again
    // just because the window is synced.
    if (wanted && entry && isStillRight(entry, wanted)) return
    drop(slot)
    if (wanted) prepare(slot, wanted)
    else if (entry) notify()
  }

  const isStillRight = ({ target, posterUrl }: Entry, wanted: FeedContentItem): boolean =>
    target.feedItemId === wanted.feedItemId && isSameContentItem(target, wanted) && posterUrl === posterUrlFor(wanted)

  function prepare(slot: SlotName, target: FeedContentItem): void {
    const preview = target.previewPlayback
    const posterUrl = posterUrlFor(target)
    // With neither a preview nor a poster there is nothing to wait for, and the slot stays empty.
    if (!preview && !posterUrl) return
    const entry: Entry = {
      target,
      posterUrl,
      slot,
      mediaId: preview?.mediaId ?? '',
      generation: preview?.generation ?? 0,
      state: 'preloading',
      isDescriptorDone: !preview,
      isPosterDone: !posterUrl,
    }
    // The entry must be in its slot before the loads start: an answer that comes at once would
    // otherwise fail isCurrent and be lost.
    slots[slot] = entry
    notify()
    if (preview) void prepareDescriptor(entry)
    if (posterUrl) preparePoster(entry, posterUrl)
  }

  async function prepareDescriptor(entry: Entry): Promise<void> {
    // A rejected request becomes null, whose mediaId reads as undefined and never equals the
    // entry's string. Rejection, no descriptor and a descriptor for another video thus all end in
    // fail.
    const descriptor = await options.ensureDescriptor(entry.target).catch(() => null)
    if (!isCurrent(entry)) return
    if (descriptor?.mediaId !== entry.mediaId) return fail(entry)
    entry.generation = descriptor.generation
    entry.isDescriptorDone = true
    settle(entry)
  }

  function preparePoster(entry: Entry, url: string): void {
    try {
      const load = options.preloadPoster(url, (isLoaded) => {
        if (!isCurrent(entry)) return
        if (!isLoaded) return fail(entry)
        entry.isPosterDone = true
        settle(entry)
      })
      entry.cancelPoster = () => load.cancel()
    } catch {
      fail(entry)
    }
  }

  // Compares the object, not its id: if the same item was dropped and prepared again, answers
  // meant for the first entry don't touch the second.
  const isCurrent = (entry: Entry): boolean => !isDisposed && slots[entry.slot] === entry

  // Runs after each part that arrives, and the last one makes the entry ready. If the descriptor
  // comes first, isPosterDone is still false and nothing happens until the picture is there. A
  // failure is final, even if the other part succeeds later.
  function settle(entry: Entry): void {
    if (entry.state === 'failed' || !entry.isDescriptorDone || !entry.isPosterDone) return
    entry.state = 'ready'
    notify()
  }

  function fail(entry: Entry): void {
    // Both parts of one entry can fail, but it counts as one failure.
    if (!isCurrent(entry) || entry.state === 'failed') return
    entry.state = 'failed'
    counts.failures += 1
    notify()
  }

  function drop(slot: SlotName): void {
    const entry = slots[slot]
    if (!entry) return
    // Emptied before the cancel, so that an answer given during it no longer finds its entry
    // current. A descriptor request isn't cancelled; its answer is just ignored.
    slots[slot] = null
    if (!entry.isPosterDone) entry.cancelPoster?.()
    if (entry.state === 'preloading') counts.cancels += 1
  }

  return {
    getSnapshot,
    syncWindow,
    /** Counts how often somebody went where everything was ready. Ask before the window moves on. */
    noteActivation(feedItemId: string): void {
      if (isDisposed) return
      const entry = [slots.next, slots.previous].find((candidate) => candidate?.target.feedItemId === feedItemId)
      if (entry?.state !== 'ready') return
      counts.hits += 1
      notify()
    },
    subscribe: listeners.add,
    dispose(): void {
      if (isDisposed) return
      // Set before the drops, so that late answers and later syncs do nothing.
      isDisposed = true
      drop('next')
      drop('previous')
      listeners.clear()
    },
  }
}

/**
 * Copies the fields, because the entry goes on changing while a snapshot already handed out must
 * not.
 */
function viewOf(entry: Entry | null): WindowSlotView | null {
  if (!entry) return null
  const { slot, target, mediaId, generation, state } = entry
  return Object.freeze({ slot, feedItemId: target.feedItemId, mediaId, generation, state })
}
