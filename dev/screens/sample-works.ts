/*
 * Holds one work as a story and as a drama, with reviews and rating figures, for the sample
 * screens. The values strain the layout: a long name, a title in book marks, a subtitle with a
 * line break, more tags than usual. The drama is spread from the story, so a change to the story's
 * title, owner or tags shows in both.
 */
import type { CommentItem } from '@/features/consume/comments/comment-records'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { MEDIA_ORIGIN } from '../media-places'

export const LONG_NAME = '一个名字特别特别特别特别长的讲故事的人'
export const LONG_TITLE = '雨停之前别回头，也别问那把红伞后来去了哪里'

/** A story that is told as a drama, too. Its title is longer than two lines. */
export const sampleStory: PublicContentCard = {
  releaseId: 'sample-story',
  contentKind: 'novel',
  title: '《旧书店不打烊，以及一封写了三十年还没有寄出的信》',
  subtitle:
    '每本书里都夹着一封没有寄出的信。她接手书店的第一个冬天，收到了写给自己的那一封。\n寄信的人，三十年前就已经离开了这座城。',
  coverUrl: `${MEDIA_ORIGIN}/stills/snow-cover-1.jpg`,
  coverMediaId: null,
  coverSource: 'ai',
  ownerUserId: 'u1',
  ownerDisplayName: LONG_NAME,
  accessPolicy: 'public',
  lifecycle: 'published',
  tags: ['都市', '治愈', '书信', '慢热', '一间书店和一只猫'],
  availability: 'available',
  filingNumber: null,
}

export const sampleDrama: PublicContentCard = {
  ...sampleStory,
  releaseId: 'sample-drama',
  contentKind: 'drama',
  coverUrl: `${MEDIA_ORIGIN}/stills/rain-cover-1.jpg`,
  filingNumber: 'Tavlo网微剧备字（2026）第0128号',
}

/**
 * The reviews cover a full rating, none at all and a middling one. Ids and authors follow from the
 * place, and `releaseId` must stay that of `sampleDrama` for them to belong to it.
 */
export const sampleReviews: CommentItem[] = [
  { authorLabel: LONG_NAME, rating: 5, body: '最后那个回头，我等了整整一个冬天。' },
  {
    authorLabel: '陈默',
    rating: null,
    body: '第一次给短剧写这么长的话。看到她站在站台上，我突然觉得那年的自己也没有那么糟。谢谢你们没有让她追上去，也没有让她后悔。',
  },
  { authorLabel: '阿诺', rating: 3, body: '猫演得最好，没有之一。' },
].map((review, place) => ({
  ...review,
  commentId: `review-${place}`,
  releaseId: 'sample-drama',
  parentId: null,
  kind: 'drama_review',
  createdAt: '2026-12-12T08:00:00Z',
  authorUserId: `u${place}`,
  authorAvatarUrl: null,
  isOwn: false,
  isWorkAuthor: false,
  isFriend: false,
  replyCount: 0,
  replyToLabel: null,
}))

/**
 * These figures are not counted from the three reviews above, whose two ratings would average 4.
 */
export const sampleStatistics = { averageRating: 4.3, ratingCount: 1280, recommendPct: 92, reviewCount: 36 }
