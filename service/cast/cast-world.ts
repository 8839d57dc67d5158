import type { World } from '../world'
import type { Invitation } from './invitation'
import { sampleInvitations } from './sample-invitations'

/** What somebody is told of an invitation, in the app's own messages. */
export interface Notice {
  userId: string
  /** A message holds the link; a notification leads into the app. */
  text: string
  target?: { category: 'system' | 'interaction'; kind: 'promo' | 'cast'; id: string }
}

export interface CastWorld {
  invitations: Invitation[]
  notices: Notice[]
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
export function castingOf(world: World): CastWorld {
  const holder: World & { casting?: CastWorld } = world
  return (holder.casting ??= { invitations: sampleInvitations(), notices: [] })
}

export const pathOfInvitation = ({ invitationId, token, role }: Invitation): string =>
  `/pages/cast/cast-accept?${new URLSearchParams({ invitationId, capability: token, role })}`
