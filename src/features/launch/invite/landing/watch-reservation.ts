import type { InvitationTier } from '../invitation-card'

/** What the letter to a friend shows. */
export interface WatchReservationLink {
  inviteId: string
  premiereId: string
  inviterId: string
  inviterName: string
  dramaTitle: string
  slotText: string
  expiresAt: string
  tier: InvitationTier
  guestName: string | null
  signatureVerified: boolean
}

/** How far a friend is with accepting it. */
export type WatchReservationPhase =
  | 'ready'
  | 'submitting'
  | 'confirmed'
  | 'duplicate'
  | 'invalid'
  | 'expired'
  /** Only friends who have a seat can still come. */
  | 'begun'
  /** Confirmed, but the page that tells about it didn't open. */
  | 'untold'
  | 'failed'
  | 'unknown'
