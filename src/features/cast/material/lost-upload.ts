import type { CastLink } from '../cast-link'
import type { CastInvitationDetail } from '../invitation-detail'
import { fetchCastInvitation } from '../invitations'
import type { CastUploadFailure } from './upload-material'

/** A refusal is certain. After anything else the server may have the file. */
const mayHaveArrived = ({ status = 0, blocked }: CastUploadFailure): boolean =>
  !blocked && (status < 400 || status >= 500)

/** Asks whether a file has arrived although its upload failed. `before` is the invitation as it was read earlier. */
export async function findLostMaterial(
  { invitationId, capability }: CastLink,
  before: CastInvitationDetail | undefined,
  failure: CastUploadFailure,
): Promise<'arrived' | 'missing' | 'unknown'> {
  if (!mayHaveArrived(failure)) return 'missing'
  const result = await fetchCastInvitation({ invitationId, capability })
  if (!result.ok) return 'unknown'
  const { mediaId } = result.data.invitation
  if (!mediaId) return 'missing'
  if (!before) return 'unknown'
  return mediaId === before.mediaId ? 'missing' : 'arrived'
}
