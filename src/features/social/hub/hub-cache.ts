import { createAccountSnapshotCache } from '@/features/account/account-snapshot-cache'
import { getAccountState } from '@/features/account/account-state'
import {
  getPageCache,
  PAGE_CACHE_DOMAIN_MESSAGES_HUB,
  PAGE_CACHE_LONG_TTL_MS,
  type PageCache,
} from '@/platform/page-cache'
import { conversationReadBus, notificationAccountKey, notificationReadBus } from '../inbox/read-confirmations'
import { normalizeMessagesHubRecord, type MessagesHubRecord } from './hub-record'

interface AccountQueue {
  tail: Promise<unknown>
  /** Grows with each drop. */
  revision: number
}

/** One for each account, shared by all pages. */
const queues = new WeakMap<PageCache, Map<string, AccountQueue>>()

function queueOf(cache: PageCache, accountId: string): AccountQueue {
  const ofCache = queues.get(cache) ?? new Map<string, AccountQueue>()
  const queue = ofCache.get(accountId) ?? { tail: Promise.resolve(), revision: 0 }
  queues.set(cache, ofCache.set(accountId, queue))
  return queue
}

/** Begins once everything before it is over, whether it went well or not. */
export function runSerial<T>(queue: { tail: Promise<unknown> }, task: () => Promise<T>): Promise<T> {
  const running = queue.tail.then(task)
  queue.tail = running.catch(() => undefined)
  return running
}

export type MessagesHubCache = ReturnType<typeof createMessagesHubCache>

/**
 * Keeps the messages tab for the next start. A drop wins over every read and write that was asked for before it, and nothing
 * is kept or given that belongs to an earlier session.
 */
export function createMessagesHubCache({
  readAccountId = () => getAccountState().getAccountId() ?? '',
  readSessionScope = notificationAccountKey,
  cache = getPageCache(),
}: { readAccountId?(): string; readSessionScope?(): string; cache?: PageCache } = {}) {
  function capture() {
    const [accountId, scope] = [readAccountId().trim(), readSessionScope()]
    if (!accountId || !scope.trim()) return null
    const queue = queueOf(cache, accountId)
    const { revision } = queue
    return {
      queue,
      isCurrent: () =>
        queue.revision === revision && readAccountId().trim() === accountId && readSessionScope() === scope,
      stored: createAccountSnapshotCache({
        domain: PAGE_CACHE_DOMAIN_MESSAGES_HUB,
        schemaVersion: 1,
        ttlMs: PAGE_CACHE_LONG_TTL_MS,
        cache,
        readAccountId: () => accountId,
      }),
    }
  }

  return {
    async read(): Promise<MessagesHubRecord | null> {
      const own = capture()
      if (!own) return null
      return runSerial(own.queue, async () => {
        const found = own.isCurrent() ? await own.stored.read() : null
        return own.isCurrent() ? normalizeMessagesHubRecord(found) : null
      })
    },

    async write(hub: MessagesHubRecord): Promise<boolean> {
      const own = capture()
      const record = normalizeMessagesHubRecord(hub)
      if (!own || !record) return false
      return runSerial(own.queue, async () => {
        if (!own.isCurrent()) return false
        const isWritten = await own.stored.write(record)
        if (own.isCurrent()) return isWritten
        await own.stored.drop()
        return false
      })
    },

    async drop(): Promise<void> {
      const own = capture()
      if (!own) return
      own.queue.revision += 1
      await runSerial(own.queue, own.stored.drop)
    },
  }
}

/** Numbers from before something was read must not come back with the next start. It may have been read on any page. */
export function forgetStoredHubWithReads(): void {
  const cache = createMessagesHubCache()
  for (const bus of [conversationReadBus, notificationReadBus]) bus.subscribe(() => void cache.drop())
}
