/*
 * Prepares the episode behind the preview on stage once it has played steadily for 750 ms, and
 * lets a native player load it if there is one and the caller allows it. `update` is called with
 * the current work and playback and decides whether to wait, keep or throw away. Another work
 * clears everything, while `handoff` leaves the prepared episode to the player page.
 */
import { serverNowMs } from '@/platform/clock'
import { expectPage } from '@/platform/page-host'
import type { FeedContentItem } from '../../content/feed-item'
import { episodeDescriptorSource, type PreparedEpisode } from '../../playback/episode/episode-descriptor-source'
import type { EntryIdentity } from '../../playback/entry-video/entry-warmup'
import { previewEpisodeIdOf } from '../../playback/feed-item-preview'
import type { HomePlaybackSnapshot } from '../../playback/home/home-playback-types'
import { isPlaybackSteady } from '../../playback/playback-progress'

const SETTLE_MS = 750

/** A native player that can load the episode ahead. */
export interface EntryVideoWarmer {
  warm(target: EntryIdentity, prepared: PreparedEpisode): void
  discard(): void
}

export type EpisodeHandoffPreparer = ReturnType<typeof createEpisodeHandoffPreparer>

/** While a preview plays steadily, gets ready what the full player will ask for if the viewer taps through. */
export function createEpisodeHandoffPreparer(
  entryVideo?: EntryVideoWarmer,
  source: Pick<typeof episodeDescriptorSource, 'prepare' | 'discard'> = episodeDescriptorSource,
) {
  let target: EntryIdentity | undefined
  let prepared: PreparedEpisode | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let isWarmed = false
  let mayWarm = false

  function cancelTimer(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function discardWarmup(): void {
    // The native player is told to discard only if it was given something, so this may be called
    // on every update.
    if (isWarmed) entryVideo?.discard()
    isWarmed = false
  }

  function clear(): void {
    cancelTimer()
    if (prepared) source.discard(prepared)
    prepared = undefined
    discardWarmup()
    target = undefined
  }

  function update(item: FeedContentItem | undefined, snapshot: HomePlaybackSnapshot, isAdjacentAllowed: boolean): void {
    const next = item && targetOf(item, snapshot)
    if (!next) return clear()
    if (!target || !isSameTarget(target, next)) {
      clear()
      target = next
    }
    mayWarm = isAdjacentAllowed
    if (!mayWarm) discardWarmup()
    // A stall gives up the timer and the native loading, but keeps the prepared episode, so steady
    // playback doesn't have to prepare it again.
    if (!isPlaybackSteady(snapshot)) {
      cancelTimer()
      return discardWarmup()
    }
    const isWarmupDue = mayWarm && entryVideo !== undefined && !isWarmed
    // With an episode prepared, the timer is needed only if warming has become possible since and
    // the episode is still valid.
    if (prepared && !(isWarmupDue && serverNowMs() < prepared.validUntilMs)) return
    // A running timer is kept: updates at 0, 300 and 600 ms still lead to one `prepare` at 750 ms.
    timer ??= setTimeout(prepare, SETTLE_MS)
  }

  function prepare(): void {
    timer = undefined
    if (!target) return
    expectPage('/pages/consume/player')
    prepared ??= source.prepare(target.releaseId, target.episodeId)
    if (!entryVideo || !mayWarm || serverNowMs() >= prepared.validUntilMs) return
    isWarmed = true
    entryVideo.warm(target, prepared)
  }

  return {
    update,
    clear,
    /** The player page takes what is ready for this episode. */
    handoff(releaseId: string, episodeId: string): void {
      // Forgotten before `clear`, which would otherwise discard from the source what the player is
      // about to take.
      if (target?.releaseId === releaseId && target.episodeId === episodeId) prepared = undefined
      clear()
      source.prepare(releaseId, episodeId)
    },
  }
}

function targetOf(item: FeedContentItem, snapshot: HomePlaybackSnapshot): EntryIdentity | undefined {
  const { feedItemId, releaseId, publicContentCard: card } = item
  const episodeId = previewEpisodeIdOf(item)
  const isOpen = card.contentKind === 'drama' && card.availability === 'available'
  // The snapshot must belong to this very work; otherwise the steady playback of the previous one
  // would count for it.
  return episodeId && isOpen && snapshot.activeFeedItemId === feedItemId
    ? { feedItemId, releaseId, episodeId }
    : undefined
}

function isSameTarget(one: EntryIdentity, other: EntryIdentity): boolean {
  return one.feedItemId === other.feedItemId && one.releaseId === other.releaseId && one.episodeId === other.episodeId
}
