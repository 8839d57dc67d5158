/*
 * Runs the labels over invitations that differ in a few fields from one accepted invitation, and
 * checks title, status, detail page, avatar and whether a link is needed. A second test covers the
 * fallbacks for a role name that is an id and for an unreadable time.
 */
import { expect, it } from 'vitest'
import { castRoleDisplayName, formatCastDateTime, toCastRoleRow } from './labels'
import type { CastInvitationSummary } from './records'

/**
 * Unchanged, it is accepted, has material and waits for review, so the table's empty change must
 * give 待审核.
 */
const invitation = (changes: Partial<CastInvitationSummary>): CastInvitationSummary => ({
  invitationId: 'i1',
  assetId: 'film',
  roleId: '外婆',
  state: 'accepted',
  expiresAt: null,
  mediaId: 'photo',
  authorizationVersion: 1,
  materialRevision: 1,
  creatorReviewState: 'pending',
  reviewReason: null,
  reviewedAt: null,
  coverUrl: null,
  workReferenceLabel: null,
  ...changes,
})

it.each([
  [{ state: 'pending' }, '新邀请', null, true],
  [{ state: 'rejected' }, '已婉拒', 'rejected', false],
  [{ creatorReviewState: 'reupload_requested' }, '需重传', 'reupload', true],
  [{ creatorReviewState: 'declined' }, '未通过审核', 'rejected', false],
  [{}, '待审核', 'pending', false],
  [{ mediaId: null }, '待提交资料', null, true],
  [{ creatorReviewState: 'accepted', mediaId: null }, '资料已通过', 'confirmed', false],
  [{ creatorReviewState: 'unknown' }, '状态待确认', null, false],
  [{ state: 'expired' }, '已过期', null, false],
  [{ state: 'exhausted' }, '状态待确认', null, false],
] as const)('an invitation with %j reads "%s"', (changes, status, detail, needsLink) => {
  const row = toCastRoleRow(invitation(changes))
  expect(row).toMatchObject({ title: `外婆 · ${status}`, status, detail, avatar: '外' })
  // Looks for the key, not its value: the row leaves it out altogether when no step is missing.
  expect('unavailableMessage' in row).toBe(needsLink)
})

it('never shows an id as a name, nor an unreadable time', () => {
  expect(castRoleDisplayName({ roleId: 'role-7' })).toBe('参演角色')
  expect(formatCastDateTime('soon')).toBe('暂未提供')
  // Built from local parts (month 2 is March) and then turned into UTC, so the expected text holds
  // in any time zone.
  expect(formatCastDateTime(new Date(2026, 2, 5, 9, 7).toISOString())).toBe('2026-03-05 09:07')
})
