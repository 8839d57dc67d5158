/*
 * Keeps a few prepared views and pictures for up to 30 seconds. Both stores are emptied together
 * by drop, which also raises a generation counter. A caller takes a check from captureGeneration
 * before it asks the server and consults it before keeping the answer; the keep methods don't look
 * at the counter themselves.
 */
import { cloneJsonValue } from '@/lib/clone-json-value'
import { ageMs } from '@/platform/clock'
import type { PromoUseView } from '../records/asset-use'

const FRESH_MS = 30_000
const MOST_VIEWS = 8
const MOST_PICTURES = 4
const LONGEST_PICTURE = 4_194_304

export type ViewCaches = ReturnType<typeof createViewCaches>

function createShortCache<T>(limit: number) {
  const entries = new Map<string, { at: number; value: T }>()
  return {
    get(key: string): T | undefined {
      const entry = entries.get(key)
      return entry && ageMs(entry.at) < FRESH_MS ? entry.value : undefined
    },
    set(key: string, value: T): void {
      // Removing the key first moves a rewritten entry to the end, and keeps it from pushing out
      // another one when the cache is full.
      entries.delete(key)
      const [oldest] = entries.keys()
      // A Map lists keys in the order they were added, so a ninth view pushes out the one written
      // longest ago. Reading doesn't renew an entry.
      if (entries.size >= limit && oldest !== undefined) entries.delete(oldest)
      entries.set(key, { at: Date.now(), value })
    },
    clear: (): void => entries.clear(),
  }
}

/** Spares the server what somebody sees again while they go back and forth. Nothing in here outlives a change. */
export function createViewCaches() {
  const views = createShortCache<PromoUseView>(MOST_VIEWS)
  const pictures = createShortCache<string>(MOST_PICTURES)
  let generation = 0

  return {
    drop(): void {
      generation += 1
      views.clear()
      pictures.clear()
    },
    /** What was asked for before a change isn't kept after it. */
    captureGeneration(): () => boolean {
      // Captured at 3, the check turns false for good once drop has raised the counter to 4.
      const captured = generation
      return () => captured === generation
    },
    preparedView(key: string): PromoUseView | undefined {
      const view = views.get(key)
      // Copied on the way out as well as in, so no caller can change the cached view.
      return view && cloneJsonValue(view)
    },
    keepView: (key: string, view: PromoUseView): void => views.set(key, cloneJsonValue(view)),
    picture: (key: string): string | undefined => pictures.get(key),
    keepPicture(key: string, address: string): void {
      if (address.length <= LONGEST_PICTURE) pictures.set(key, address)
    },
  }
}
