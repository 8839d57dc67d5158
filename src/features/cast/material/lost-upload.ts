import { isOutcomeUnknown } from '@/api/api-client-error'
import type { CastLink } from '../cast-link'
import type { CastInvitationDetail } from '../invitation-detail'
import { fetchCastInvitation } from '../invitations'
import type { CastUploadFailure } from './upload-material'

/** A refusal is certain. After anything else the server may have the file. */
const mayHaveArrived = (failure: CastUploadFailure): boolean => !failure.blocked && isOutcomeUnknown(failure)

/** `now` is the invitation as it was read for this, against which the next file is held. */
interface LostMaterial {
  state: 'arrived' | 'missing' | 'unknown'
  now?: CastInvitationDetail
}

/** Asks whether a file has arrived although its upload failed. `before` is the invitation as it was read earlier. */
export async function findLostMaterial(
  { invitationId, capability }: CastLink,
  before: CastInvitationDetail | undefined,
  failure: CastUploadFailure,
): Promise<LostMaterial> {
  if (!mayHaveArrived(failure)) return { state: 'missing' }
  const result = await fetchCastInvitation({ invitationId, capability })
  if (!result.ok || result.data.decision.kind === 'account_mismatch') return { state: 'unknown' }
  const { invitation: now } = result.data
  if (now.mediaId && !before) return { state: 'unknown', now }
  return { state: !now.mediaId || now.mediaId === before?.mediaId ? 'missing' : 'arrived', now }
}
