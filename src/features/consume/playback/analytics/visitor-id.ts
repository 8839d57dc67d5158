import { createUuid } from '@/platform/random'
import { storage, type KeyValueStorage } from '@/platform/storage'

const KEY = 'lumo.playback-analytics.visitor-id'
const UUID_PATTERN = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i
const VARIANT_PLACE = 19

/** In whose name viewing is recorded. What belongs to an earlier user is never sent. */
export interface AnalyticsActor {
  readonly authenticated: boolean
  isCurrent(): boolean
}

/** Some phones make ids whose variant digit the server doesn't take. */
export function createVisitorId(): string {
  const uuid = createUuid()
  const variant = (Number.parseInt(uuid.charAt(VARIANT_PLACE), 16) & 3) | 8
  return uuid.slice(0, VARIANT_PLACE) + variant.toString(16) + uuid.slice(VARIANT_PLACE + 1)
}

/** The id under which videos are watched on this phone. No name is tied to it, and `reset` replaces it. */
export function createPlaybackVisitor(store: Pick<KeyValueStorage, 'get' | 'set'> = storage) {
  let currentId: string | undefined
  let resetCount = 0
  let pin: { id: string; isCurrent(): boolean } | undefined

  function readStored(): string | undefined {
    const id = store.get(KEY)
    return typeof id === 'string' && UUID_PATTERN.test(id) ? id : undefined
  }

  function readId(): string {
    currentId ??= readStored()
    if (currentId) return currentId
    currentId = createVisitorId()
    try {
      store.set(KEY, currentId)
    } catch {
      // It lasts as long as the app runs.
    }
    return currentId
  }

  return {
    resetCount: () => resetCount,

    /** A signed-in viewer keeps the id that they came with for the whole session. */
    idOf(actor: AnalyticsActor): string {
      if (!actor.authenticated) return readId()
      if (!pin?.isCurrent()) pin = { id: readId(), isCurrent: actor.isCurrent }
      return pin.id
    },

    /** False when the new id can't be kept; then the old one stays. */
    reset(): boolean {
      try {
        const id = createVisitorId()
        store.set(KEY, id)
        if (readStored() !== id) return false
        currentId = id
        resetCount += 1
        return true
      } catch {
        return false
      }
    },
  }
}

export const playbackVisitor = createPlaybackVisitor()
export const resetPlaybackVisitorId = playbackVisitor.reset
