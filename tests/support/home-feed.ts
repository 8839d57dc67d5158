/*
 * Supplies feed items and a home feed controller that runs on a scripted video instead of a real
 * one. Samples carry version 1 of their preview's address; when the controller asks for a fresh
 * descriptor, the posed server answers after a delay with the next version. Tests can thus tell
 * from the address which descriptor is playing, and `server.asked` shows for which works one was
 * requested.
 */
import type { FeedAdItem, FeedContentItem, FeedItem } from '@/features/consume/content/feed-item'
import type { PlaybackDescriptor } from '@/features/consume/content/playback-descriptor'
import { createHomePlaybackController } from '@/features/consume/playback/home/home-playback-controller'
import type { HomePlaybackOptions } from '@/features/consume/playback/home/home-playback-types'
import { createScriptedVideo, type VideoSupply } from './scripted-video'

const LIFETIME_MS = 10 * 60_000

/** Its address is `<name>-<version>`. */
export function samplePreview(name: string, version = 1, lifetimeMs = LIFETIME_MS): PlaybackDescriptor {
  // A new version changes the address alone; media id and generation stay, as for the same video
  // under a renewed address.
  return {
    episodeId: `${name}-episode`,
    mediaId: name,
    generation: 1,
    purpose: 'home_preview',
    defaultQuality: '540p',
    expiresAt: new Date(Date.now() + lifetimeMs).toISOString(),
    posterUrl: null,
    sources: [
      {
        protocol: 'mp4',
        url: `https://media.tavlo.test/${name}-${version}.mp4`,
        width: 540,
        height: 960,
        bitrateBps: 800_000,
        quality: '540p',
        container: 'mp4',
        videoCodec: 'avc1.4d401f',
        audioCodec: null,
      },
    ],
  }
}

/** A drama in the feed whose preview can be watched. */
export function sampleEntry(name: string, changes: Partial<FeedContentItem> = {}): FeedContentItem {
  // Leaving the preview out gives the sample one, while an explicit `null` or `undefined` means
  // there is none. The availability below follows from this unless `changes` sets it.
  const previewPlayback = 'previewPlayback' in changes ? (changes.previewPlayback ?? null) : samplePreview(name)
  return {
    feedItemId: `feed-${name}`,
    originalIndex: 0,
    positionReason: 'recommended',
    contentOrdinal: 1,
    itemType: 'content',
    releaseId: name,
    campaignId: null,
    publicContentCard: {
      releaseId: name,
      contentKind: 'drama',
      title: name,
      subtitle: '',
      coverUrl: null,
      coverMediaId: null,
      coverSource: '',
      ownerUserId: 'u1',
      ownerDisplayName: '林晚',
      accessPolicy: 'public',
      lifecycle: 'published',
      tags: [],
      availability: 'available',
      filingNumber: null,
    },
    previewAvailability: previewPlayback ? 'available' : 'unavailable',
    previewPosterUrl: null,
    likeCount: 0,
    commentCount: 0,
    viewerLiked: false,
    viewerFavorited: false,
    episodeCount: 3,
    previewEpisode: null,
    danmakuTimeline: null,
    videoDanmaku: null,
    ...changes,
    previewPlayback,
  }
}

/**
 * One object for all who import it, so a test that needs another ad should copy it.
 */
export const sampleAd: FeedAdItem = {
  feedItemId: 'feed-ad',
  originalIndex: 0,
  positionReason: 'ad',
  contentOrdinal: 1,
  itemType: 'ad',
  releaseId: null,
  campaignId: 'campaign',
  publicContentCard: null,
}

/** A feed that plays a scripted video, and a server that has a new address for everybody who asks. */
export function openHomeFeed(
  items: readonly FeedItem[],
  options: Partial<HomePlaybackOptions> = {},
  supply?: VideoSupply,
) {
  const video = createScriptedVideo(supply)
  // Read at each request, so a test can change the delay or the answer while the feed is running.
  const server = {
    delayMs: 100,
    asked: [] as string[],
    /** What comes in place of the fresh descriptor. */
    answer: (fresh: PlaybackDescriptor): PlaybackDescriptor | null => fresh,
  }
  // The last version given for each work. A missing one counts as 1, which the samples carry, so
  // the first refresh of `rain` gives `rain-2`.
  const versions = new Map<string, number>()
  // `options` come last and can replace what is set here; with another `refreshDescriptor`,
  // `server` is no longer asked.
  const feed = createHomePlaybackController({
    adapter: video.adapter,
    host: 'app',
    async refreshDescriptor({ releaseId }) {
      server.asked.push(releaseId)
      // Under a posed clock the answer comes only when that clock is moved on.
      await new Promise((resolve) => setTimeout(resolve, server.delayMs))
      // Counted after the wait, with no pause before it is stored, so two overlapping requests get
      // 2 and 3, not the same number.
      const version = (versions.get(releaseId) ?? 1) + 1
      versions.set(releaseId, version)
      // The version is used up even if `answer` gives `null` or something else.
      return server.answer(samplePreview(releaseId, version))
    },
    ...options,
  })
  feed.setItems(items)
  return { feed, video, server }
}
