import { storage } from '@/platform/storage'

const SEEN_KEY = 'lumo.app.startup.seen'
const LAST_SHOWN_KEY = 'lumo.app.startup.lastShownAt'
const DAY_MS = 24 * 60 * 60 * 1000

export interface StartupSeenStore {
  hasSeen(): boolean
  lastShownAt(): number | null
  markSeen(nowMs?: number): void
}

/** When the welcome page was last seen. A full or broken storage only means that it shows again. */
export function createStartupSeenStore(store: Pick<typeof storage, 'get' | 'set'>): StartupSeenStore {
  function readText(key: string): string | null {
    try {
      const value = store.get<unknown>(key)
      return typeof value === 'string' ? value : null
    } catch {
      return null
    }
  }

  function lastShownAt(): number | null {
    const text = readText(LAST_SHOWN_KEY)?.trim()
    const time = text ? Number(text) : NaN
    return Number.isFinite(time) && time >= 0 ? time : null
  }

  return {
    hasSeen: () => lastShownAt() !== null || readText(SEEN_KEY) === '1',
    lastShownAt,
    markSeen(nowMs = Date.now()) {
      try {
        store.set(LAST_SHOWN_KEY, String(nowMs))
        store.set(SEEN_KEY, '1')
      } catch {
        // It shows once more tomorrow at the latest.
      }
    },
  }
}

const startupSeenStore = createStartupSeenStore(storage)

export function getStartupSeenStore(): StartupSeenStore {
  return startupSeenStore
}

/** The welcome page shows at most once in 24 hours. A time in the future comes from a clock that was set back. */
export function shouldShowStartup({ now = Date.now(), lastShownAt }: { now?: number; lastShownAt: number | null }) {
  if (lastShownAt === null || !Number.isFinite(lastShownAt) || lastShownAt < 0) return true
  return lastShownAt > now || now - lastShownAt >= DAY_MS
}
