import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { ageMs } from '@/platform/clock'
import { contentFailureOf, type ContentResult } from './content-failure'
import { decodeProfilePage, type PublicProfilePage } from './profile-page'

/** "anonymous-preview" shows people how strangers see them. */
export type ProfileMode = 'session' | 'anonymous-preview'

const FRESH_MS = 30_000
const MODES: readonly ProfileMode[] = ['session', 'anonymous-preview']

const pages = new Map<string, { writtenAt: number; page: PublicProfilePage }>()
const running = new Map<string, Promise<ContentResult<PublicProfilePage>>>()

function keyOf(userId: string, mode: ProfileMode): string {
  const account = getAccountState()
  return JSON.stringify([account.getAccountId(), account.getSessionGeneration(), userId, mode])
}

export function readCachedProfilePage(userId: string, mode: ProfileMode = 'session'): PublicProfilePage | null {
  const entry = pages.get(keyOf(userId, mode))
  return entry && ageMs(entry.writtenAt) < FRESH_MS ? entry.page : null
}

/** Also one that may be old, to be shown while the new one is read. None once it is known to have changed. */
export const readLastProfilePage = (userId: string): PublicProfilePage | null =>
  pages.get(keyOf(userId, 'session'))?.page ?? null

export const isProfileFetchInFlight = (userId: string, mode: ProfileMode = 'session'): boolean =>
  running.has(keyOf(userId, mode))

/** The person has changed, or what the viewer is to them. A read that is under way is made once more before it is answered. */
export function invalidateProfileCache(userId: string): void {
  for (const mode of MODES) {
    pages.delete(keyOf(userId, mode))
    running.delete(keyOf(userId, mode))
  }
}

/** All who ask for the same person at the same time share one request. */
export async function fetchPublicProfile(
  userId: string,
  mode: ProfileMode = 'session',
): Promise<ContentResult<PublicProfilePage>> {
  const cached = readCachedProfilePage(userId, mode)
  if (cached) return { ok: true, data: cached }
  const key = keyOf(userId, mode)
  const shared = running.get(key)
  if (shared) return shared
  const request = fetchFresh(userId, mode).then((result): typeof result | Promise<typeof result> => {
    const isOvertaken = running.get(key) !== request
    if (!isOvertaken) running.delete(key)
    // A guest may have become known meanwhile.
    if (isOvertaken || keyOf(userId, mode) !== key) return fetchPublicProfile(userId, mode)
    if (result.ok) pages.set(key, { writtenAt: Date.now(), page: result.data })
    return result
  })
  running.set(key, request)
  return request
}

async function fetchFresh(userId: string, mode: ProfileMode): Promise<ContentResult<PublicProfilePage>> {
  const isAnonymous = mode === 'anonymous-preview'
  try {
    const { data } = await getConsumerApiClient().request(`/api/v1/profiles/${encodeURIComponent(userId)}`, {
      method: 'GET',
      headers: { 'Cache-Control': 'no-cache, no-store', Pragma: 'no-cache' },
      ...(isAnonymous && { auth: 'anonymous', credentials: 'omit' }),
    })
    return { ok: true, data: decodeProfilePage(data, userId) }
  } catch (error) {
    return contentFailureOf(error, 'decode', 'profile_decode_failed')
  }
}
