import { copies } from '@/api/own-changes'
import { createListeners } from '@/lib/listeners'
import { monotonicNowMs } from '@/platform/clock'

export type EngagementKind = 'like' | 'favorite'
/** Null: a change ended without anybody knowing how. */
export type EngagementValue = boolean | null
/** Whether the session that a caller started under still lasts. */
export type CurrencyCheck = () => boolean

/** Takes what a reading of the server said, unless something newer is known. */
export type EngagementAcceptor = (releaseId: string, kind: EngagementKind, value: boolean) => void
/** Ends a change. Without a value the earlier one stays. */
export type EngagementCommit = (value?: EngagementValue) => void

interface Entry {
  readonly value: EngagementValue | undefined
  readonly isPending: boolean
  readonly revision: number
  /** What was read before may not know of the viewer's change. */
  readonly knownFromMs?: number
}

/**
 * The app's one memory of what the viewer likes and keeps. It settles which answer counts when readings and changes
 * overlap, and it ends with the session that it was filled under.
 */
export function createEngagementCache() {
  const entries = new Map<string, Entry>()
  const changes = createListeners<[releaseId: string, kind: EngagementKind, value: EngagementValue]>()
  const mutations: typeof changes = createListeners()
  let revisions = 0
  let ownerCheck: CurrencyCheck | undefined

  const keyOf = (releaseId: string, kind: EngagementKind): string => `${kind}:${releaseId}`

  function dropForeignEntries(): void {
    if (!ownerCheck || ownerCheck()) return
    entries.clear()
    ownerCheck = undefined
  }

  function beginRead(isCurrent: CurrencyCheck): EngagementAcceptor {
    dropForeignEntries()
    if (!isCurrent()) return () => {}
    ownerCheck ??= isCurrent
    revisions += 1
    const revision = revisions
    const askedAtMs = monotonicNowMs()
    return (releaseId, kind, value) => {
      if (!isCurrent()) return
      dropForeignEntries()
      const key = keyOf(releaseId, kind)
      const entry = entries.get(key)
      if (entry && (entry.isPending || entry.value === null || entry.revision > revision)) return
      if (entry?.knownFromMs !== undefined && askedAtMs < entry.knownFromMs) return
      ownerCheck ??= isCurrent
      entries.set(key, { value, isPending: false, revision })
      if (entry?.value !== value) changes.tell(releaseId, kind, value)
    }
  }

  /** Null while another change of the same thing runs. A "read" settles what is known without being a change. */
  function begin(
    releaseId: string,
    kind: EngagementKind,
    isCurrent: CurrencyCheck,
    mode: 'mutation' | 'read' = 'mutation',
  ): EngagementCommit | null {
    dropForeignEntries()
    const key = keyOf(releaseId, kind)
    const before = entries.get(key)
    if (before?.isPending || !isCurrent()) return null
    ownerCheck ??= isCurrent
    revisions += 1
    const pending: Entry = { value: before?.value, isPending: true, revision: revisions }
    entries.set(key, pending)
    return (value) => {
      if (!isCurrent() || entries.get(key) !== pending) return
      revisions += 1
      const settled = { value: value === undefined ? pending.value : value, isPending: false, revision: revisions }
      entries.set(key, mode === 'mutation' ? { ...settled, knownFromMs: monotonicNowMs() + copies.lagMs } : settled)
      if (value === undefined) return
      changes.tell(releaseId, kind, value)
      if (mode === 'mutation') mutations.tell(releaseId, kind, value)
    }
  }

  return {
    beginRead,
    begin,
    /** Nothing when only the caller's own data tells. */
    get(releaseId: string, kind: EngagementKind): EngagementValue | undefined {
      dropForeignEntries()
      return entries.get(keyOf(releaseId, kind))?.value
    },
    subscribe: changes.add,
    subscribeToMutations: mutations.add,
  }
}

export const engagementCache = createEngagementCache()
