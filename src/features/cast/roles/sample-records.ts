/*
 * Provides invitations for showing the record pages without a server. They share one submitted
 * invitation and differ in the author's review.
 */
import type { CastInvitationSummary } from '../records'

/**
 * Has material, an authorization and a pending review, so it suits the pending page as it stands.
 */
const SUBMITTED: CastInvitationSummary = {
  invitationId: 'sample-invitation',
  assetId: 'sample-video',
  roleId: '外婆',
  state: 'accepted',
  authorizationVersion: 1,
  mediaId: 'sample-photo',
  materialRevision: 1,
  creatorReviewState: 'pending',
  reviewReason: null,
  reviewedAt: null,
  respondedAt: '2026-03-05T09:07:00+08:00',
  expiresAt: null,
  workTitle: '外婆的红雨伞',
  coverUrl: null,
  workReferenceLabel: null,
}
/**
 * Used by both samples that the author has already reviewed.
 */
const reviewedAt = '2026-03-06T18:30:00+08:00'

/** One for each page that shows a record, in place of what the server keeps. */
export const SAMPLE_RECORDS: readonly CastInvitationSummary[] = [
  SUBMITTED,
  {
    ...SUBMITTED,
    creatorReviewState: 'reupload_requested',
    reviewReason: '光线有点暗，麻烦换一张正面的照片。',
    reviewedAt,
  },
  { ...SUBMITTED, creatorReviewState: 'declined', reviewReason: '这个角色已经定下了别的朋友。', reviewedAt },
]
