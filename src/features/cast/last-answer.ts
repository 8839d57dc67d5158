import { createLastAnswer } from '@/api/read-after-change'
import type { CastInvitationDetail } from './invitation-detail'

type CastAnswer = Pick<CastInvitationDetail, 'invitationId'> & Partial<Pick<CastInvitationDetail, 'state' | 'mediaId'>>

const last = createLastAnswer<CastAnswer>('/api/v1/cast-invitations')

/** How an invitation stands by the server's answer to what its guest has done. */
export const noteCastAnswer = (answer: CastAnswer): void => last.note(answer)

/** Whether an invitation, as it was read, knows of that. */
export const hasLastCastAnswer = ({ invitationId, state, mediaId }: CastInvitationDetail): boolean =>
  last.isKnown((answer) =>
    answer.invitationId === invitationId
      ? state === (answer.state ?? state) && mediaId === (answer.mediaId ?? mediaId)
      : undefined,
  )
