/*
 * Turns a list of invitations into the rows, counts and captions of the role management page. The
 * same invitation reads differently by direction: authors see the role's name, the review state
 * and a way to the review, while invitees see their own answer and a way to the detail or the
 * invitation. A row carries its destination as a string, which readActionTarget later takes apart
 * into a path and a query.
 */
import { castRoleDisplayName } from '../labels'
import type { CastInvitationState, CastInvitationSummary } from '../records'

export type RoleActionKind = 'cast-confirmed-detail' | 'cast-accept' | 'cast-review' | 'role-invite'

export interface RoleRow {
  roleId: string
  title: string
  statusLabel: string
  statusKind: 'success' | 'warning' | 'neutral'
  caption: string
  actionLabel: string | null
  /** A kind, then the ids of the invitation and its video, joined with colons. */
  actionTarget: string | null
}

export interface RoleVersionsContext {
  workTitle: string
  caption: string
  stats: readonly { value: string; label: string }[]
  roles: readonly RoleRow[]
}

export const MISSING_ROLES: RoleVersionsContext = {
  workTitle: '全部作品',
  caption: '参演邀请与素材授权记录',
  stats: [],
  roles: [],
}

export const UNREAD_ROLES: RoleVersionsContext = {
  workTitle: '角色管理',
  caption: '服务端参演邀请与授权记录',
  stats: [],
  roles: [],
}

type Status = Pick<RoleRow, 'statusLabel' | 'statusKind'>
/**
 * Partial on purpose: a state without an entry, such as "rejected", gets the neutral "已拒绝" from
 * statusOf.
 */
const STATUSES: Partial<Record<CastInvitationState, Status>> = {
  accepted: { statusLabel: '已接受邀请', statusKind: 'success' },
  pending: { statusLabel: '待处理', statusKind: 'warning' },
}

function statusOf({ state, creatorReviewState }: CastInvitationSummary): Status {
  const status = STATUSES[state] ?? { statusLabel: '已拒绝', statusKind: 'neutral' }
  // The author's approval replaces only the label; the kind still follows the invitee's answer, so
  // an accepted invitation stays "success".
  return creatorReviewState === 'accepted' ? { ...status, statusLabel: '作者已通过' } : status
}

/** Authors look for those who wait for them. */
function statusForAuthor(invitation: CastInvitationSummary): Status {
  const { state, creatorReviewState, mediaId } = invitation
  // Until the invitee has accepted, the review state doesn't decide the label on its own.
  if (state !== 'accepted') return statusOf(invitation)
  if (creatorReviewState === 'declined') return { statusLabel: '未通过', statusKind: 'neutral' }
  if (creatorReviewState === 'reupload_requested') return { statusLabel: '待重传', statusKind: 'neutral' }
  // Without material there is nothing to review yet, so a pending review with no mediaId falls
  // through and reads "已接受邀请".
  if (creatorReviewState === 'pending' && mediaId) return { statusLabel: '待审核', statusKind: 'warning' }
  return statusOf(invitation)
}

/**
 * The authorization is mentioned only along with bound material. With a mediaId and version 1 this
 * gives "已绑定素材 · 授权版本 1"; with no version it ends in "授权未确认".
 */
function materialOf({ mediaId, authorizationVersion }: CastInvitationSummary): string {
  if (!mediaId) return '尚未绑定参演素材'
  const authorization = authorizationVersion ? `授权版本 ${authorizationVersion}` : '授权未确认'
  return `已绑定素材 · ${authorization}`
}

type Action = Pick<RoleRow, 'actionLabel' | 'actionTarget'>
const NO_ACTION: Action = { actionLabel: null, actionTarget: null }
/**
 * Writes the format that readActionTarget splits, so the order of the parts must match there and
 * the ids must hold no colon.
 */
const leadTo = (kind: RoleActionKind, actionLabel: string, { invitationId, assetId }: CastInvitationSummary) => ({
  actionLabel,
  actionTarget: `${kind}:${invitationId}:${assetId}`,
})

function actionForInvitee(invitation: CastInvitationSummary): Action {
  if (invitation.state === 'accepted') return leadTo('cast-confirmed-detail', '查看详情', invitation)
  return invitation.state === 'pending' ? leadTo('cast-accept', '处理邀请', invitation) : NO_ACTION
}

/**
 * Needs material as well as acceptance, but no particular review state, so a role that is already
 * decided still leads to its review.
 */
const actionForAuthor = (invitation: CastInvitationSummary): Action =>
  invitation.state === 'accepted' && invitation.mediaId ? leadTo('cast-review', '点击查看审核', invitation) : NO_ACTION

/** One row for each invitation. "sent": the user has made the video, and decides who acts in it. */
export function roleVersionsOf(
  invitations: readonly CastInvitationSummary[],
  { assetId, direction }: { assetId: string; direction: 'received' | 'sent' },
): RoleVersionsContext {
  // An empty assetId keeps the invitations of all works.
  const listed = invitations.filter((invitation) => !assetId || invitation.assetId === assetId)
  // Counts by the invitee's answer alone: an accepted invitation that the author has declined
  // still counts under "已接受". States other than accepted and pending appear only in the total.
  const count = (state: string): string => String(listed.filter((invitation) => invitation.state === state).length)
  const isSent = direction === 'sent'
  return {
    workTitle: assetId ? '当前作品的参演邀请' : '全部作品的参演邀请',
    caption: `服务端共返回 ${listed.length} 条参演邀请`,
    stats: [
      { value: count('accepted'), label: '已接受' },
      { value: count('pending'), label: '待处理' },
      { value: String(listed.length), label: '全部角色' },
    ],
    roles: listed.map((invitation) => ({
      roleId: invitation.roleId,
      title: isSent ? castRoleDisplayName(invitation) : '角色名称未提供 · 当前账号',
      ...(isSent ? statusForAuthor(invitation) : statusOf(invitation)),
      caption: isSent ? materialOf(invitation) : `作品名称未提供 · ${materialOf(invitation)}`,
      ...(isSent ? actionForAuthor(invitation) : actionForInvitee(invitation)),
    })),
  }
}

export const MESSAGES_TAB = '/pages/social/messages'

const PAGES: Readonly<Record<string, string>> = {
  'cast-confirmed-detail': '/pages/cast/cast-confirmed-detail',
  // Only the link of an invitation opens it, and that stands in a message of the inviter.
  'cast-accept': MESSAGES_TAB,
  'cast-review': '/pages/cast/cast-review',
}

/** Where a row leads to. What isn't known leads to a new invitation. */
export function readActionTarget(target: string): { path: string; query: { invitationId?: string; assetId?: string } } {
  // "cast-review:i2:film" gives the review page with invitationId "i2" and assetId "film". A bare
  // kind, as in the sample rows, gives the page with an empty query.
  const [kind = '', invitationId = '', assetId = ''] = target.split(':')
  // The hasOwn check keeps a kind such as "constructor" from finding an inherited member of the
  // object, which would be truthy and no path.
  const path = (Object.hasOwn(PAGES, kind) && PAGES[kind]) || '/pages/cast/role-invite'
  return { path, query: invitationId ? { invitationId, assetId } : {} }
}

/**
 * The given fields are spread last, so they override the defaults of an uninvited role without an
 * action.
 */
const sampleRow = (roleId: string, more: Partial<RoleRow> & Pick<RoleRow, 'title' | 'caption'>): RoleRow => ({
  roleId,
  statusLabel: '待邀请',
  statusKind: 'neutral',
  ...NO_ACTION,
  ...more,
})

export const SAMPLE_ROLE_VERSIONS: RoleVersionsContext = {
  workTitle: '外婆的红雨伞',
  caption: '宣发视频 · 4 个角色',
  stats: [
    { value: '1', label: '已确认' },
    { value: '1', label: '待审核' },
    { value: '4/6', label: '角色完整度' },
  ],
  roles: [
    sampleRow('lead', {
      title: '外婆 · 周桂兰',
      statusLabel: '已确认',
      statusKind: 'success',
      caption: '主角 · 照片与声音已授权',
      actionLabel: '点击查看详情',
      actionTarget: 'cast-confirmed-detail',
    }),
    sampleRow('grandchild', {
      title: '外孙女 · 唐梨',
      statusLabel: '待审核',
      statusKind: 'warning',
      caption: '已提交照片，等待你审核',
      actionLabel: '点击查看审核',
      actionTarget: 'cast-review',
    }),
    sampleRow('neighbour', { title: '修伞匠 · 陈默', statusLabel: '新邀请', caption: '邀请已发出，等待回应' }),
    sampleRow('teacher', { title: '语文老师', caption: '还可以邀请一位好友' }),
  ],
}
