/*
 * Turns playback snapshots into calls on an analytics session. Each `update` first decides whether
 * the active entry counts at all, suspending the session when it isn't watched and finishing it
 * for anything but a drama. It then closes the entry followed before, and `observe` reports the
 * player's state, provided the player really holds the described video. `followedId` is the only
 * memory between updates; without a session nothing is reported.
 */
import type { FeedContentItem, FeedItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { PlaybackAnalytics } from '../analytics/playback-analytics'
import type { HomePlaybackSnapshot } from './home-playback-types'

export type HomeAnalyticsSession = Pick<PlaybackAnalytics, 'activate' | 'observe' | 'markFailed' | 'suspend' | 'finish'>

export interface HomeAnalyticsContext {
  items: readonly FeedItem[]
  /** The page is in front and nothing lies over its video. */
  isWatched: boolean
  /** The binding whose picture could be seen. */
  visibleFrameGeneration: number
}

/** Tells the analytics which drama is watched in the feed, and how. Stories and promo videos aren't counted. */
export function createHomeAnalytics(session: HomeAnalyticsSession | undefined) {
  let followedId: string | undefined

  function finish(reason: 'swipe' | 'exit'): void {
    session?.finish(reason)
    followedId = undefined
  }

  function update(snapshot: HomePlaybackSnapshot, context: HomeAnalyticsContext): void {
    if (!session) return
    const item = context.items[snapshot.activeIndex]
    if (!context.isWatched || !item || item.feedItemId !== snapshot.activeFeedItemId) return session.suspend()
    if (item.itemType !== 'content' || item.publicContentCard.contentKind !== 'drama') return finish('swipe')
    const hasLeft = followedId !== undefined && followedId !== item.feedItemId
    // An entry that has vanished from the list wasn't swiped away, so no swipe is reported for it.
    if (hasLeft && context.items.some(({ feedItemId }) => feedItemId === followedId)) session.finish('swipe')
    followedId = item.feedItemId
    // The drama is still named, without episode or media, but no watching is counted.
    if (item.previewAvailability !== 'available') {
      session.activate({ releaseId: item.releaseId, episodeId: null, mediaId: null })
      return session.suspend()
    }
    observe(session, item, snapshot, context.visibleFrameGeneration)
  }

  return { update, finish, suspend: () => session?.suspend() }
}

function observe(
  session: HomeAnalyticsSession,
  item: FeedContentItem,
  { player, descriptorState, eligibility, ...playback }: HomePlaybackSnapshot,
  visibleFrameGeneration: number,
): void {
  // During a refresh the previous address still stands for the video, so that episode and media
  // don't change in between.
  const played = playedDescriptorOf(descriptorState)
  const described = played ?? item.previewPlayback
  session.activate({
    releaseId: item.releaseId,
    episodeId: described?.episodeId ?? null,
    mediaId: described?.mediaId ?? player.mediaId,
    homePreviewSource: isSameVideo(played, item.previewPlayback) ? item.homePreviewSource : null,
  })
  if (descriptorState.status === 'unavailable' && eligibility.network !== 'offline') session.markFailed()
  // The player may still hold another video, or another version of this one. Its progress must not
  // be counted for the new one.
  if (!played || player.mediaId !== played.mediaId || player.mediaGeneration !== played.generation) {
    return session.suspend()
  }
  // Zero means that no picture was seen yet. If binding 3 was visible and the player is at 4, the
  // new picture still has to appear.
  const firstFrameObserved = visibleFrameGeneration > 0 && visibleFrameGeneration === player.generation
  // Held means that the finger is on the bar, or that the player still runs although the viewer
  // wants it paused.
  const isHeld = playback.seekGestureActive || (player.state === 'playing' && !playback.playbackRequested)
  session.observe({ ...player, firstFrameObserved }, true, isHeld)
}

function playedDescriptorOf(state: HomePlaybackSnapshot['descriptorState']): PlaybackDescriptor | null {
  if (state.status === 'available') return state.descriptor
  return state.status === 'refreshing' ? state.previous : null
}

function isSameVideo(one: PlaybackDescriptor | null, other: PlaybackDescriptor | null): boolean {
  if (!one || !other) return false
  return (['mediaId', 'generation', 'episodeId', 'purpose'] as const).every((key) => one[key] === other[key])
}
