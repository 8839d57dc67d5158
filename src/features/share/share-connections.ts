import { shallowReactive } from 'vue'
import type { DirectShareOperations } from './friends/direct-share-batch'
import type { FetchFriends } from './friends/friend-pages'

export interface SharedCover {
  coverUrl?: string | null
  coverMediaId?: string | null
}

export interface SharedReleaseCard extends SharedCover {
  releaseId: string
  contentKind: string
  availability: string
  lifecycle: string
  title: string
  subtitle: string
  ownerUserId: string | null
  ownerDisplayName: string
  isOwn: boolean
  /** Null when nobody knows. */
  likeCount: number | null
  favoriteCount: number | null
}

export interface SharedProfile {
  userId: string
  displayName: string
  bio: string
  avatarUrl: string | null
  followingCount: number
  followerCount: number
  likeCount: number
}

export interface SharedPremiere extends SharedCover {
  premiereId: string
  title: string
  state: string
  publicStatusText: string
}

/**
 * What sharing needs of other features. `runtime/` fills it. What can't be read is absent in the answer. What
 * needs a member that isn't there yet is not offered.
 */
export interface ShareConnections {
  fetchRelease?(releaseId: string, capabilityToken?: string): Promise<SharedReleaseCard | undefined>
  fetchPromoPoster?(releaseId: string): Promise<string | undefined>
  fetchPremiere?(premiereId: string): Promise<SharedPremiere | undefined>
  fetchProfile?(userId: string, options: { isFresh: boolean }): Promise<SharedProfile | undefined>
  /** Nothing for an invitation that can't be answered any more. */
  fetchInterviewTitle?(inviteId: string): Promise<string | undefined>
  fetchFriends?: FetchFriends
  directMessages?: Pick<DirectShareOperations, 'openConversation' | 'createMessageId' | 'send'>
}

/** Some of it comes after the first page: a panel that is open by then offers it, too. */
export const shareConnections = shallowReactive<ShareConnections>({})
