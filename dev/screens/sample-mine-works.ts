/*
 * Holds the lists of a person's own stories, dramas and premieres for the sample screens. Each
 * entry names only what sets its state apart. The `map` after each list fills in the rest from its
 * place, and the entry is spread last so that its own values win. Places also make the ids, so a
 * new entry in the middle shifts the ids, titles and covers of those after it.
 */
import type { WorkPublication } from '@/features/create/works/drama-publication'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import type { WorkItem } from '@/features/create/works/work-item'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import { MEDIA_ORIGIN } from '../media-places'
import { LONG_TITLE } from './sample-works'

// One's own works, once in each state that its card can tell.

const COVERS = ['rain', 'train', 'lanterns', 'snow'].map((name) => `${MEDIA_ORIGIN}/stills/${name}-cover-1.jpg`)
const PUBLISHED_AT = '2026-12-12T12:00:00Z'
const TITLES = ['雨停之前别回头', '末班车开往旧站台', LONG_TITLE, '灯']

/**
 * Titles and covers repeat after four, tags after five. Place 6 gets the third title, the third
 * cover, 18 items and one tag, and place 5 has no tags at all. That way the cards differ in length
 * without being written out.
 */
const workAt = (place: number) => ({
  title: TITLES[place % TITLES.length] ?? '',
  summary: '',
  itemCount: 12 + place,
  visibility: 'public',
  tags: ['都市', '悬疑', '一把红伞和一只猫', '慢热'].slice(0, place % 5),
  releasePreset: 'public' as const,
  coverUrl: COVERS[place % COVERS.length] ?? null,
  coverMediaId: null,
  publishedReleaseId: null,
  publishedVersionId: null,
  publishedAt: null,
  stats: { likeCount: 12_345, viewCount: 0, playCount: 9999 },
})

/**
 * Replaces the three nulls of `workAt` for works that are out.
 */
const online = { publishedReleaseId: 'r1', publishedVersionId: 'v1', publishedAt: PUBLISHED_AT }

/**
 * `satisfies` checks each entry's fields while it is still partial, so a misspelt one fails here.
 * The fifth story has 0 items, where its place would have given it 16.
 */
export const sampleStories: MineStoryItem[] = (
  [
    { ...online, reviewState: 'published' },
    { reviewState: 'unsubmitted', confirmedVersionId: 'v1' },
    { reviewState: 'reviewing' },
    { reviewState: 'rejected', confirmedVersionId: 'v1' },
    { ...online, reviewState: 'published', itemCount: 0 },
    { reviewState: 'published', productionVersionId: null },
  ] satisfies Partial<MineStoryItem>[]
).map((story, place) => ({ ...workAt(place), assetId: `story-${place}`, kind: 'novel', ...story }))

/**
 * Lacks only the preset, which `publishedAs` adds.
 */
const release = {
  releaseId: 'r1',
  versionId: 'v1',
  revision: 1,
  title: null,
  intro: null,
  coverUrl: null,
  coverMediaId: null,
  publishedAt: PUBLISHED_AT,
  coverSource: null,
  tags: [],
}
/**
 * Dramas made by this differ in nothing but the preset of their online release, so what differs
 * between their cards beyond title, cover, tags and item count comes from that. Delisting is the
 * one thing that they allow.
 */
const publishedAs = (preset: string): Partial<WorkItem> => {
  const publication: WorkPublication = {
    schemaVersion: 1,
    revision: 1,
    workStatus: 'published',
    firstPublishedAt: PUBLISHED_AT,
    candidate: null,
    currentApproved: null,
    delistKind: 'none',
    delistReason: null,
    suppressionRevision: 0,
    hasUnsubmittedChanges: false,
    online: { ...release, preset },
    capabilities: {
      canEdit: false,
      canSubmit: false,
      canRestore: false,
      canDelist: true,
      canPremiere: false,
      canPublish: false,
    },
  }
  return { ...online, publication, workStatus: 'published', visualStatus: 'published' }
}
const eligible = { state: 'eligible', eligible: true, hasActivePremiere: false, directPublishScheduled: false } as const
/**
 * The same facts as above with three of them turned. It belongs to the drama below whose release
 * mode is "scheduled".
 */
const locked = { ...eligible, state: 'release_mode_locked', eligible: false, directPublishScheduled: true } as const

/**
 * The defaults describe a drama that was not submitted and has no release mode or eligibility. An
 * entry that leaves out `visualStatus` goes without one, since there is no default for it.
 */
export const sampleDramas: WorkItem[] = (
  [
    publishedAs('public'),
    publishedAs('friends'),
    publishedAs('vip'),
    { visualStatus: 'approved', workStatus: 'draft', premiereEligibility: eligible },
    { visualStatus: 'approved', workStatus: 'draft', premiereEligibility: locked, releaseMode: 'scheduled' },
    { visualStatus: 'pending', workStatus: 'reviewing', reviewState: 'pending' },
    { visualStatus: 'unpublished', workStatus: 'rejected' },
    { visualStatus: 'unpublished', workStatus: 'draft' },
    { workStatus: 'generating' },
    { workStatus: 'unavailable' },
    { reviewState: 'paused', itemCount: 0 },
    { visualStatus: 'removed', workStatus: 'delisted' },
  ] satisfies Partial<WorkItem>[]
).map((drama, place) => ({
  ...workAt(place),
  assetId: `drama-${place}`,
  kind: 'drama',
  coverSource: 'ai',
  draftSequence: 1,
  coverCandidateUrl: null,
  coverCandidateMediaId: null,
  openSubmission: null,
  releaseMode: null,
  premiereEligibility: null,
  reviewState: 'not-submitted',
  ...drama,
}))

/**
 * The defaults add up: 37 of 100 leave 63. Each `dramaId` points to the drama at the same place in
 * the list above, so the two lists hang together by their order. The last entry sets `dramaId` to
 * undefined on purpose: a spread copies that too and wipes out the default. Its title equals its
 * own id, "premiere-6", so it must stay at place 6.
 */
export const samplePremieres: MyPremiereItem[] = (
  [
    { status: 'booking' },
    { status: 'booking', threshold: 0, deadlineAt: '' },
    { status: 'scheduled', watchReserveCount: 12_480 },
    { status: 'live' },
    { status: 'cancelled', cancelReason: 'assist_threshold_unmet' },
    { status: 'cancelled' },
    { status: 'ended', dramaId: undefined, dramaTitle: 'premiere-6' },
  ] satisfies Partial<MyPremiereItem>[]
).map((premiere, place) => ({
  id: `premiere-${place}`,
  dramaId: `drama-${place}`,
  dramaTitle: TITLES[place % TITLES.length] ?? '',
  slotLabel: '2026-12-31 20:00',
  deadlineAt: '2026-12-28 20:00',
  assistCount: 37,
  threshold: 100,
  remain: 63,
  cancelReason: null,
  watchReserveCount: null,
  ...premiere,
}))
