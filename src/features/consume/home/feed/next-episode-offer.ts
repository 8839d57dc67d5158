/*
 * Decides what a card offers to play after its preview, and words the countdown for the preview's
 * last seconds. nextEpisodeOffer chooses the episode from the feed item and the playback snapshot;
 * previewCountdownText takes that result with a snapshot. Both only read their arguments, and give
 * null where there is nothing to offer or to say.
 */
import type { FeedContentItem } from '../../content/feed-item'
import type { PublicContentCard } from '../../content/public-content-card'
import type { HomePlaybackSnapshot } from '../../playback/home/home-playback-types'

const COUNTDOWN_SECONDS = 3

/** What follows a drama's preview: the episode that was left, or the next one. */
export interface NextEpisodeOffer {
  readonly card: PublicContentCard
  readonly episodeId: string
  readonly resumePositionMs?: number
  readonly label: '继续播放' | '播放下一集'
}

export function nextEpisodeOffer(
  item: FeedContentItem | undefined,
  { eligibility, activeFeedItemId, player }: HomePlaybackSnapshot,
): NextEpisodeOffer | null {
  if (eligibility.capability !== 'full-player' || !item || item.feedItemId !== activeFeedItemId) return null
  const { publicContentCard: card, previewPlayback: preview } = item
  if (card.contentKind !== 'drama' || card.availability !== 'available' || !preview) return null
  // Both the medium and its generation must match, so a player that still holds another source
  // brings no offer.
  if (player.mediaId !== preview.mediaId || player.mediaGeneration !== preview.generation) return null
  // A position of 0 counts as none, and the item goes on to its next episode.
  if (item.resumeEpisodePositionMs && preview.episodeId) {
    const { resumeEpisodePositionMs: resumePositionMs } = item
    return { card, episodeId: preview.episodeId, resumePositionMs, label: '继续播放' }
  }
  return item.nextEpisodeId ? { card, episodeId: item.nextEpisodeId, label: '播放下一集' } : null
}

/** "2s后播放下一集": only in the last seconds of a preview that really plays. */
export function previewCountdownText(offer: NextEpisodeOffer | null, snapshot: HomePlaybackSnapshot): string | null {
  const { player, playbackRequested, seekGestureActive } = snapshot
  if (!offer || !playbackRequested || player.state !== 'playing' || seekGestureActive || player.isSeeking) return null
  // Rounds up: at 57.2 of 60 seconds the text begins with "3s", and at the very end 0 gives no
  // text. An unknown length (NaN) fails both comparisons and gives null too.
  const secondsLeft = Math.ceil(player.durationSeconds - player.positionSeconds)
  return secondsLeft >= 1 && secondsLeft <= COUNTDOWN_SECONDS ? `${secondsLeft}s后${offer.label}` : null
}
