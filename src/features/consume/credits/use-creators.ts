/*
 * Finds who made a release and keeps the outcome in one ref for the view. `load` shows the loading
 * state, asks for the release, then for its owner's profile, and replaces the whole state at once.
 * A counter shared by `load` and the scope's end decides whether an answer is still wanted.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { isTransientFailure } from '../content/content-failure'
import { fetchPublicProfile } from '../content/public-profile'
import { fetchReleaseConsumption } from '../content/release-consumption'

export interface Creator {
  name: string
  role: string
  /** "" when there is no profile to open. */
  userId: string
  avatarUrl: string | null
}

interface Creators {
  list: readonly Creator[]
  isLoading: boolean
  /** Why nobody is listed. */
  message: string
  isRetryable: boolean
}

const NOBODY: Creators = { list: [], isLoading: false, message: '', isRetryable: false }

/** Who made a drama. */
export function useCreators() {
  const creators = shallowRef(NOBODY)
  // Number of the latest load. An answer with a lower number is dropped.
  let request = 0

  async function load(releaseId: string, shareToken: string): Promise<void> {
    const own = ++request
    // Also clears the earlier list, so the creators of another release don't stay visible during
    // loading.
    creators.value = { ...NOBODY, isLoading: true }
    const found = await findCreators(releaseId, shareToken)
    if (own === request) creators.value = { ...NOBODY, ...found }
  }

  // Makes a load that is still running stale, so it writes nothing after the scope has ended.
  onScopeDispose(() => (request += 1))
  return { creators, load }
}

async function findCreators(releaseId: string, shareToken: string): Promise<Partial<Creators>> {
  if (!releaseId) return { message: '缺少作品标识' }
  const release = await fetchReleaseConsumption(releaseId, shareToken)
  if (!release.ok) return { message: '主创资料暂不可用', isRetryable: true }
  const { ownerUserId, ownerDisplayName } = release.data.card
  if (!ownerUserId) return { message: '主创信息未公开' }
  const profile = await fetchPublicProfile(ownerUserId)
  // Without a profile the card's name has to do, and without that the plain word "作者" below.
  const { displayName, avatarUrl } = profile.ok ? profile.data : { displayName: ownerDisplayName, avatarUrl: null }
  // After a passing failure the profile may well open later, so the id stays. Any other failure
  // gives "", which means no link.
  const userId = profile.ok || isTransientFailure(profile) ? ownerUserId : ''
  return { list: [{ name: displayName || '作者', role: '作者', userId, avatarUrl }] }
}
