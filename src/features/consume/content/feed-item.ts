/*
 * Decodes one raw feed entry into a content item or an ad. Wrong identities and contradictions
 * between fields throw and so cost the entry, a preview that can't be played becomes null, and
 * lesser fields are set to null or left out. Content is read in order, with the release first,
 * then the episode, then the preview, because each step is checked against the ones before it. The
 * two results share their identity fields and are told apart by `itemType`.
 */
import { isHttpUrl } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { isFilled } from '@/lib/text-values'
import { readDanmakuBindings, type DanmakuTimelineBinding, type VideoDanmakuBinding } from './danmaku-binding'
import {
  FeedItemDecodeError,
  isMissing,
  isWholeNumber,
  readCount,
  readFlag,
  readPositive,
  readText,
  type RawRecord,
} from './field-checks'
import {
  decodeHomePreviewDescriptor,
  PlaybackDescriptorDecodeError,
  type PlaybackDescriptor,
} from './playback-descriptor'
import { decodePublicContentCard, type PublicContentCard } from './public-content-card'

interface FeedIdentity {
  /** Unique within a page. */
  feedItemId: string
  /** The place in the server's ordering. */
  originalIndex: number
  positionReason: string
  contentOrdinal: number
}

export interface PreviewEpisode {
  episodeId: string
  episodeNumber: number
  title: string
  summary: string
}

export interface FeedContentItem extends FeedIdentity {
  itemType: 'content'
  releaseId: string
  campaignId: null
  publicContentCard: PublicContentCard
  /**
   * Null when none was sent or when it couldn't be decoded; `previewAvailability` is derived from
   * this and agrees with it.
   */
  previewPlayback: PlaybackDescriptor | null
  previewAvailability: 'available' | 'unavailable'
  previewPosterUrl: string | null
  homePreviewSource?: string | null
  likeCount: number | null
  commentCount: number | null
  viewerLiked: boolean
  viewerFavorited: boolean
  /**
   * Null means that the server didn't say, in which case the preview episode's number isn't
   * checked against it.
   */
  episodeCount: number | null
  nextEpisodeId?: string
  resumeEpisodePositionMs?: number
  fullEpisodeDurationSeconds?: number
  previewEpisode: PreviewEpisode | null
  independentPreviewSummary?: string
  showAiLabel?: true
  danmakuTimeline: DanmakuTimelineBinding | null
  videoDanmaku: VideoDanmakuBinding | null
}

/**
 * The null fields mirror those of a content item, so code can read them on either type before it
 * has looked at `itemType`.
 */
export interface FeedAdItem extends FeedIdentity {
  itemType: 'ad'
  releaseId: null
  campaignId: string
  publicContentCard: null
}

export type FeedItem = FeedContentItem | FeedAdItem

/**
 * One letter or digit, then up to 159 more characters, so 160 at most. "feed-rain" passes, "-rain"
 * doesn't.
 */
const OPAQUE_ID = /^[A-Za-z\d][\w.:-]{0,159}$/
/**
 * Starts with a small letter and has at most 32 characters: "promo_2" passes, "Promo" doesn't.
 */
const PREVIEW_SOURCE = /^[a-z][a-z\d_]{0,31}$/

export const isOpaqueFeedId = (value: unknown): value is string => typeof value === 'string' && OPAQUE_ID.test(value)

function readIdentity(raw: RawRecord): FeedIdentity {
  const feedItemId = readText(raw, 'feedItemId')
  if (!isOpaqueFeedId(feedItemId)) throw new FeedItemDecodeError('feedItemId must be an opaque identifier')
  return {
    feedItemId,
    originalIndex: readCount(raw, 'originalIndex'),
    positionReason: readText(raw, 'positionReason'),
    contentOrdinal: readPositive(raw, 'contentOrdinal'),
  }
}

export function decodeFeedAdItem(raw: RawRecord): FeedAdItem {
  const identity = readIdentity(raw)
  const campaignId = readText(raw, 'campaignId')
  // A release id on an ad contradicts its type, so it is refused and not silently dropped.
  if (!isMissing(raw.releaseId)) throw new FeedItemDecodeError('ad releaseId must be null')
  return { ...identity, itemType: 'ad', releaseId: null, campaignId, publicContentCard: null }
}

/** A preview that can't be played costs the entry nothing but its preview; `onUnusablePreview` hears of it. */
export function decodeFeedContentItem(raw: RawRecord, onUnusablePreview: () => void): FeedContentItem {
  const identity = readIdentity(raw)
  const releaseId = readText(raw, 'releaseId')
  if (!isMissing(raw.campaignId)) throw new FeedItemDecodeError('content campaignId must be null')
  const publicContentCard = decodePublicContentCard(raw.publicContentCard)
  // The card names its release as well; were the two to differ, the entry would show one work and
  // open another.
  if (publicContentCard.releaseId !== releaseId) throw new FeedItemDecodeError('content release identity mismatch')
  const episodeCount = readEpisodeCount(raw.episodeCount)
  const previewEpisode = readPreviewEpisode(raw.previewEpisode)
  // Runs on the raw preview before it is decoded. An episode mismatch therefore refuses the entry
  // even when the preview is unplayable and would otherwise just be dropped.
  checkPreviewEpisode(previewEpisode, episodeCount, raw.previewPlayback)
  const previewPlayback = readPreview(raw.previewPlayback, previewEpisode, onUnusablePreview)
  // The poster is read from the raw preview, so it outlives a preview that couldn't be decoded.
  // The danmaku bindings get the preview's episode id first and the preview episode's as a
  // substitute. A bad like or comment count, such as -1 or "7", becomes null, whereas a viewer
  // flag of the wrong type throws.
  return {
    ...identity,
    itemType: 'content',
    releaseId,
    campaignId: null,
    publicContentCard,
    previewPlayback,
    previewAvailability: previewPlayback ? 'available' : 'unavailable',
    previewPosterUrl: previewPosterOf(raw.previewPlayback) ?? publicContentCard.coverUrl,
    episodeCount,
    previewEpisode,
    ...readDanmakuBindings(raw, releaseId, previewPlayback, previewPlayback?.episodeId ?? previewEpisode?.episodeId),
    likeCount: isWholeNumber(raw.likeCount, 0) ? raw.likeCount : null,
    commentCount: isWholeNumber(raw.commentCount, 0) ? raw.commentCount : null,
    viewerLiked: readFlag(raw, 'viewerLiked'),
    viewerFavorited: readFlag(raw, 'viewerFavorited'),
    ...optionalFields(raw, previewPlayback, episodeCount),
  }
}

function readEpisodeCount(value: unknown): number | null {
  if (isMissing(value)) return null
  if (isWholeNumber(value, 0)) return value
  // Stricter than the like count, as other fields are judged by this number: 1.5 costs the entry.
  throw new FeedItemDecodeError('episodeCount must be a non-negative integer or null')
}

function readPreviewEpisode(value: unknown): PreviewEpisode | null {
  if (isMissing(value)) return null
  if (!isObjectRecord(value)) throw new FeedItemDecodeError('previewEpisode must be an object or null')
  const episode = {
    episodeId: readText(value, 'episodeId', 'previewEpisode.episodeId'),
    episodeNumber: readPositive(value, 'episodeNumber', 'previewEpisode.episodeNumber'),
    title: readText(value, 'title', 'previewEpisode.title'),
  }
  // An empty summary is allowed, unlike an empty title, so this asks just for a string.
  if (typeof value.summary !== 'string') throw new FeedItemDecodeError('previewEpisode.summary must be a string')
  return { ...episode, summary: value.summary }
}

function checkPreviewEpisode(episode: PreviewEpisode | null, episodeCount: number | null, preview: unknown): void {
  if (!episode) return
  // A work of 2 episodes can't preview its episode 3. Equal numbers pass, as with the last
  // episode.
  if (episodeCount !== null && episodeCount < episode.episodeNumber) {
    throw new FeedItemDecodeError('episodeCount cannot be less than previewEpisode.episodeNumber')
  }
  const playedId = isObjectRecord(preview) ? preview.episodeId : undefined
  // A missing or empty id isn't judged here; readPreview refuses it if the preview turns out to be
  // decodable.
  if (isFilled(playedId) && playedId !== episode.episodeId) {
    throw new FeedItemDecodeError('preview episode identity mismatch')
  }
}

function readPreview(
  value: unknown,
  episode: PreviewEpisode | null,
  onUnusablePreview: () => void,
): PlaybackDescriptor | null {
  if (isMissing(value)) return null
  let preview: PlaybackDescriptor
  try {
    preview = decodeHomePreviewDescriptor(value)
  } catch (error) {
    // Just a descriptor fault is forgiven. Any other error goes on up and costs the entry, so a
    // programming mistake isn't passed off as a bad preview.
    if (!(error instanceof PlaybackDescriptorDecodeError)) throw error
    onUnusablePreview()
    return null
  }
  // Compares the decoded id, which may be null: once the entry names an episode, a preview that
  // names none is a mismatch too.
  if (episode && preview.episodeId !== episode.episodeId) {
    throw new FeedItemDecodeError('preview episode identity mismatch')
  }
  return preview
}

function previewPosterOf(preview: unknown): string | null {
  return isObjectRecord(preview) && isHttpUrl(preview.posterUrl) ? preview.posterUrl : null
}

/** Fields that are left out rather than repaired. */
function optionalFields(raw: RawRecord, preview: PlaybackDescriptor | null, episodeCount: number | null) {
  const { homePreviewSource: source, nextEpisodeId, resumeEpisodePositionMs: resume, fullEpisodeDurationSeconds } = raw
  // A resume position needs an episode to belong to and at least 1 ms; 0 is the start anyway and
  // is left out.
  const canResume = Boolean(preview?.episodeId) && isWholeNumber(resume, 1) && Number.isSafeInteger(resume)
  // The duration is kept for a work of exactly one episode: 61.5 stays with a count of 1 and goes
  // with a count of 2 or null. `Number.isFinite` doesn't convert, so "61.5" as text fails.
  const hasDuration = episodeCount === 1 && Number.isFinite(fullEpisodeDurationSeconds)
  // Spreading false or null adds no key, so a failed condition leaves the field absent, not
  // undefined. A null source is kept even without a preview, but a named one needs a preview to
  // describe. A next episode equal to the one in the preview is dropped.
  return {
    ...(source === null && { homePreviewSource: null }),
    ...(preview && typeof source === 'string' && PREVIEW_SOURCE.test(source) && { homePreviewSource: source }),
    ...(isFilled(nextEpisodeId) && nextEpisodeId !== preview?.episodeId && { nextEpisodeId }),
    ...(canResume && { resumeEpisodePositionMs: resume }),
    ...(hasDuration &&
      Number(fullEpisodeDurationSeconds) > 0 && { fullEpisodeDurationSeconds: Number(fullEpisodeDurationSeconds) }),
    ...(typeof raw.independentPreviewSummary === 'string' && {
      independentPreviewSummary: raw.independentPreviewSummary,
    }),
    ...(raw.showAiLabel === true && { showAiLabel: true as const }),
  }
}
