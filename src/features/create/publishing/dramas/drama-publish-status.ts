/*
 * Turns a drama into the labels, tone and permissions that its owner's pages show. When the drama
 * carries a publication, permissions to change it are taken over from the server's capabilities,
 * and only sharing and watching are worked out here. Otherwise everything is derived from the
 * work's older fields, with restoring, delisting and sharing ruled out. The functions are pure, so
 * a status is only as fresh as the drama passed in.
 */
import type { WorkStatusTone } from '@/lib/work-status'
import type { WorkPublication } from '../../works/drama-publication'
import { hasPublicationHistory, isPublicationInFlight, workPublishState, type WorkItem } from '../../works/work-item'
import type { DramaWorkDetail } from '../../works/work-lists'
import { publishScopeLabel } from '../release-presets'

/** Where a drama stands, and what its owner may do with it now. */
export interface DramaPublishStatus {
  label: string
  /** With who can see it, when it is online. */
  statusLabel: string
  /** What becomes of a change to a drama that was published before; "" when there is none. */
  updateLabel: string
  /** Why it was taken down, or refused. */
  reasonText: string | null
  statusTone: Extract<WorkStatusTone, 'success' | 'warning' | 'danger'>
  canEdit: boolean
  canPublish: boolean
  canPremiere: boolean
  canRestore: boolean
  canDelist: boolean
  canShare: boolean
  canWatch: boolean
}

/**
 * The satisfies clause makes a work status without a row here a type error, so the lookup in
 * statusOfPublication can't miss.
 */
const LABELS = {
  draft: ['待发布', 'warning'],
  reviewing: ['审核中', 'warning'],
  rejected: ['审核未通过', 'danger'],
  approved: ['审核通过', 'success'],
  scheduled: ['已设置发布', 'warning'],
  published: ['已发布', 'success'],
  delisted: ['已下架', 'danger'],
} as const satisfies Record<WorkPublication['workStatus'], [string, DramaPublishStatus['statusTone']]>

export const dramaPublishStatus = (drama: DramaWorkDetail): DramaPublishStatus =>
  drama.publication ? statusOfPublication(drama, drama.publication) : statusOfWork(drama)

function statusOfPublication(drama: DramaWorkDetail, publication: WorkPublication): DramaPublishStatus {
  const { workStatus, online, candidate, delistReason, capabilities } = publication
  const { canEdit, canPublish, canPremiere, canRestore, canDelist } = capabilities
  const [label, statusTone] = LABELS[workStatus]
  // An empty delist reason falls through to the candidate's, which counts only while it is
  // rejected. Sharing needs an online version with the preset "public" or "anonymous"; an
  // "unlisted" one can be watched but not shared.
  return {
    label,
    statusTone,
    updateLabel: updateLabelOf(drama, publication),
    statusLabel: online ? `${label} · ${publishScopeLabel(online.preset)}` : label,
    reasonText: delistReason || (candidate?.state === 'rejected' ? candidate.reasonText : null),
    canEdit,
    canPublish,
    canPremiere,
    canRestore,
    canDelist,
    canShare: online?.preset === 'public' || online?.preset === 'anonymous',
    canWatch: drama.episodeIds.length > 0 || online !== null,
  }
}

function updateLabelOf(drama: DramaWorkDetail, publication: WorkPublication): string {
  const { candidate, currentApproved, capabilities, hasUnsubmittedChanges } = publication
  const wasPublished = hasPublicationHistory(drama)
  // Before a first publication a candidate is no change to something published. Its state is
  // dropped here, and the status label alone tells of the review.
  const state = wasPublished ? candidate?.state : undefined
  if (state === 'queued' || state === 'claimed') return '修改审核中'
  if (state === 'rejected') return '修改未通过'
  // The order matters: a queued, claimed or rejected change is named before the chance to restore,
  // and that chance before an approved change.
  if (capabilities.canRestore) return '修改已通过，待重新发布'
  // An approved candidate is waiting only while it differs from the current approved version. With
  // candidate "v2" and another version approved the update is awaited; once both ids agree this
  // line no longer applies.
  if (state === 'approved' && candidate?.versionId !== currentApproved?.versionId) return '修改已通过，等待更新'
  return wasPublished && hasUnsubmittedChanges ? '有未提交修改' : ''
}

/** Older dramas don't tell of their publication; it is worked out from what else is known of them. */
function statusOfWork(drama: DramaWorkDetail): DramaPublishStatus {
  const isRemoved = drama.visualStatus === 'removed' || drama.workStatus === 'delisted'
  const isInReview = isPublicationInFlight(drama)
  // A release id of blanks counts as none, and a removed drama is not published even if its id
  // remains.
  const isPublished = !isRemoved && Boolean(drama.publishedReleaseId?.trim())
  const { state, directPublish, premiere } = workPublishState(drama)
  // Each permission below needs this first, so a removed drama or one in review can't be edited,
  // published or premiered, whatever its other fields say.
  const isOpen = !isRemoved && !isInReview
  // The first fact that holds gives the label: a published drama with a review in flight reads
  // "审核中", not "已发布".
  const label = isRemoved ? '已下架' : isInReview ? '审核中' : isPublished ? '已发布' : labelOfWork(drama, state)
  const isGood = isPublished || state === 'approved'
  return {
    label,
    statusLabel: label,
    updateLabel: '',
    reasonText: null,
    statusTone: isGood ? 'success' : isRemoved ? 'danger' : 'warning',
    canEdit: isOpen && drama.reviewState === 'not-submitted' && !['approved', 'published', 'scheduled'].includes(state),
    canPublish: isOpen && directPublish === 'enabled',
    canPremiere: isOpen && premiere === 'enabled',
    canRestore: false,
    canDelist: false,
    canShare: false,
    canWatch: drama.episodeIds.length > 0 || isPublished,
  }
}

/**
 * Reached only when the drama is neither removed, in review nor published. A scheduled state
 * without the release mode "scheduled" is taken for a premiere.
 */
function labelOfWork({ releaseMode, reviewState }: WorkItem, state: string): string {
  if (state === 'approved') return '审核通过'
  if (state === 'scheduled') return releaseMode === 'scheduled' ? '定时发布' : '首映礼已排期'
  return reviewState === 'not-submitted' ? '待发布' : '状态待确认'
}

/**
 * A count of 12 gives "12集"; zero is taken as not known yet, not as an empty drama.
 */
export const episodeCountLabel = ({ itemCount }: Pick<WorkItem, 'itemCount'>): string =>
  itemCount > 0 ? `${itemCount}集` : '集数待确认'
