/*
 * Calls `prepareAdRuntime` after a short delay once the ad is the next entry in the feed. Nothing
 * here watches the feed, so the owner has to call `check` when the feed or the playback changes.
 */
import { startTimer } from '@/platform/clock'
import { prepareAdRuntime } from '@/platform/ad-runtime'
import { hasBufferAhead } from '../../playback/playback-progress'
import type { AdFeed } from './ad-feed'
import { HOME_AD_SLOT_ID } from './home-ad-probe'

const DELAY_MS = 400

/** Starts the ad network once, while the work before the ad needs neither the connection nor the processor. */
export function createAdRuntimeWarmup(feed: AdFeed, isInFront: () => boolean) {
  let isWarm = false
  let stopTimer: (() => void) | null = null

  function isWanted(): boolean {
    const { items, activeIndex, mode, playback } = feed
    const item = items.value[activeIndex.value]
    const isNext = items.value[activeIndex.value + 1]?.feedItemId === HOME_AD_SLOT_ID
    if (!isInFront() || mode.value !== 'ready' || !isNext || item?.itemType !== 'content') return false
    // Such a work has no preview playback to wait for.
    if (item.publicContentCard.contentKind === 'novel' || item.previewAvailability !== 'available') return true
    const { activeFeedItemId, player } = playback.snapshot.value
    const isSeen = activeFeedItemId === item.feedItemId && player.firstFrameObserved
    return isSeen && player.state !== 'buffering' && hasBufferAhead(player)
  }

  function stop(): void {
    stopTimer?.()
    stopTimer = null
  }

  function check(): void {
    if (!isWanted()) return stop()
    // A running timer is left alone, so frequent checks do not push the start back.
    if (isWarm || stopTimer) return
    stopTimer = startTimer(() => {
      stopTimer = null
      // The feed may have moved on during the delay. `isWarm` stays false then, so a later `check`
      // can try again.
      if (!isWanted()) return
      isWarm = true
      prepareAdRuntime()
    }, DELAY_MS)
  }

  return { check, stop }
}
