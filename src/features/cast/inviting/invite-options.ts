/*
 * Reads what an author can choose from when inviting somebody, and turns the server's loose
 * records into options for the page. Both lists go through `fetchRecords`, which checks the shape,
 * and then through stricter checks of their own before they are mapped. A record that breaks a
 * rule makes the whole list fail with a fixed error code, so callers must be ready for a
 * rejection. Friends arrive already decoded and are just renamed.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { SharedCover } from '@/features/share/share-connections'
import type { RelationshipItem } from '@/features/social/relations/relationship-page'
import { isObjectRecord } from '@/lib/object-record'
import { trimmedOr } from '@/lib/text-values'
import { promoCastPath } from '../invitations'

export type InvitePhase = 'idle' | 'loading' | 'ready' | 'error'
/** Authors think in stories, but an invitation belongs to a promo video. */
export type InviteWorkKind = 'story' | 'promo'

export interface InvitePromoOption extends SharedCover {
  assetId: string
  title: string
  coverUrl: string | null
  /** The version of the story that it was made from. */
  novelVersionId: string | null
  canInvite: boolean
}

export interface InviteStoryOption extends SharedCover {
  assetId: string
  versionId?: string
  title: string
  coverUrl: string | null
}

export interface InviteRoleOption {
  roleId: string
  name: string
  description: string
}

export interface InviteFriendOption {
  friendId: string
  name: string
  description: string
  avatarUrl: string | null
}

/** What may be picked for an invitation, and what is. */
export interface InviteWorkSelection {
  kind: InviteWorkKind
  stories: readonly InviteStoryOption[]
  storyPhase: InvitePhase
  hasMoreStories?: boolean
  videos: readonly InvitePromoOption[]
  promoPhase: InvitePhase
  story: InviteStoryOption | null
  promo: InvitePromoOption | null
}

/** One record that can't be trusted spoils the list. */
async function fetchRecords(path: string, message: string): Promise<Record<string, unknown>[]> {
  const { data } = await getConsumerApiClient().request(path)
  // An answer without a list is refused, but an empty list passes and means there is nothing to
  // choose from.
  const items: unknown = isObjectRecord(data) ? data.items : undefined
  if (!Array.isArray(items) || !items.every(isObjectRecord)) throw new Error(message)
  return items
}

/**
 * A film that was published counts as finished even when its cut isn't marked as confirmed.
 * `canInvite` is stricter: with `published: true` and another cut state, the video is listed but
 * can't be used for an invitation.
 */
const isFinished = ({ finalCutMediaId, finalCutState, published, publicationState }: Record<string, unknown>) =>
  trimmedOr(finalCutMediaId) !== '' &&
  (finalCutState === 'confirmed' || published === true || publicationState === 'published')

function promoOptionOf(sent: Record<string, unknown>): InvitePromoOption {
  const { capabilityFlags, finalCutState } = sent
  const coverMediaId = trimmedOr(sent.coverMediaId)
  return {
    assetId: trimmedOr(sent.assetId),
    title: trimmedOr(sent.title) || '宣发视频',
    coverUrl: trimmedOr(sent.coverUrl) || null,
    ...(coverMediaId && { coverMediaId }),
    novelVersionId: trimmedOr(sent.novelVersionId) || null,
    canInvite: finalCutState === 'confirmed' && isObjectRecord(capabilityFlags) && capabilityFlags.castInvite === true,
  }
}

/** The author's finished videos. Throws when the list can't be read. */
export async function listInvitablePromoVideos(ownerUserId: string): Promise<InvitePromoOption[]> {
  const message = 'invite_promos_invalid'
  const videos = await fetchRecords('/api/v1/promo-videos', message)
  // Duplicates shrink the set: the ids a, a, b give a size of 2 for 3 videos, and the list is
  // refused. A blank id shows up as the empty string.
  const ids = new Set(videos.map(({ assetId }) => trimmedOr(assetId)))
  // Checked before unfinished videos are filtered out, so a foreign draft spoils the list too.
  // Without an owner even an empty list is refused.
  const areOwn = ownerUserId !== '' && videos.every((video) => video.ownerUserId === ownerUserId)
  if (!areOwn || ids.size < videos.length || ids.has('')) throw new Error(message)
  return videos.filter(isFinished).map(promoOptionOf)
}

/** The roles for which somebody was invited before. Throws when the list can't be read. */
export async function listInvitationRoles(assetId: string): Promise<InviteRoleOption[]> {
  const message = 'invite_roles_invalid'
  const roles = new Map<string, InviteRoleOption>()
  for (const sent of await fetchRecords(promoCastPath(assetId), message)) {
    const roleId = trimmedOr(sent.roleId)
    if (sent.assetId !== assetId || !roleId) throw new Error(message)
    // Several invitations may share a role. The latest record gives the name, while the role keeps
    // the place of its first one; without a name, the id is shown.
    roles.set(roleId, { roleId, name: trimmedOr(sent.roleName) || roleId, description: '' })
  }
  return [...roles.values()]
}

export const friendOptionOf = ({ userId, name, description, avatarUrl }: RelationshipItem): InviteFriendOption => ({
  friendId: userId,
  name,
  description,
  avatarUrl,
})
