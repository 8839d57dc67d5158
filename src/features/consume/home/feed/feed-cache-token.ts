/*
 * Keeps the token of cached feed pages in memory and in storage. `load` takes over the stored
 * token or makes one, and `rotate` replaces it. Where both overlap, the count of rotations
 * decides, so that a slow load can't bring an older token back.
 */
import { createStorageKeyLister, type StorageKeyLister } from '@/platform/storage'

const STORAGE_KEY = 'lumo.cache.blacklist-feed-generation'
const TOKEN = /^[a-z\d-]{1,80}$/

/** Every cached page of the feed carries it. With a new one, no earlier page is found again. */
function createFeedCacheToken(store: Pick<StorageKeyLister, 'read' | 'write' | 'remove'>) {
  /** Undefined until it is loaded; null while it can't be stored, and then nothing is cached. */
  let token: string | null | undefined
  let rotations = 0
  let loading: Promise<string | null> | undefined

  const newFeedCacheToken = (): string => `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`

  async function read(): Promise<string | null> {
    const rotation = rotations
    const adopt = (value: string | null): string | null => {
      // If a rotation came in between, its token stands and the value read here is dropped.
      if (rotations === rotation) token = value
      return token ?? null
    }
    try {
      const stored = await store.read(STORAGE_KEY)
      if (rotations !== rotation) return token ?? null
      if (typeof stored === 'string' && TOKEN.test(stored)) return adopt(stored)
      const fresh = newFeedCacheToken()
      await store.write(STORAGE_KEY, fresh)
      return adopt(fresh)
    } catch {
      return adopt(null)
    }
  }

  return {
    async load(): Promise<string | null> {
      if (token !== undefined) return token
      // Callers that come while the store is being read share that one read.
      loading ??= read().finally(() => (loading = undefined))
      return loading
    },
    async rotate(): Promise<void> {
      rotations += 1
      const rotation = rotations
      // Set before the write, so earlier pages stop being current at once.
      token = newFeedCacheToken()
      try {
        await store.write(STORAGE_KEY, token)
      } catch {
        // A newer rotation has its own token, which this failure must not clear.
        if (rotations !== rotation) return
        token = null
        // Otherwise the next start would find the former token, and its pages with it.
        await store.remove(STORAGE_KEY).catch(() => undefined)
      }
    },
    isCurrent: (value: string | null): boolean => value !== null && value === token,
  }
}

const feedCacheToken = createFeedCacheToken(createStorageKeyLister())

export const loadFeedCacheToken = feedCacheToken.load
export const rotateFeedCacheToken = feedCacheToken.rotate
export const isFeedCacheTokenCurrent = feedCacheToken.isCurrent
