/*
 * Derives a complete drama record from a single key, so the parts of a sample cannot contradict
 * each other. `sampleDramaOf` builds one release summary, hands it to `publicationOf`, and maps
 * the finished publication to the status fields shown on the work. Small predicates sort the keys
 * into unpublished, delisted and in review, and the builders share them. A new key therefore has
 * to be placed in these groups first, or it counts as published and online.
 */
import type { ReleaseSummary, WorkPublication } from '@/features/create/works/drama-publication'
import { mapPublicationStatus } from '@/features/create/works/work-item'
import type { DramaWorkDetail } from '@/features/create/works/work-lists'
import { isOneOf } from '@/lib/text-values'

/** Everything that can become of a published drama. */
export const DRAMA_CASES = [
  { key: 'public', label: '已发布·公开' },
  { key: 'anonymous', label: '已发布·匿名' },
  { key: 'private', label: '已发布·隐私' },
  { key: 'draft', label: '待发布' },
  { key: 'reviewing', label: '审核中' },
  { key: 'delisted', label: '已下架' },
  { key: 'updating', label: '修改审核中' },
  { key: 'rejected', label: '修改未通过' },
  { key: 'restore', label: '已通过·待恢复' },
  { key: 'platform', label: '平台下架' },
  { key: 'approved', label: '首次审核通过' },
] as const
/**
 * Taken from the list, so a key added there is part of the type at once.
 */
export type DramaCase = (typeof DRAMA_CASES)[number]['key']

const PUBLISHED_AT = '2026-11-05T00:00:00Z'
const INTRO = '这是仅用于查验本人视频详情的样例介绍，不会提交真实审核。'

/**
 * A type guard and not a plain boolean, because `workStatusOf` returns the narrowed key itself as
 * the status.
 */
const isUnpublished = (chosen: DramaCase): chosen is 'draft' | 'reviewing' | 'approved' =>
  chosen === 'draft' || chosen === 'reviewing' || chosen === 'approved'
const isDelisted = (chosen: DramaCase): boolean => isOneOf(chosen, 'delisted', 'restore', 'platform')
/**
 * The two differ in what the public sees: `reviewing` has nothing online yet, while `updating`
 * keeps its earlier release online.
 */
const isInReview = (chosen: DramaCase): boolean => isOneOf(chosen, 'reviewing', 'updating')

/**
 * The mapped status is spread in last, so it wins over a field of the same name above it. The
 * cover and tags come from the same summary as the publication, so work and release agree.
 */
export function sampleDramaOf(chosen: DramaCase): DramaWorkDetail {
  const version = versionOf(chosen)
  const publication = publicationOf(chosen, version)
  return {
    assetId: 'preview-owned-video',
    kind: 'drama',
    title: isUnpublished(chosen) ? '待发布视频 · 状态预览' : '尚未公开的修改资料',
    summary: INTRO,
    description: INTRO,
    draftTitle: '',
    draftDescription: '',
    tags: version.tags,
    draftSequence: 2,
    metadataRevision: 3,
    itemCount: 1,
    episodeIds: ['preview-episode'],
    visibility: 'public_candidate',
    releasePreset: 'public',
    reviewState: isInReview(chosen) ? 'pending' : 'not-submitted',
    openSubmission: null,
    coverUrl: version.coverUrl,
    coverMediaId: null,
    coverSource: '',
    coverCandidateUrl: null,
    coverCandidateMediaId: null,
    coverHint: '',
    filingNumber: null,
    releaseMode: isUnpublished(chosen) ? null : 'scheduled',
    premiereEligibility: null,
    stats: { likeCount: 0, viewCount: 0, playCount: 0 },
    publication,
    ...mapPublicationStatus(publication),
  }
}

/**
 * Only `anonymous` and `private` double as release presets; the other keys are public. `restore`
 * has no publication time although the work was published before, since its approved version is
 * not out yet.
 */
const versionOf = (chosen: DramaCase): ReleaseSummary => ({
  releaseId: 'preview-release',
  versionId: 'preview-version',
  revision: 3,
  preset: isOneOf(chosen, 'anonymous', 'private') ? chosen : 'public',
  title: '我的视频 · 状态预览',
  intro: INTRO,
  coverUrl: '/static/mine-ui/default-cover.png',
  coverMediaId: null,
  coverSource: null,
  tags: ['真实故事改编'],
  publishedAt: isUnpublished(chosen) || chosen === 'restore' ? null : PUBLISHED_AT,
})

/**
 * For `restore`, `online` is null, `currentApproved` holds the version, the candidate is approved,
 * and restoring is the only capability besides editing. For `rejected`, the version stays online
 * while the candidate carries the refusal, so editing, submitting and delisting are all open.
 */
function publicationOf(chosen: DramaCase, version: ReleaseSummary): WorkPublication {
  const isOffline = isUnpublished(chosen) || isDelisted(chosen)
  return {
    schemaVersion: 1,
    revision: 5,
    workStatus: workStatusOf(chosen),
    firstPublishedAt: isUnpublished(chosen) ? null : PUBLISHED_AT,
    online: isOffline ? null : version,
    currentApproved: isOneOf(chosen, 'draft', 'reviewing') ? null : version,
    candidate: candidateOf(chosen),
    ...delistingOf(chosen),
    hasUnsubmittedChanges: chosen === 'rejected',
    capabilities: {
      canEdit: !isInReview(chosen) && !isOneOf(chosen, 'platform', 'approved'),
      canSubmit: isOneOf(chosen, 'delisted', 'rejected', 'draft'),
      canRestore: chosen === 'restore',
      canDelist: !isOffline,
      canPremiere: chosen === 'approved',
      canPublish: chosen === 'approved',
    },
  }
}

/**
 * Delisting is tested first, and what is neither delisted nor unpublished is `published`. That
 * includes `updating` and `rejected`, whose changes do not touch the release that is online.
 */
function workStatusOf(chosen: DramaCase): WorkPublication['workStatus'] {
  if (isDelisted(chosen)) return 'delisted'
  return isUnpublished(chosen) ? chosen : 'published'
}

/**
 * A candidate is a version that was sent in. `draft` has sent none, and `approved` has none left
 * either, because its version already stands in `currentApproved`.
 */
function candidateOf(chosen: DramaCase): WorkPublication['candidate'] {
  const sent = { versionId: 'preview-update', submissionId: 'preview-submission', reasonCode: null, reasonText: null }
  if (isInReview(chosen)) return { ...sent, state: 'queued' }
  if (chosen === 'restore') return { ...sent, state: 'approved' }
  if (chosen !== 'rejected') return null
  return { ...sent, state: 'rejected', reasonText: '请修改不符合要求的资料后再次提交。' }
}

/**
 * The three fields change together: no delisting means kind `none`, no reason and revision 0,
 * while both kinds of delisting have a reason and revision 1.
 */
function delistingOf(chosen: DramaCase): Pick<WorkPublication, 'delistKind' | 'delistReason' | 'suppressionRevision'> {
  if (!isDelisted(chosen)) return { delistKind: 'none', delistReason: null, suppressionRevision: 0 }
  return chosen === 'platform'
    ? { delistKind: 'platform', delistReason: '请按平台处置说明处理。', suppressionRevision: 1 }
    : { delistKind: 'author', delistReason: '作者主动下架', suppressionRevision: 1 }
}
