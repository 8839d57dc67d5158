import type { ReleaseSummary, WorkPublication } from '@/features/create/works/drama-publication'
import type { ReleasePreset } from '@/features/create/publishing/release-presets'
import { stillAddress } from '../../catalogue/cards'
import type { Drama } from '../../catalogue/work'
import type { Cover } from '../stories/manuscript'

/** A version as it was handed in. */
interface Candidate {
  submissionId: string
  version: ReleaseSummary
  state: 'queued' | 'approved' | 'rejected'
  reason: string | null
  decidedAtMs: number
}

/** A drama in its author's hands, from the last cut until long after it was published. */
export interface FinishedDrama {
  assetId: string
  ownerId: string
  /** What is watched, and what it is called once others may see it. */
  work: Drama
  title: string
  intro: string
  tags: string[]
  cover: Cover | null
  /** A cover that waits for its author's yes. */
  coverCandidate: Cover | null
  releasePreset: ReleasePreset
  /** Grows with its details: title, synopsis, cover. */
  metadataRevision: number
  draftSequence: number
  /** Grows with each change that the public can see. */
  revision: number
  suppressionRevision: number
  candidate: Candidate | null
  approved: ReleaseSummary | null
  isOnline: boolean
  firstPublishedAt: string | null
  /** When it goes online, once its author has decided. */
  publishAtMs: number | null
  delisting: { kind: 'author' | 'platform'; reason: string | null } | null
  homePreviewBinding: { episodeId: string; state: 'active'; revision: number } | null
  /** From before dramas told how far they have come. */
  isEarly?: true
}

type WorkStatus = WorkPublication['workStatus']

export const dramaAssetIdOf = ({ releaseId }: Drama): string => `${releaseId}-asset`

export function newFinishedDrama(work: Drama, ownerId: string, facts: Partial<FinishedDrama> = {}): FinishedDrama {
  return {
    assetId: dramaAssetIdOf(work),
    ownerId,
    work,
    title: work.title,
    intro: work.subtitle,
    tags: work.tags,
    cover: { mediaId: work.cover, url: stillAddress(work.cover), source: 'upload' },
    coverCandidate: null,
    releasePreset: 'public',
    draftSequence: 1,
    metadataRevision: 1,
    revision: 1,
    suppressionRevision: 0,
    candidate: null,
    approved: null,
    isOnline: false,
    firstPublishedAt: null,
    publishAtMs: null,
    delisting: null,
    homePreviewBinding: null,
    ...facts,
  }
}

/** The draft as it would be published now. */
export function versionOf(drama: FinishedDrama, number: number): ReleaseSummary {
  const { work, title, intro, cover, tags, releasePreset, firstPublishedAt } = drama
  return {
    releaseId: work.releaseId,
    versionId: `${work.releaseId}-v${number}`,
    revision: number,
    preset: releasePreset,
    title,
    intro,
    tags,
    publishedAt: firstPublishedAt,
    coverUrl: cover?.url ?? null,
    coverMediaId: cover?.mediaId ?? null,
    coverSource: cover?.source ?? null,
  }
}

/** Lets happen what was due by now: a review ends, and a drama goes online. */
export function settleDrama(drama: FinishedDrama, nowMs = Date.now()): FinishedDrama {
  const { candidate, publishAtMs } = drama
  if (candidate?.state === 'queued' && candidate.decidedAtMs <= nowMs) decide(drama, candidate)
  if (publishAtMs !== null && publishAtMs <= nowMs) goOnline(drama, publishAtMs)
  return drama
}

function decide(drama: FinishedDrama, candidate: Candidate): void {
  const isRefused = candidate.version.title?.includes('不通过')
  candidate.state = isRefused ? 'rejected' : 'approved'
  if (isRefused) candidate.reason = '视频名和内容不符，请修改后重新提交'
  else drama.approved = candidate.version
  drama.revision += 1
}

export function goOnline(drama: FinishedDrama, atMs: number): void {
  drama.publishAtMs = null
  drama.firstPublishedAt ??= new Date(atMs).toISOString()
  if (drama.approved) drama.approved = { ...drama.approved, publishedAt: drama.firstPublishedAt }
  drama.isOnline = true
  drama.delisting = null
  drama.revision += 1
}

export function statusOf({ isOnline, delisting, publishAtMs, candidate, approved }: FinishedDrama): WorkStatus {
  if (isOnline) return 'published'
  if (delisting) return 'delisted'
  if (publishAtMs !== null) return 'scheduled'
  if (candidate?.state === 'queued') return 'reviewing'
  if (candidate?.state === 'rejected') return 'rejected'
  return approved ? 'approved' : 'draft'
}

export const isInReview = ({ candidate }: FinishedDrama): boolean => candidate?.state === 'queued'

/** Something was changed since the last version was handed in. */
function hasNews(drama: FinishedDrama): boolean {
  const last = drama.candidate?.version ?? drama.approved
  if (!last) return true
  return drama.title !== last.title || drama.intro !== last.intro || drama.cover?.mediaId !== last.coverMediaId
}

export function capabilitiesOf(drama: FinishedDrama): WorkPublication['capabilities'] {
  const status = statusOf(drama)
  const isOpen = !isInReview(drama) && drama.delisting?.kind !== 'platform'
  const canEdit = isOpen && status !== 'approved' && status !== 'scheduled'
  const wasPublished = drama.isOnline || drama.delisting !== null
  return {
    canEdit,
    canSubmit: canEdit && (!wasPublished || hasNews(drama)),
    canRestore: isOpen && drama.delisting?.kind === 'author' && drama.approved !== null,
    canDelist: drama.isOnline,
    canPremiere: status === 'approved',
    canPublish: status === 'approved',
  }
}

export function describePublication(drama: FinishedDrama): WorkPublication {
  const { candidate, approved, delisting, revision, suppressionRevision, firstPublishedAt, isOnline } = drama
  return {
    schemaVersion: 1,
    revision,
    workStatus: statusOf(drama),
    firstPublishedAt,
    online: isOnline ? approved : null,
    currentApproved: approved,
    candidate: candidate && {
      versionId: candidate.version.versionId,
      submissionId: candidate.submissionId,
      state: candidate.state,
      reasonCode: candidate.reason && 'content_mismatch',
      reasonText: candidate.reason,
    },
    delistKind: delisting?.kind ?? 'none',
    delistReason: delisting?.reason ?? null,
    suppressionRevision,
    hasUnsubmittedChanges: (isOnline || delisting !== null) && hasNews(drama),
    capabilities: capabilitiesOf(drama),
  }
}

/** Apps read it only for dramas that don't tell by themselves what of them is online. */
export function describeDramaRelease({ assetId, approved, isOnline, firstPublishedAt }: FinishedDrama) {
  if (!approved || !firstPublishedAt) return null
  const { releaseId, versionId } = approved
  const lifecycle = isOnline ? 'published' : 'delisted'
  return { releaseId, versionId, assetId, lifecycle, publishedAt: firstPublishedAt, createdAt: firstPublishedAt }
}
