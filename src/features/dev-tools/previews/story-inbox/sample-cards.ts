/*
 * Supplies inbox cards with fixed ids and times, and the lookup for their covers. Stories share a
 * base object and add what sets them apart, while generation tasks are written out in full.
 */
import type { InboxStory, StoryInboxItem } from '@/features/create/stories/inbox/story-inbox-records'

export const SAMPLE_AUTHOR = '林晚'

/**
 * The encoding is needed because a bare `#`, as in the colours and in `url(#g)`, would start a
 * fragment and cut the image off.
 */
const RED_COVER = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="111" height="148"><defs><linearGradient id="g" x1="0" y1="0" x2="1" y2="1">' +
    '<stop stop-color="#c1121f"/><stop offset="1" stop-color="#7a0b14"/></linearGradient></defs>' +
    '<rect width="111" height="148" fill="url(#g)"/></svg>',
)}`

/**
 * `as const` keeps `kind` as the literal `'story'`, by which the item union is told apart.
 */
const story = {
  kind: 'story',
  authorName: SAMPLE_AUTHOR,
  chapterCount: 8,
  reviewState: undefined,
  reviewReason: null,
  publishedVersionId: null,
  coverMediaId: null,
  coverUrl: null,
} as const

/** One of each kind: being written, written, adopted, and failed. */
export const SAMPLE_CARDS: readonly StoryInboxItem[] = [
  {
    kind: 'generation',
    taskId: 'preview-generating',
    storyId: 'preview-story-1',
    assetId: null,
    state: 'generating',
    stage: 'generating',
    createdAt: '2026-08-31T13:55:00+08:00',
    updatedAt: '2026-08-31T14:02:00+08:00',
  },
  {
    ...story,
    assetId: 'preview-asset-2',
    storyId: 'preview-story-2',
    confirmationState: 'unconfirmed',
    releaseId: null,
    versionId: null,
    draftSequence: 1,
    metadataRevision: 1,
    title: '十八岁那年',
    summary: '高考前的夏天，她第一次离开了生长的小镇。',
    tags: ['青春治愈'],
    coverRef: null,
    createdAt: '2026-08-31T13:55:00+08:00',
  },
  {
    ...story,
    assetId: 'preview-asset-3',
    storyId: 'preview-story-3',
    confirmationState: 'confirmed',
    releaseId: 'preview-release-3',
    versionId: 'preview-version-3',
    draftSequence: 2,
    metadataRevision: 3,
    title: 'vorevar',
    summary: '一通没有接通的电话，让一家人重新坐到了一起。',
    tags: ['家庭治愈'],
    coverRef: RED_COVER,
    createdAt: '2026-08-30T09:12:00+08:00',
  },
  {
    kind: 'generation',
    taskId: 'preview-failed',
    storyId: 'preview-story-4',
    assetId: null,
    state: 'failed',
    stage: 'failed',
    createdAt: '2026-08-29T20:41:00+08:00',
    updatedAt: '2026-08-29T20:58:00+08:00',
  },
]

/**
 * Gives an empty string for a generation task and for a story without a cover, never null:
 * `preview-asset-2` yields `''`, `preview-asset-3` the red cover.
 */
export const sampleCoverOf = (item: StoryInboxItem): string => (isStory(item) && item.coverRef) || ''

/**
 * Narrows the item, so that `coverRef` can be read after the check.
 */
const isStory = (item: StoryInboxItem): item is InboxStory => item.kind === 'story'
