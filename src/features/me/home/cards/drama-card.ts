/*
 * Turns a work into what its card says: a status, a label over the cover, three flags and at most
 * one action. describeDramaCard settles removal first and publication second, and the rest follows
 * from these two. A published work shows who can see it and offers the hot button, an unpublished
 * one shows how far it has come and offers its next step. A removed work gets no action at all.
 */
import { publishScopeLabel, resolveReleasePreset } from '@/features/create/publishing/release-presets'
import { isPublicationInFlight, workPublishState, type WorkItem } from '@/features/create/works/work-item'
import { workStatusPolicy } from '@/features/create/works/work-status-policy'

export interface DramaAction {
  label: '我要上热门' | '正式发布' | '提交审核' | '查看信息'
  leadsTo: 'hot' | 'detail'
  disabled?: boolean
}

/** How a video stands, as its card in the me tab tells it. */
export interface DramaStanding {
  status: string
  /** Over its cover: who can see it, or what is missing. */
  scope: string
  isRemoved: boolean
  isPublished: boolean
  isWatchable: boolean
  /** Missing when there is nothing to be done any more. */
  action?: DramaAction
}

const PRESET_SCOPES = { public: '公开', friends: '好友可见', private: '隐私', other: '范围待确认' }

export function describeDramaCard(work: WorkItem): DramaStanding {
  const isRemoved = work.visualStatus === 'removed' || work.workStatus === 'delisted'
  const isPublished = !isRemoved && isOnline(work)
  // Published and watchable can differ: with workStatus 'published' and a blank release id, the
  // card reads 已发布 but its hot button stays disabled.
  const isWatchable = isPublished && Boolean(work.publishedReleaseId?.trim())
  const status = isRemoved ? '已下架' : isPublished ? '已发布' : statusOfUnpublished(work)
  // Approved but not online: the cover reads 待发布 while the status reads 审核通过.
  const isWaiting = !isRemoved && isApproved(work)
  return {
    status,
    isRemoved,
    isPublished,
    isWatchable,
    scope: isPublished ? scopeOf(work) : isWaiting ? '待发布' : status,
    ...(!isRemoved && { action: isPublished ? hotAction(work, isWatchable) : nextAction(work) }),
  }
}

function isOnline({ workStatus, visualStatus, publishedReleaseId }: WorkItem): boolean {
  // A given workStatus decides alone. The release id counts only where there is none.
  if (workStatus) return workStatus === 'published'
  return visualStatus === 'published' || Boolean(publishedReleaseId?.trim())
}

const isApproved = (work: WorkItem): boolean =>
  workPublishState(work).state === 'approved' || work.visualStatus === 'approved'

function statusOfUnpublished(work: WorkItem): string {
  // Approval goes first, so it wins over whatever label workStatus has.
  if (isApproved(work)) return '审核通过'
  if (work.workStatus) return workStatusPolicy(work.workStatus).label
  if (work.visualStatus === 'pending' || isPublicationInFlight(work)) return '审核中'
  return work.reviewState === 'not-submitted' ? '未发布' : '状态待确认'
}

function scopeOf(work: WorkItem): string {
  const online = work.publication?.online
  return online ? publishScopeLabel(online.preset) : PRESET_SCOPES[resolveReleasePreset(work)]
}

function hotAction(work: WorkItem, isWatchable: boolean): DramaAction {
  // A publication with nothing online leaves the preset undefined, which disables the button. The
  // work's own preset counts only without a publication.
  const preset = work.publication ? work.publication.online?.preset : resolveReleasePreset(work)
  return { label: '我要上热门', leadsTo: 'hot', disabled: !isWatchable || preset !== 'public' }
}

function nextAction(work: WorkItem): DramaAction {
  const isInFlight = isPublicationInFlight(work)
  const { state } = workPublishState(work)
  if (isInFlight || state === 'approved') return { label: '正式发布', leadsTo: 'detail', disabled: isInFlight }
  // Nobody is asked to submit once more what has been approved, or goes online by itself.
  const isSettled = state === 'scheduled' || isApproved(work)
  // A work that is 'not-submitted' but 'scheduled' therefore gets 查看信息.
  const canSubmit = work.reviewState === 'not-submitted' && !isSettled
  return { label: canSubmit ? '提交审核' : '查看信息', leadsTo: 'detail' }
}
