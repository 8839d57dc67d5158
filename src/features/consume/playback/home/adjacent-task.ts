/*
 * Picks the neighbour of the active entry whose video may be prepared, and publishes it as a
 * frozen task or withdraws it with null. Each update runs through three gates: whether preparing
 * is allowed now, whether there is a suitable neighbour, and whether its descriptor can be used.
 * Failing one of them clears the task. A signature of the last task keeps repeated updates from
 * publishing it again.
 */
import { canPreloadOnNetwork } from '@/lib/preload-policy'
import { serverNowMs } from '@/platform/clock'
import type { FeedContentItem, FeedItem } from '../../content/feed-item'
import { isPreviewable, isSameContentItem } from '../../content/feed-item-identity'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { reconcileDuplicateReleaseItems } from '../../content/reconcile-release-items'
import { hasBufferAhead } from '../playback-progress'
import { pickPlaybackSource } from '../playback-source'
import type { HomePlaybackSnapshot } from './home-playback-types'
import type { Direction } from './neighbour-direction'

/**
 * Time that must be left on an address: one with exactly 5000 ms to go is refused, one with 5001
 * ms is taken.
 */
const EXPIRY_MARGIN_MS = 5000

/** A neighbour whose video may be prepared now. */
export interface AdjacentVideoTask {
  readonly id: number
  readonly feedItemId: string
  readonly firstFramePath?: string
  readonly sourceUrl: string
  readonly expiresAtMs: number
  readonly mediaId: string
  readonly generation: number
}

export interface AdjacentContext {
  items: readonly FeedItem[]
  /** Rows of a later reading, which may know more of a neighbour. */
  prefetchFacts: readonly FeedItem[]
  snapshot: HomePlaybackSnapshot
  isShown: boolean
  networkType: string
  isSavingData: boolean
  isMemoryLimited: boolean
  isCircular: boolean
  standbyOffset: Direction
}

export interface AdjacentTaskOptions {
  publish: (task: AdjacentVideoTask | null) => void
  descriptorOf: (item: FeedContentItem) => PlaybackDescriptor | null
  /** Always this neighbour; without it the one in the direction of the swipes, and only while the video plays steadily. */
  fixedOffset?: Direction
}

/** Says which neighbour to prepare, and says it once as long as nothing changes. */
export function createAdjacentTaskPublisher({ publish, descriptorOf, fixedOffset }: AdjacentTaskOptions) {
  let signature = ''
  // `clear` leaves this counter alone, so a neighbour that returns after a withdrawal gets a new
  // id.
  let lastId = 0
  let isOut = false

  function clear(): void {
    signature = ''
    // Null goes out only when a task is out, so repeated clearing stays silent.
    if (!isOut) return
    isOut = false
    publish(null)
  }

  function update(context: AdjacentContext): void {
    const target = isAllowed(context, fixedOffset !== undefined) ? targetOf(context, fixedOffset) : undefined
    const facts = target && describe(target, descriptorOf(target))
    if (!target || !facts) return clear()
    // The active index is part of the signature, so a swipe publishes anew even if the neighbour's
    // facts are the same.
    const next = JSON.stringify([context.snapshot.activeIndex, target.releaseId, facts])
    if (next === signature) return
    signature = next
    lastId += 1
    isOut = true
    publish(Object.freeze({ id: lastId, ...facts }))
  }

  return { clear, update }
}

function isAllowed(context: AdjacentContext, isFixed: boolean): boolean {
  const { snapshot, isShown, networkType, isSavingData, isMemoryLimited } = context
  if (!isShown || isMemoryLimited || !canPreloadOnNetwork(networkType, isSavingData)) return false
  // Buffering and seeking hold back a fixed neighbour as well, before the exception for it below.
  if (snapshot.player.state === 'buffering' || snapshot.seekGestureActive) return false
  const active = context.items[snapshot.activeIndex]
  if (!active) return false
  // An ad, or an entry without playback data, has no preview of its own to wait for. A fixed
  // neighbour skips the wait for a first frame and a buffer too.
  if (active.itemType === 'ad' || !active.previewPlayback || isFixed) return true
  return snapshot.player.firstFrameObserved && hasBufferAhead(snapshot.player)
}

function targetOf(context: AdjacentContext, fixedOffset: Direction | undefined): FeedContentItem | undefined {
  const { items, snapshot, isCircular, prefetchFacts, standbyOffset } = context
  const index = snapshot.activeIndex + (fixedOffset ?? standbyOffset)
  // In a circle of five, -1 becomes 4 and 5 becomes 0. A single item doesn't wrap, as it would
  // become its own neighbour.
  const wrapped = isCircular && items.length > 1 ? (index + items.length) % items.length : index
  const item = items[wrapped]
  if (item?.itemType !== 'content') return undefined
  const rows = prefetchFacts.filter((row) => row.releaseId === item.releaseId)
  // Later rows that disagree about which content the release is can't be merged, so there is no
  // task then. Without such rows the item goes on with its own facts.
  if (rows.some((row) => !isSameContentItem(row, rows[0]))) return undefined
  const latest = reconcileDuplicateReleaseItems(item, rows)
  return latest.itemType === 'content' && isPreviewable(latest) ? latest : undefined
}

function describe(
  { feedItemId }: FeedContentItem,
  descriptor: PlaybackDescriptor | null,
): Omit<AdjacentVideoTask, 'id'> | undefined {
  if (descriptor?.purpose !== 'home_preview') return undefined
  const sourceUrl = pickPlaybackSource(descriptor)?.url ?? ''
  const expiresAtMs = Date.parse(descriptor.expiresAt)
  // The negated comparison also refuses an unreadable date: `Date.parse` gives NaN, and a
  // comparison with NaN is false.
  if (!/^https:\/\//i.test(sourceUrl) || !(expiresAtMs > serverNowMs() + EXPIRY_MARGIN_MS)) return undefined
  const { firstFramePath, mediaId, generation } = descriptor
  return { feedItemId, ...(firstFramePath && { firstFramePath }), sourceUrl, expiresAtMs, mediaId, generation }
}
