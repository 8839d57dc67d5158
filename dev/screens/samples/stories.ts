/*
 * Sample states for five screens around writing: the lists of stories and of novels, an outline,
 * the generated outlines and the progress of one work. Most records are written once, and the
 * states spread them and replace only what differs. Titles, covers and ids are shared between the
 * records, so the same invented book turns up on several screens.
 */
import type { OutlineRecord } from '@/features/create/stories/outlines/outline-record'
import type { InboxGeneration, InboxStory } from '@/features/create/stories/inbox/story-inbox-records'
import type { WorkItem } from '@/features/create/works/work-item'
import { MEDIA_ORIGIN } from '../../media-places'
import { sampleStory } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * The addresses are built from MEDIA_ORIGIN, so the pictures load only while something answers
 * there.
 */
const COVERS = { rain: `${MEDIA_ORIGIN}/stills/rain-cover-1.jpg`, snow: `${MEDIA_ORIGIN}/stills/snow-cover-1.jpg` }

/**
 * An outline that nothing has been made of yet: published is false, and generatedAssetId and
 * releaseId are null. chapters isn't derived, so it has to be kept equal to the length of
 * chapterItems by hand, here 2.
 */
const outline: OutlineRecord = {
  outlineId: 'o1',
  title: '一封写了三十年还没有寄出的信，和一间不打烊的旧书店',
  status: 'pending',
  chapters: 2,
  materialNote: '2 段语音',
  note: '她接手书店的第一个冬天，收到了写给自己的信。',
  published: false,
  generatedAssetId: null,
  releaseId: null,
  dshBound: false,
  storyHook: '每本旧书里都夹着一封没有寄出的信，而最后一封写给她自己。',
  completeness: 82,
  genre: '都市',
  chapterItems: [
    { title: '第一封', summary: '打扫书架时，一封没有贴邮票的信掉了出来。' },
    { title: '寄信的人', summary: '地址上的那条街，三十年前就拆掉了。' },
  ],
}
/**
 * The outline in the shape that OutlineScreen takes as "outline", while the record above goes in
 * as "legacyOutline". Title and note are read from that record, so the two can't drift apart. Of
 * the four parts of the structure, resolution is left empty. "as const" keeps values such as tab
 * and generateAction as literal types, which would otherwise widen to string.
 */
const storyOutline = {
  storyId: 's1',
  title: outline.title,
  note: outline.note,
  tab: 'today',
  generatedAssetId: null,
  generateAction: 'generate',
  generateBlocked: false,
  selectionHint: '采访有更新；写作仍按已选版本。',
  structure: {
    opening: '她接手了书店。',
    development: '信一封接一封地出现。',
    turn: '最后一封写给她。',
    resolution: '',
  },
  createdAt: '2026-12-12T08:00:00Z',
} as const

/**
 * versionId, publishedVersionId and productionVersionId all name v1, so the story has no version
 * besides the published one. The id a1 is also the key in inbox.covers, the assetId of novel and
 * the novelId of progress: change it in all of them together.
 */
const story: InboxStory = {
  kind: 'story',
  assetId: 'a1',
  storyId: 's1',
  confirmationState: 'confirmed',
  reviewState: 'published',
  reviewReason: null,
  releaseId: 'r1',
  versionId: 'v1',
  publishedVersionId: 'v1',
  productionVersionId: 'v1',
  draftSequence: 1,
  metadataRevision: 1,
  chapterCount: 12,
  title: '旧书店不打烊，以及一封写了三十年还没有寄出的信',
  summary: '',
  authorName: '林晚',
  tags: ['都市', '治愈'],
  coverRef: null,
  coverMediaId: null,
  coverUrl: COVERS.snow,
  createdAt: '2026-12-12T08:00:00Z',
}
/**
 * While a story is being made it has no asset, so assetId is null and only storyId and taskId tell
 * it from others. That is why the failed copy in the list gets s4 and t4: with s3 and t3 twice,
 * two entries would have the same identity.
 */
const generation: InboxGeneration = {
  kind: 'generation',
  storyId: 's3',
  assetId: null,
  taskId: 't3',
  state: 'generating',
  stage: 'generating',
  createdAt: '2026-12-20T08:00:00Z',
  updatedAt: '',
}
/**
 * As it stands, this is the empty state: ready, without items and without more to come. The other
 * states overwrite phase, failure, items or more.
 */
const inbox = {
  phase: 'ready',
  failure: '',
  items: [],
  covers: { a1: COVERS.snow },
  more: 'none',
  tab: 'stories',
} as const

/**
 * itemCount repeats the 12 chapters of story and progress by hand. The draft in the list
 * overwrites only assetId, title, workStatus and coverUrl, and shares every other field with this
 * work.
 */
const novel: WorkItem = {
  assetId: 'a1',
  kind: 'novel',
  title: story.title,
  summary: sampleStory.subtitle ?? '',
  tags: [],
  coverUrl: COVERS.snow,
  coverMediaId: null,
  coverSource: 'ai',
  coverCandidateUrl: null,
  coverCandidateMediaId: null,
  draftSequence: 1,
  itemCount: 12,
  visibility: 'public',
  releasePreset: 'public',
  reviewState: 'approved',
  openSubmission: null,
  workStatus: 'published',
  publishedReleaseId: 'r1',
  publishedVersionId: 'v1',
  releaseMode: null,
  premiereEligibility: null,
  stats: { likeCount: 1, viewCount: 1, playCount: 1 },
}
/**
 * Each state of MyNovelsScreen names its own phase. promoPhase isn't overwritten by any of them,
 * so the promos count as ready even while the novels are loading or have failed.
 */
const novels = { works: [], promos: [], statusMessage: null, promoPhase: 'ready', editedId: null } as const

/**
 * The labels are finished strings, not derived from the numbers. Whoever changes wordCount has to
 * change wordCountLabel too: 48 000 is 4.8 times ten thousand, hence 4.8w.
 */
const progress = {
  novelId: 'a1',
  title: story.title,
  chapters: 12,
  wordCount: 48_000,
  wordCountLabel: '4.8w',
  stageDoneLabel: '2/6',
  promoReady: false,
  published: true,
  readCountLabel: '1.2w',
  serverVersion: 1,
}

/**
 * In the states of OutlineGeneratedScreen the defaults come first and the state's own fields last,
 * so what a state names wins. "empty" names nothing and is the defaults alone; "full" brings the
 * candidates o1 and o2, of which the default selectedId picks o1. In OutlineScreen, "failed" and
 * "empty" both lack an outline and differ only in loadState, "error" against "miss".
 */
export default {
  MyStoriesScreen: sampleOf(() => import('@/features/create/stories/my-stories/MyStoriesScreen.vue'), {
    route: 'pages/create/my-stories',
    states: {
      full: {
        ...inbox,
        items: [
          story,
          generation,
          { ...generation, storyId: 's4', taskId: 't4', state: 'failed', stage: 'failed' },
          {
            ...story,
            assetId: 'a2',
            confirmationState: 'unconfirmed',
            title: '末班轮渡',
            releaseId: null,
            coverUrl: null,
          },
        ],
        more: 'some',
      },
      loading: { ...inbox, phase: 'loading' },
      failed: { ...inbox, phase: 'failed', failure: '故事列表读取失败，请检查网络' },
      empty: inbox,
    },
  }),
  MyNovelsScreen: sampleOf(() => import('@/features/create/works/my-novels/MyNovelsScreen.vue'), {
    route: 'pages/me/my-novels',
    states: {
      full: {
        ...novels,
        phase: 'ready',
        works: [novel, { ...novel, assetId: 'a2', title: '末班轮渡', workStatus: 'draft', coverUrl: null }],
      },
      loading: { ...novels, phase: 'loading' },
      failed: { ...novels, phase: 'error', statusMessage: '作品列表读取失败，请检查网络' },
      empty: { ...novels, phase: 'empty' },
    },
  }),
  OutlineScreen: sampleOf(() => import('@/features/create/stories/outlines/OutlineScreen.vue'), {
    route: 'pages/create/outline',
    states: {
      full: { outline: storyOutline, legacyOutline: null, loadState: 'ready', busy: false },
      'on its own': { outline: null, legacyOutline: outline, loadState: 'ready', busy: false },
      loading: { outline: null, legacyOutline: null, loadState: 'loading', busy: false },
      failed: { outline: null, legacyOutline: null, loadState: 'error', busy: false },
      empty: { outline: null, legacyOutline: null, loadState: 'miss', busy: false },
    },
  }),
  OutlineGeneratedScreen: sampleOf(() => import('@/features/create/stories/outlines/OutlineGeneratedScreen.vue'), {
    route: 'pages/create/outline-generated',
    states: Object.fromEntries(
      Object.entries({
        full: { candidates: [outline, { ...outline, outlineId: 'o2', title: '三号泊位' }], showSuccess: true },
        loading: { loading: true },
        empty: {},
      }).map(([name, state]) => [
        name,
        {
          candidates: [],
          selectedId: 'o1',
          showSuccess: false,
          unknownCorrelationId: null,
          capabilityBlockedByEnvironment: false,
          ...state,
        },
      ]),
    ),
  }),
  WorkProgressScreen: sampleOf(() => import('@/features/create/stories/progress/WorkProgressScreen.vue'), {
    route: 'pages/create/work-progress',
    states: {
      full: { progress, viewKind: 'ready', message: '' },
      loading: { progress: null, viewKind: 'loading', message: '' },
      failed: { progress: null, viewKind: 'error', message: '作品进度读取失败，请检查网络' },
      empty: { progress: null, viewKind: 'empty', message: '暂无作品进度' },
    },
  }),
}
