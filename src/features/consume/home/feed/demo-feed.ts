/*
 * Builds a fixed feed of three drama works from one small table. The rows become public cards
 * first, and the feed items wrap these same cards, so the release ids agree in both. All ids come
 * from a row's position, counted from 1, so moving a row changes them.
 */
import type { FeedContentItem } from '../../content/feed-item'
import type { PublicContentCard } from '../../content/public-content-card'

const SAMPLES = [
  {
    owner: 1,
    title: '《雾港来信》',
    subtitle: '第一集：旧码头的信箱里，有一封十年前的回信。',
    tags: ['悬疑', '家族', '海港'],
  },
  {
    owner: 1,
    title: '《夜班列车》',
    subtitle: '第三集：末班车上，每个人都带着一个没讲完的故事。',
    tags: ['治愈', '都市', '旅途'],
  },
  {
    owner: 2,
    title: '《外婆的戏台》',
    subtitle: '第二集：锣鼓停了二十年，她决定再唱一次。',
    tags: ['亲情', '戏曲', '乡土'],
  },
] as const
/**
 * Owners are numbered from 1, so the first place stays empty and `owner` serves directly as the
 * index. The first two works share owner 1.
 */
const OWNERS = ['', '林晚', '老周说故事'] as const

/** For pages that are shown with sample data: nothing of it is asked for or written. */
export const DEMO_FEED_CARDS: readonly PublicContentCard[] = SAMPLES.map(({ owner, title, subtitle, tags }, index) => ({
  releaseId: `demo-release-${index + 1}`,
  contentKind: 'drama',
  title,
  subtitle,
  coverUrl: null,
  coverMediaId: null,
  coverSource: '',
  ownerUserId: `demo-owner-${owner}`,
  ownerDisplayName: OWNERS[owner],
  accessPolicy: 'public',
  lifecycle: 'published',
  tags: [...tags],
  availability: 'available',
  filingNumber: null,
}))

export function demoFeedItems(): FeedContentItem[] {
  // Every call makes new items around the same card objects, so a change to a card would show in
  // all lists. Only the first work has an episode count and a preview episode.
  return DEMO_FEED_CARDS.map((publicContentCard, index) => ({
    feedItemId: `demo-feed-${index + 1}`,
    originalIndex: index,
    positionReason: 'demo_seed',
    contentOrdinal: index + 1,
    itemType: 'content',
    releaseId: publicContentCard.releaseId,
    campaignId: null,
    publicContentCard,
    previewPlayback: null,
    previewAvailability: 'unavailable',
    previewPosterUrl: publicContentCard.coverUrl,
    likeCount: null,
    commentCount: null,
    viewerLiked: false,
    viewerFavorited: false,
    episodeCount: index === 0 ? 12 : null,
    previewEpisode:
      index === 0
        ? { episodeId: 'demo-episode-1', episodeNumber: 1, title: '旧码头', summary: '她在雾里等到了那封信。' }
        : null,
    danmakuTimeline: null,
    videoDanmaku: null,
  }))
}
