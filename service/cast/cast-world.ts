import type { World } from '../world'
import type { Invitation } from './invitation'
import { sampleInvitations } from './sample-invitations'

/** Marks what people are told of their roles. */
export const CASTING = 'casting'

export interface CastWorld {
  invitations: Invitation[]
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
export function castingOf(world: World): CastWorld {
  const holder: World & { casting?: CastWorld } = world
  return (holder.casting ??= { invitations: sampleInvitations() })
}

export const pathOfInvitation = ({ invitationId, token, role }: Invitation): string =>
  `/pages/cast/cast-accept?${new URLSearchParams({ invitationId, capability: token, role })}`
