/*
 * Turns entries of the listing into feed items. describeEntry answers ads at once; for works it
 * joins the card, the counts and the viewer's own marks with what describeContent adds for the
 * kind. Descriptors are made anew on each call through describePreview, which the route for
 * renewing a preview uses as well, so both give the same kind of playback.
 */
import type { FeedAdItem, FeedContentItem } from '@/features/consume/content/feed-item'
import type { PlaybackDescriptor } from '@/features/consume/content/playback-descriptor'
import { secondsOf } from '../films/cut'
import type { World } from '../world'
import { countsOf, describeCard } from './cards'
import { describePlayback } from './descriptors'
import type { Entry } from './listing'
import { episodesOf, previewOf } from './videos'
import type { Drama, PromoVideo, Work } from './work'

/** What the app works out by itself isn't sent. */
export type EntryReply = Omit<FeedContentItem, 'previewAvailability' | 'previewPosterUrl'> | FeedAdItem
type ContentReply = Exclude<EntryReply, FeedAdItem>

export function describeEntry(world: World, entry: Entry, originalIndex: number, viewerId?: string): EntryReply {
  // Ads take up a position too: the entry at index 8 has ordinal 9, whatever stands before it.
  const place = { originalIndex, contentOrdinal: originalIndex + 1 }
  if (entry.kind === 'ad') {
    const { campaignId } = entry
    const identity = { feedItemId: `ad:${campaignId}`, positionReason: 'ad_slot', ...place }
    return { ...identity, itemType: 'ad', releaseId: null, campaignId, publicContentCard: null }
  }
  const { releaseId } = entry
  const { likeCount, commentCount } = countsOf(world, entry)
  return {
    feedItemId: `work:${releaseId}`,
    positionReason: 'ranked',
    ...place,
    itemType: 'content',
    releaseId,
    campaignId: null,
    likeCount,
    commentCount,
    publicContentCard: describeCard(world, entry),
    viewerLiked: world.likes.has(`${viewerId} ${releaseId}`),
    viewerFavorited: world.favorites.has(`${viewerId} ${releaseId}`),
    ...describeContent(world, entry, Boolean(viewerId)),
  }
}

/**
 * The five picked fields must be given for every kind, if only as null; the others may be left
 * out.
 */
type Content = Pick<
  ContentReply,
  'previewPlayback' | 'episodeCount' | 'previewEpisode' | 'danmakuTimeline' | 'videoDanmaku'
> &
  Partial<ContentReply>

/**
 * The base for all kinds. Dramas and promo videos spread it first and then overwrite what they
 * have.
 */
const NO_VIDEO: Content = {
  previewPlayback: null,
  episodeCount: null,
  previewEpisode: null,
  danmakuTimeline: null,
  videoDanmaku: null,
}

function describeContent(world: World, work: Work, isRewarded: boolean): Content {
  // Returning here keeps novels away from describePreview, which has no video to work with for
  // them.
  if (work.kind === 'novel') return NO_VIDEO
  const previewPlayback = describePreview(world, work, isRewarded)
  if (work.kind === 'drama') return { ...describeDrama(work), previewPlayback }
  const { releaseId } = work
  // A promo video has no episode, so its comments hang on the media id instead of an episode's
  // timeline.
  const videoDanmaku = { releaseId, mediaId: previewPlayback.mediaId }
  return { ...NO_VIDEO, previewPlayback, videoDanmaku, homePreviewSource: 'promo', showAiLabel: true }
}

export function describePreview(world: World, work: Drama | PromoVideo, isRewarded: boolean): PlaybackDescriptor {
  const { episode, ...video } = previewOf(work)
  // Only a drama whose preview is marked as streamed gets a playlist; promo videos are always one
  // file.
  const protocol = work.kind === 'drama' && work.preview.isStreamed ? 'hls' : 'mp4'
  return describePlayback(world, { video, episode, purpose: 'home_preview', protocol, isRewarded })
}

/** After a part of an episode the rest of it is offered, after a whole one the next. */
function describeDrama(drama: Drama): Content {
  const { releaseId, episodeCount, preview } = drama
  const { episode, shots, isWhole } = previewOf(drama)
  // Even then describeContent puts the playback in, as it spreads this result first.
  if (!episode) return NO_VIDEO
  const { episodeId } = episode
  // Episode numbers start at 1 and indexes at 0, so the number of the previewed episode is the
  // index of the next: after episode 1 comes index 1, episode 2. After the last one this is
  // undefined, and nextEpisodeId is left out.
  const next = episodesOf(drama)[preview.episode]
  return {
    ...NO_VIDEO,
    episodeCount,
    previewEpisode: { episodeId, episodeNumber: preview.episode, title: preview.title, summary: preview.summary },
    danmakuTimeline: {
      bindingId: `timeline-${episodeId}`,
      bindingRevision: 1,
      releaseId,
      episodeId,
      episodeStartMs: 0,
    },
    homePreviewSource: 'episode',
    ...(isWhole ? next && { nextEpisodeId: next.episodeId } : { resumeEpisodePositionMs: secondsOf(shots) * 1000 }),
    ...(episodeCount === 1 && { fullEpisodeDurationSeconds: secondsOf(episode.shots) }),
  }
}
