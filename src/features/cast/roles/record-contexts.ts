/*
 * Turns an invitation into what the pages for pending, returned and closed roles show. Each
 * builder first asks the record view whether the invitation still belongs on its page and gives
 * null if not, which tells the caller that the record has moved on. The work and role texts come
 * from one shared helper.
 */
import type { Fact } from '@/components/card/FactList.vue'
import { castRoleDisplayName, formatCastDateTime, toCastRecordView, toCastRoleRow } from '../labels'
import { hasConfirmedCastAuthorization, type CastInvitationSummary } from '../records'

export interface CastRecordWork {
  workTitle: string
  coverUrl: string | null
  workReferenceLabel: string | null
  roleName: string
}

export interface PendingRecord extends CastRecordWork {
  note: string
  materialStatus: string
  authorizationStatus: string
}
export interface ReuploadRecord extends CastRecordWork {
  reviewedAt: string
  feedback: Fact[]
}
export interface RejectedRecord extends CastRecordWork {
  handledAt: string
  reason: string
  status: string
  note: string
}

const workOf = (record: CastInvitationSummary): CastRecordWork => ({
  workTitle: record.workTitle || '参演作品',
  coverUrl: record.coverUrl,
  workReferenceLabel: record.workReferenceLabel,
  roleName: castRoleDisplayName(record),
})

/**
 * Depends on the view's read-only detail, not on its state as the two other builders do.
 */
export function pendingRecordOf(record: CastInvitationSummary): PendingRecord | null {
  if (toCastRecordView(record).readOnlyDetail !== 'pending') return null
  return {
    ...workOf(record),
    note: '资料已提交，等待作者审核。',
    materialStatus: record.mediaId ? '已提交' : '暂未提供',
    authorizationStatus: hasConfirmedCastAuthorization(record) ? '已确认' : '暂未提供',
  }
}

/**
 * Only null or undefined get a substitute here: revision 0 is shown as "0", and an empty reason
 * stays empty.
 */
export function reuploadRecordOf(record: CastInvitationSummary): ReuploadRecord | null {
  if (toCastRecordView(record).state !== 'reupload_requested') return null
  const { reviewReason, materialRevision, reviewedAt } = record
  return {
    ...workOf(record),
    reviewedAt: formatCastDateTime(reviewedAt),
    feedback: [
      { label: '重传原因', value: reviewReason ?? '作者暂未提供具体原因。' },
      { label: '素材版本', value: String(materialRevision ?? '暂未提供') },
    ],
  }
}

/**
 * The view's "declined" covers two cases: the invitee has rejected the invitation, or the author
 * has turned the material down. Without a review time, the time of the invitee's response is shown
 * instead.
 */
export function rejectedRecordOf(record: CastInvitationSummary): RejectedRecord | null {
  if (toCastRecordView(record).state !== 'declined') return null
  const { status, meta } = toCastRoleRow(record)
  return {
    ...workOf(record),
    handledAt: formatCastDateTime(record.reviewedAt ?? record.respondedAt),
    reason: record.reviewReason ?? '暂未提供处理原因。',
    status,
    note: meta,
  }
}
