/*
 * Prepares preview props for the screens that edit, publish and inspect stories, novels and
 * dramas. A single work record is widened step by step: first into a drama, then into a drama with
 * a live release and a rejected newer version, and the detail, editor and asset samples are built
 * on those. The story-info and novel editor samples have flat bases of their own but share the
 * same title, cover and tags. States override these bases by spreading, so a change to a shared
 * value shows up on several screens at once.
 */
import { TITLE_UNFIT } from '@/features/create/publishing/novel-editor/novel-publish-gate'
import type { DramaWorkDetail } from '@/features/create/works/work-lists'
import { MEDIA_ORIGIN } from '../../media-places'
import { sampleStory } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * Used by the failed states of the drama detail, editor and asset screens. The editor receives it
 * as message, the other two as statusMessage.
 */
const FAILED = '作品资料读取失败，请检查网络'
/**
 * Deliberately long at 23 characters, so screens that show it whole have to deal with overflow.
 * Samples that need a shorter title slice it.
 */
const TITLE = '旧书店不打烊，以及一封写了三十年还没有寄出的信'
const coverUrl = `${MEDIA_ORIGIN}/stills/rain-cover-1.jpg`
/**
 * The fallback keeps this a string when the sample story has no subtitle, since it fills required
 * text fields below.
 */
const INTRO = sampleStory.subtitle ?? ''

/**
 * One array is shared by the story-info, novel title and drama editor samples, so editing an entry
 * changes the suggestions on all of them.
 */
const suggestions = [
  { text: '不打烊的旧书店', reason: '点出故事发生的地方' },
  { text: '没有寄出的信', reason: '留下一个问题' },
]

/**
 * An unsubmitted private draft: there is no open submission and no published release or version,
 * and the counters are zero. The const assertion keeps values such as 'private_draft' and 'ai' as
 * literals, but it also makes the tags a readonly tuple.
 */
const work = {
  assetId: 'd1',
  title: TITLE,
  summary: INTRO,
  tags: ['都市', '治愈', '书信'],
  coverUrl,
  coverMediaId: null,
  coverSource: 'ai',
  coverCandidateUrl: null,
  coverCandidateMediaId: null,
  draftSequence: 1,
  itemCount: 12,
  visibility: 'private_draft',
  releasePreset: 'public',
  reviewState: 'not-submitted',
  openSubmission: null,
  publishedReleaseId: null,
  publishedVersionId: null,
  releaseMode: null,
  premiereEligibility: null,
  stats: { likeCount: 0, viewCount: 0, playCount: 0 },
} as const

/**
 * Spreading the tags makes a new mutable array from the readonly tuple of the base record. The
 * draft title and description equal the current ones, so this sample shows no pending text edits.
 */
const drama: DramaWorkDetail = {
  ...work,
  kind: 'drama',
  tags: [...work.tags],
  metadataRevision: 1,
  episodeIds: ['e1'],
  description: INTRO,
  draftTitle: TITLE,
  draftDescription: INTRO,
  coverHint: '',
  filingNumber: null,
}
/**
 * The const assertion makes tags readonly again even though they are copied here, which is why the
 * code that uses this release copies them once more.
 */
const release = {
  releaseId: 'r1',
  versionId: 'v1',
  revision: 1,
  preset: 'public',
  title: TITLE,
  intro: INTRO,
  coverUrl,
  coverMediaId: null,
  publishedAt: '2026-12-12T08:00:00Z',
  coverSource: 'ai',
  tags: [...work.tags],
} as const
/**
 * Combines two versions of one work: v1 is online and approved, while the candidate v2 was
 * rejected with a reason. This lets the detail screen show a live release and a failed update at
 * the same time. online and currentApproved are separate copies with their own tag arrays, and
 * firstPublishedAt is taken from the release so the dates agree.
 */
const onlineDrama: DramaWorkDetail = {
  ...drama,
  publication: {
    schemaVersion: 1,
    revision: 1,
    workStatus: 'published',
    firstPublishedAt: release.publishedAt,
    online: { ...release, tags: [...release.tags] },
    currentApproved: { ...release, tags: [...release.tags] },
    candidate: {
      versionId: 'v2',
      submissionId: 's2',
      state: 'rejected',
      reasonCode: null,
      reasonText: '第三集的片尾缺少音乐的授权说明。',
    },
    delistKind: 'none',
    delistReason: null,
    suppressionRevision: 0,
    hasUnsubmittedChanges: false,
    capabilities: {
      canEdit: true,
      canSubmit: true,
      canRestore: false,
      canDelist: true,
      canPremiere: false,
      canPublish: false,
    },
  },
}
/**
 * The unconfirmed state keeps the drama and only turns on publicationPending. The loading and
 * failed states must set drama to null themselves, or the full work would show through.
 */
const detail = {
  drama: onlineDrama,
  statusMessage: null,
  loading: false,
  publishing: false,
  previewBusy: false,
  publicationPending: false,
}

/**
 * step selects the part being previewed: 1 in the cover state, 2 for texts and 3 for audience. The
 * title is cut to its first 16 characters, from 旧 to 年, while the nested drama keeps all 23.
 */
const editor = {
  drama,
  loading: false,
  title: TITLE.slice(0, 16),
  description: INTRO,
  releasePreset: 'public',
  busy: false,
  conflict: false,
  resultUnconfirmed: false,
  message: null,
  reviewLocked: false,
  coverBusy: false,
  coverAwaited: false,
  coverCandidateUrl: null,
  aiSynopsisBusy: false,
  aiSynopsisItems: suggestions,
  saveDisabled: false,
  step: 1,
  navigating: false,
  retryLabel: '',
} as const

/**
 * The title is cut to 14 characters here. reviewState is left out of the base, so the full,
 * rejected and reviewing states each supply it, and the loading and failed states go without one.
 */
const storyInfo = {
  title: TITLE.slice(0, 14),
  intro: INTRO,
  authorName: '林晚',
  tags: work.tags,
  coverUrl,
  coverSource: 'ai',
}

/**
 * Keeps the uncut title on purpose: the full state pairs it with titleUnfit and the TITLE_UNFIT
 * message. The long author name is also reused as the default nickname on the author editing
 * screen.
 */
const novelEditor = {
  title: TITLE,
  authorName: '一个名字特别特别长的人',
  tags: work.tags,
  coverUrl,
  coverSource: 'ai',
  coverCandidateUrl: '',
  candidateBusy: false,
  coverHint: '',
  conflict: false,
  editingLocked: false,
  publishing: false,
  saving: false,
  reviewLocked: false,
  reviewMessage: '',
  generatingCover: false,
  uploadingCover: false,
  hydrating: false,
  hydrateFailed: false,
  releasePreset: 'public',
} as const

/**
 * The full asset state lists this promo twice. The second copy changes assetId to 'p2',
 * draftSequence to 2 and the review status to 'pending', giving two distinct entries in different
 * review states.
 */
const promo = {
  assetId: 'p1',
  draftSequence: 1,
  novelVersionId: 'v1',
  finalCutState: 'confirmed',
  finalCutMediaId: 'm1',
  vodState: 'ready',
  reviewStatus: 'published',
  starringMode: 'self',
} as const
/**
 * Reuses the drama record with kind switched to 'novel'. On its own it is the empty state: the
 * novel is read and the promo list is ready but has no entries. The half-read state changes only
 * promoPhase to 'error', so a missing promo list can be told from an empty one.
 */
const asset = {
  novel: { ...drama, kind: 'novel' },
  statusMessage: null,
  loading: false,
  promos: [],
  promoPhase: 'ready',
} as const

/**
 * The reviewing state of the drama editor overrides two levels: it locks the form with
 * reviewLocked and also copies the drama with reviewState 'pending', so the form and the work
 * agree. The novel editor's reviewing state likewise sets reviewLocked and editingLocked together.
 */
export default {
  StoryInfoEditorScreen: sampleOf(() => import('@/features/create/publishing/story-info/StoryInfoEditorScreen.vue'), {
    route: 'pages/create/story-info-editor',
    states: {
      full: { ...storyInfo, reviewState: 'unsubmitted', titleSuggestions: suggestions },
      rejected: { ...storyInfo, reviewState: 'rejected', reviewReason: '简介里留了联系方式，请删去后重新提交。' },
      reviewing: { ...storyInfo, reviewState: 'reviewing' },
      loading: { ...storyInfo, loading: true },
      failed: { ...storyInfo, loadError: '故事信息暂时不可用' },
    },
  }),
  DelistedStory: sampleOf(() => import('@/features/create/publishing/story-info/DelistedStory.vue'), {
    route: 'pages/create/story-info-editor',
    states: {
      full: {
        story: { title: TITLE, authorName: '林晚', intro: INTRO, tags: [...work.tags], coverUrl },
      },
    },
  }),
  NovelEditorScreen: sampleOf(() => import('@/features/create/publishing/novel-editor/NovelEditorScreen.vue'), {
    route: 'pages/create/novel-editor',
    states: {
      full: { ...novelEditor, publishBlockedMessage: TITLE_UNFIT, titleUnfit: true },
      'new cover': { ...novelEditor, coverCandidateUrl: coverUrl, conflict: true },
      reviewing: { ...novelEditor, reviewLocked: true, editingLocked: true },
      publishing: { ...novelEditor, publishing: true },
      loading: { ...novelEditor, hydrating: true },
      failed: { ...novelEditor, hydrateFailed: true },
    },
  }),
  NovelTitleEditScreen: sampleOf(() => import('@/features/create/publishing/novel-editor/NovelTitleEditScreen.vue'), {
    route: 'pages/create/novel-title-edit',
    states: {
      full: { draft: '没有寄出的信', suggestions, aiGenerating: false, aiError: '' },
      loading: { draft: '没有寄出的信', suggestions: [], aiGenerating: true, aiError: '' },
      failed: { draft: '', suggestions: [], aiGenerating: false, aiError: 'AI 推荐故事名暂时不可用，请稍后重试' },
    },
  }),
  NovelAuthorEditScreen: sampleOf(() => import('@/features/create/publishing/novel-editor/NovelAuthorEditScreen.vue'), {
    route: 'pages/create/novel-author-edit',
    states: { full: { draft: '林晚', defaultNickname: novelEditor.authorName } },
  }),
  DramaPublishDetailScreen: sampleOf(
    () => import('@/features/create/publishing/dramas/detail/DramaPublishDetailScreen.vue'),
    {
      route: 'pages/me/drama-publish-detail',
      shell: { insetTop: 'immersive' },
      states: {
        full: detail,
        unconfirmed: { ...detail, publicationPending: true },
        loading: { ...detail, drama: null, loading: true },
        failed: { ...detail, drama: null, statusMessage: FAILED },
      },
    },
  ),
  DramaPublishEditorScreen: sampleOf(
    () => import('@/features/create/publishing/dramas/editor/DramaPublishEditorScreen.vue'),
    {
      route: 'pages/me/drama-publish-editor',
      states: {
        cover: { ...editor, coverCandidateUrl: coverUrl },
        texts: { ...editor, step: 2 },
        audience: { ...editor, step: 3, resultUnconfirmed: true },
        reviewing: { ...editor, step: 2, reviewLocked: true, drama: { ...drama, reviewState: 'pending' } },
        loading: { ...editor, drama: null, loading: true },
        failed: { ...editor, drama: null, message: FAILED },
      },
    },
  ),
  DramaAssetDetailScreen: sampleOf(
    () => import('@/features/create/publishing/dramas/asset/DramaAssetDetailScreen.vue'),
    {
      route: 'pages/me/drama-asset-detail',
      states: {
        full: { ...asset, promos: [promo, { ...promo, assetId: 'p2', draftSequence: 2, reviewStatus: 'pending' }] },
        'half read': { ...asset, promoPhase: 'error' },
        loading: { ...asset, novel: null, loading: true },
        failed: { ...asset, novel: null, statusMessage: FAILED },
        empty: asset,
      },
    },
  ),
}
