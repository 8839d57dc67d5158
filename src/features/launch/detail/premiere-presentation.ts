/*
 * Finds the release that belongs to a premiere, reads it and then its owner's public profile, and
 * folds the answers into one presentation. The calls follow one another because each needs an id
 * from the one before. `isCurrent` is asked after each of them, and a load that nobody waits for
 * ends with null. So does one without a usable release, whereas a profile that can't be read costs
 * only the creator's details.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchPublicProfile } from '@/features/consume/content/public-profile'
import { fetchReleaseConsumption } from '@/features/consume/content/release-consumption'
import { isObjectRecord } from '@/lib/object-record'
import type { PremierePublicDetail } from '../tickets/entry-records'

export interface PremiereCreator {
  userId: string
  name: string
  /**
   * Missing when the profile couldn't be read.
   */
  publicUserId?: string
  avatarUrl: string | null
  bio: string
}

export interface PremiereStory {
  releaseId: string
  title: string
  coverUrl: string | null
  /** Null when nobody knows. */
  chapterCount: number | null
}

export interface PremiereActor {
  name: string
  /** Whom they play. */
  role: string
  avatarUrl: string | null
}

/** What a premiere's page shows of its drama. */
export interface PremiereDramaPresentation {
  coverUrl: string | null
  coverMediaId: string | null
  summary: string | null
  tags: readonly string[]
  /** Missing as long as releases don't name their actors. */
  cast?: readonly PremiereActor[]
  creator: PremiereCreator | null
  originalStory: PremiereStory | null
}

/** Null when there is nothing to add, or `isCurrent` says that nobody waits any more. */
export async function loadPremiereDramaDetail(
  detail: PremierePublicDetail,
  isCurrent: () => boolean,
): Promise<PremiereDramaPresentation | null> {
  // The replay's release is taken where there is one, which saves a request. An empty string from
  // the lookup means that none was found.
  const releaseId = detail.replayReleaseId ?? (await fetchReleaseId(detail))
  if (!releaseId || !isCurrent()) return null
  const release = await fetchReleaseConsumption(releaseId)
  if (!release.ok || !isCurrent()) return null
  const { card, originalStory } = release.data
  // The answer must be about the release that was asked for, and about a drama; anything else is
  // treated as nothing to add.
  if (card.releaseId !== releaseId || card.contentKind !== 'drama') return null
  const creator = await fetchCreator(card)
  if (!isCurrent()) return null
  const { coverUrl, coverMediaId, subtitle, tags } = card
  // A story in any other state is left out as if there were none.
  const story = originalStory?.state === 'ready' ? originalStory : null
  return {
    coverUrl,
    coverMediaId,
    summary: subtitle || null,
    tags,
    creator,
    originalStory: story && { ...story.card, chapterCount: story.chapterCount },
  }
}

async function fetchReleaseId({ premiereId, dramaId }: PremierePublicDetail): Promise<string> {
  try {
    const path = `/api/v1/premieres/${encodeURIComponent(premiereId)}`
    const { data } = await getConsumerApiClient().request(path)
    // Both ids must come back as they were sent, or the release could belong to another premiere.
    if (!isObjectRecord(data) || data.premiereId !== premiereId || data.dramaId !== dramaId) return ''
    return typeof data.releaseId === 'string' ? data.releaseId.trim() : ''
  } catch {
    // A lost call counts as no release, so the page goes without these extras instead of failing.
    return ''
  }
}

async function fetchCreator(card: {
  ownerUserId: string | null
  ownerDisplayName: string
}): Promise<PremiereCreator | null> {
  const { ownerUserId: userId, ownerDisplayName: name } = card
  if (!userId || !name) return null
  const profile = await fetchPublicProfile(userId)
  // The card already gives id and name, so the creator is still shown, without picture or words
  // about them.
  if (!profile.ok) return { userId, name, avatarUrl: null, bio: '' }
  const { publicUserId, avatarUrl, bio } = profile.data
  return { userId, name, publicUserId, avatarUrl, bio }
}
