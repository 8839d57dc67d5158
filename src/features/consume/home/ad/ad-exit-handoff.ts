import { nextTick, type Ref } from 'vue'
import { startTimer } from '@/platform/clock'
import type { AdFeed } from './ad-feed'
import { writeAdLog } from './ad-feed'

export const CARD_DURATION_MS = 500
const FIRST_FRAME_LIMIT_MS = 1000

export interface ExitHandoffSetup {
  feed: AdFeed
  /** How long a card of the feed takes to its place. */
  swiperDuration: Ref<number>
  isInFront: () => boolean
  releaseAll: () => void
  /** The feed shows where the viewer has gone: the ad's window may go. */
  onComplete: (session: number) => void
}

interface Handoff {
  readonly session: number
  readonly sourceIndex: number
  readonly targetIndex: number
  readonly targetId: string
  readonly tab: string
  navigationRequested: boolean
  committed: boolean
  settled: boolean
  completing: boolean
  cancel: () => void
}

/**
 * Takes a viewer who has swiped off the ad back to the feed. The ad's window shows the neighbour's picture by then. The feed
 * jumps to that neighbour underneath, and the window goes when the neighbour can be seen.
 */
export function createExitHandoff({ feed, swiperDuration, isInFront, releaseAll, onComplete }: ExitHandoffSetup) {
  let current: Handoff | null = null

  function cancel(): void {
    current?.cancel()
    current = null
    swiperDuration.value = CARD_DURATION_MS
  }

  function isValid({ navigationRequested, targetIndex, sourceIndex, targetId, tab }: Handoff): boolean {
    const { mode, feedTab, items, activeIndex } = feed
    const isSameList = feedTab.value === tab && items.value[targetIndex]?.feedItemId === targetId
    const isInPlace = activeIndex.value === (navigationRequested ? targetIndex : sourceIndex)
    return isInFront() && mode.value === 'ready' && isSameList && isInPlace
  }

  const isAlive = (handoff: Handoff): boolean => current === handoff && isValid(handoff)

  async function start(direction: -1 | 1, session: number): Promise<void> {
    const sourceIndex = feed.activeIndex.value
    const targetIndex = sourceIndex + direction
    const target = feed.items.value[targetIndex]
    if (target?.itemType !== 'content') return releaseAll()
    cancel()
    const handoff: Handoff = {
      session,
      sourceIndex,
      targetIndex,
      targetId: target.feedItemId,
      tab: feed.feedTab.value,
      navigationRequested: false,
      committed: false,
      settled: false,
      completing: false,
      cancel: () => undefined,
    }
    current = handoff
    swiperDuration.value = 0
    writeAdLog(`handoff start target=${targetIndex} session=${session}`)
    await nextTick()
    if (!isAlive(handoff)) return
    handoff.navigationRequested = true
    feed.onActiveIndex(targetIndex)
    await nextTick()
    if (!isAlive(handoff)) return
    handoff.committed = true
    handoff.cancel = startTimer(() => void complete(handoff, 'timeout'), FIRST_FRAME_LIMIT_MS)
    check()
  }

  /** Whether the neighbour can be seen by now. */
  function check(): void {
    if (!current?.committed || !current.settled) return
    const target = feed.items.value[current.targetIndex]
    if (target?.itemType !== 'content') return
    const isStory = target.publicContentCard.contentKind === 'novel'
    const isPlayable = !isStory && target.previewAvailability === 'available' && target.previewPlayback !== null
    const { activeFeedItemId, player } = feed.playback.snapshot.value
    const isSeen = activeFeedItemId === target.feedItemId && player.firstFrameObserved
    if (!isPlayable || isSeen) void complete(current, 'ready')
  }

  async function complete(handoff: Handoff, reason: 'ready' | 'timeout'): Promise<void> {
    if (!isAlive(handoff) || !handoff.committed || handoff.completing) return
    handoff.completing = true
    await nextTick()
    if (!isAlive(handoff)) return
    cancel()
    onComplete(handoff.session)
    writeAdLog(`handoff complete reason=${reason} session=${handoff.session}`)
  }

  return {
    start,
    cancel,
    check,
    isRunning: () => current !== null,
    isValid: () => current !== null && isValid(current),
    /** The feed's cards have come to rest. */
    settle(index: number): void {
      const isThere = index === current?.targetIndex && index === feed.activeIndex.value
      if (current?.navigationRequested && isThere) current.settled = true
    },
  }
}
