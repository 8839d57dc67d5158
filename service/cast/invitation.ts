import type { CastWorkFields, castInvitationSchema } from '@/features/cast/records'
import type { Reply } from '../replies'
import type { Material } from './material'

/** The promo video that somebody is asked to act in. */
export interface CastFilm {
  assetId: string
  ownerId: string
  title: string
  coverUrl: string
  isPublished: boolean
}

export interface Invitation {
  invitationId: string
  film: CastFilm
  /** A role is known by its name. */
  role: string
  /** Without one, anybody who holds the link may accept. */
  addresseeId?: string
  /** Stands in the link, and opens the invitation without a sign-in. */
  token: string
  expiresAtMs: number
  isRevoked?: boolean
  response?: { state: 'accepted' | 'rejected'; at: string; subjectId: string }
  /** The last one counts. */
  materials: Material[]
  review: {
    state: 'pending' | 'accepted' | 'declined' | 'reupload_requested'
    reason: string | null
    at: string | null
  }
  reviewRevision: number
}

export function stateOf({ isRevoked, response, expiresAtMs }: Invitation) {
  if (isRevoked) return 'revoked'
  if (response) return response.state
  return expiresAtMs > Date.now() ? 'pending' : 'expired'
}

type Described = Reply<typeof castInvitationSchema> & CastWorkFields & { roleName: string }

/** As its invitee reads it. */
export function describe(invitation: Invitation): Described {
  const { invitationId, film, role, response, materials, review } = invitation
  return {
    invitationId,
    assetId: film.assetId,
    roleId: role,
    roleName: role,
    state: stateOf(invitation),
    expiresAt: new Date(invitation.expiresAtMs).toISOString(),
    mediaId: materials.at(-1)?.mediaId ?? null,
    materialRevision: materials.length,
    authorizationVersion: response?.state === 'accepted' ? 1 : null,
    respondedAt: response?.at ?? null,
    creatorReviewState: review.state,
    reviewReason: review.reason,
    reviewedAt: review.at,
    workTitle: film.title,
    coverUrl: film.coverUrl,
    workReferenceLabel: film.isPublished ? '当前可读的已发布作品' : null,
  }
}

/** As its author reads it, and the guest who opens its link. */
export const describeSent = (invitation: Invitation) => ({
  ...describe(invitation),
  reviewRevision: invitation.reviewRevision,
  subjectId: invitation.response?.subjectId ?? invitation.addresseeId ?? null,
})
