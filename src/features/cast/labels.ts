/*
 * Turns a cast invitation into what its receiver sees: a read-only record view and a row for a
 * list of roles. standingOf reduces the invitation's state, the review and the material to one
 * standing; toCastRecordView adds the message for a missing step, and toCastRoleRow builds on that
 * view to choose status, caption and button label. A step still to be taken is only named here,
 * with a pointer to the invitation link.
 */
import { formatLocalTime } from '@/lib/date-time'
import type { CastInvitationSummary } from './records'

const UNNAMED_ROLE = '参演角色'

/**
 * One Chinese character anywhere is enough to count as a name: 外婆 is shown as it is, role-7
 * becomes 参演角色.
 */
export const castRoleDisplayName = ({ roleId }: { roleId: string }): string =>
  /[\u3400-\u9fff]/.test(roleId) ? roleId : UNNAMED_ROLE

/** Local time as "2026-03-05 09:07". */
export const formatCastDateTime = (instant: string | null | undefined): string =>
  formatLocalTime(instant ?? '') ?? '暂未提供'

/** The page that explains a record without changing it. */
export type CastDetailPage = 'pending' | 'reupload' | 'rejected' | 'confirmed'
type MissingStep = 'accept' | 'upload' | 'reupload'

/** How an invitation stands for the one who received it. */
export interface CastRecordView extends Pick<
  CastInvitationSummary,
  'reviewReason' | 'reviewedAt' | 'materialRevision'
> {
  /**
   * Merges the invitation's own state with the author's review. pending stands for an unanswered
   * invitation as well as for material under review; readOnlyDetail tells them apart.
   */
  state: 'pending' | 'accepted' | 'declined' | 'reupload_requested' | 'unknown'
  action: null
  /** What the invitee has to do next, which only the link of the invitation allows. */
  unavailableAction: MissingStep | null
  unavailableMessage: string | null
  readOnlyDetail: CastDetailPage | null
}

type Standing = Pick<CastRecordView, 'state' | 'unavailableAction' | 'readOnlyDetail'>
const standing = (
  state: CastRecordView['state'],
  readOnlyDetail: CastDetailPage | null = null,
  unavailableAction: MissingStep | null = null,
): Standing => ({ state, readOnlyDetail, unavailableAction })

/**
 * The invitation's own state is settled first, so the review counts only once it is accepted.
 * Material is looked at last: an accepted review with mediaId null is still confirmed and asks for
 * no upload.
 */
function standingOf({ state, creatorReviewState, mediaId }: CastInvitationSummary): Standing {
  if (state === 'pending') return standing('pending', null, 'accept')
  if (state === 'declined' || state === 'rejected') return standing('declined', 'rejected')
  if (state !== 'accepted') return standing('unknown')
  if (creatorReviewState === 'reupload_requested') return standing('reupload_requested', 'reupload', 'reupload')
  if (creatorReviewState === 'declined') return standing('declined', 'rejected')
  if (creatorReviewState === 'accepted') return standing('accepted', 'confirmed')
  if (creatorReviewState === 'unknown') return standing('unknown')
  // Review states not named above, pending among them, end here. Without a mediaId the upload is
  // still to come.
  return mediaId ? standing('pending', 'pending') : standing('accepted', null, 'upload')
}

const STEP_NAMES: Record<MissingStep, string> = { accept: '接受邀请', upload: '上传资料', reupload: '重传资料' }

export function toCastRecordView(invitation: CastInvitationSummary): CastRecordView {
  const view = standingOf(invitation)
  const { reviewReason, reviewedAt, materialRevision } = invitation
  const step = view.unavailableAction
  // Stays null when no step is missing, as && passes the null on.
  const unavailableMessage = step && `${STEP_NAMES[step]}需要受控邀请链接授权；当前记录仅供查看。`
  return { ...view, action: null, unavailableMessage, reviewReason, reviewedAt, materialRevision }
}

export interface CastRoleRow {
  id: string
  /**
   * First character of the display name, taken by code point so that a surrogate pair isn't cut in
   * half.
   */
  avatar: string
  title: string
  caption: string
  status: string
  meta: string
  detail: CastDetailPage | null
  actionLabel: string
  unavailableMessage?: string
}

/**
 * The order matters. The raw state comes first because a refused invitation and a failed review
 * share the view state declined. The missing upload comes before accepted, which is its view state
 * too; the other way round it would read 资料已通过.
 */
function statusOf({ state }: CastInvitationSummary, view: CastRecordView): [status: string, meta: string] {
  if (state === 'pending') return ['新邀请', '请从邀请消息查看并接受邀请']
  if (state === 'declined' || state === 'rejected') return ['已婉拒', '你已婉拒参演该角色']
  if (view.state === 'reupload_requested') return ['需重传', '作者要求补充参演资料']
  if (view.state === 'declined') return ['未通过审核', '参演资料未通过作者审核']
  if (view.readOnlyDetail === 'pending') return ['待审核', '资料已提交，等待作者审核']
  if (view.unavailableAction === 'upload') return ['待提交资料', '已接受邀请，资料还没提交']
  if (view.state === 'accepted') return ['资料已通过', '作者已审核通过，视频状态暂未提供']
  // The view calls expired and revoked both unknown, so the raw state has to name them. Another
  // state, such as exhausted, falls through to 状态待确认.
  if (state === 'expired') return ['已过期', '该参演邀请已过期']
  if (state === 'revoked') return ['已撤销', '该参演邀请已撤销']
  return ['状态待确认', '暂时无法确认该角色的参演状态']
}

function actionLabelOf(detail: CastDetailPage | null): string {
  if (detail === 'reupload') return '说明'
  return detail === 'rejected' ? '原因' : '详情'
}

export function toCastRoleRow(invitation: CastInvitationSummary): CastRoleRow {
  const view = toCastRecordView(invitation)
  const [status, meta] = statusOf(invitation, view)
  const roleName = castRoleDisplayName(invitation)
  const { invitationId, workReferenceLabel, workTitle } = invitation
  return {
    id: invitationId,
    avatar: Array.from(roleName)[0] ?? '角',
    title: `${roleName} · ${status}`,
    status,
    meta,
    caption: workReferenceLabel ? `${workReferenceLabel} · ${workTitle || '参演作品'}` : '作品信息暂未提供',
    detail: view.readOnlyDetail,
    actionLabel: actionLabelOf(view.readOnlyDetail),
    ...(view.unavailableAction && { unavailableMessage: '请从邀请消息中的链接继续操作。' }),
  }
}
