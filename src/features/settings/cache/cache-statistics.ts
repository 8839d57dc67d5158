/*
 * Reads, remembers and clears what the app can load again. A read joins a measurement already
 * running for the same account, and a good result is kept for a minute so that a page can peek at
 * it. The epoch, remembered and running belong together: a clearing moves the first on and empties
 * the other two, so an older measurement still reaches its caller but is no longer remembered.
 */
import { getAccountState } from '@/features/account/account-state'
import { isPageCacheKey } from '@/platform/cached-pages'
import { ageMs } from '@/platform/clock'
import { createCoverFileCache } from '@/platform/cover-file-cache'
import { createStorageKeyLister, type StorageKeyLister } from '@/platform/storage'
import { measureCacheStatistics, type CacheResult, type CacheSources, type CacheStatistics } from './measure-cache'
import { runtimeResourceCache } from './runtime-resource-cache'

interface CacheOptions extends CacheSources {
  accountId?: string | null
}

const REMEMBERED_MS = 60_000
const CLEARING_FAILED = { ok: false, message: '清理失败，请稍后重试' } as const

/** Moves on whenever something is cleared: what was measured before counts no more. */
let epoch = 0
let remembered: { accountId: string; savedAtMs: number; statistics: CacheStatistics } | undefined
let running: { accountId: string; result: Promise<CacheResult<CacheStatistics>> } | undefined

const currentAccountId = (): string => getAccountState().getAccountId() ?? ''
const accountOf = ({ accountId }: CacheOptions): string => accountId?.trim() || currentAccountId()

/**
 * Does nothing when nobody is signed in or the account has changed during the measuring, so one
 * person's figure doesn't show for another. The fields are copied, so a caller that changes its
 * own result leaves the remembered one alone.
 */
function remember(accountId: string, { totalBytes, imageBytes, videoBytes, otherBytes, label }: CacheStatistics): void {
  if (!accountId || accountId !== currentAccountId()) return
  const statistics = { totalBytes, imageBytes, videoBytes, otherBytes, label }
  remembered = { accountId, savedAtMs: Date.now(), statistics }
}

/** What was measured within the last minute. */
export function peekCacheStatistics(accountId: string | null): CacheStatistics | null {
  if (!remembered || remembered.accountId !== accountId) return null
  return ageMs(remembered.savedAtMs) <= REMEMBERED_MS ? { ...remembered.statistics } : null
}

export function invalidateCacheStatistics(): void {
  epoch += 1
  remembered = undefined
  running = undefined
}

/** Pages that ask at the same time share one measurement. */
export function readCacheStatistics(
  storage: StorageKeyLister = createStorageKeyLister(),
  options: CacheOptions = {},
): Promise<CacheResult<CacheStatistics>> {
  // A caller with its own caches gets its own measurement, neither shared nor remembered, since
  // running is told apart by account alone.
  if (options.coverCache || options.resourceCache) return measureCacheStatistics(storage, options)
  const accountId = accountOf(options)
  if (running?.accountId === accountId) return running.result
  const startedIn = epoch
  const result = measureCacheStatistics(storage).then((measured) => {
    if (measured.ok && epoch === startedIn) remember(accountId, measured.data)
    return measured
  })
  const own = { accountId, result }
  running = own
  // After an invalidation a newer measurement may hold this place, and the older one mustn't
  // remove it.
  void result.finally(() => {
    if (running === own) running = undefined
  })
  return result
}

/** Takes only what can be loaded again: never a draft, a recording, a setting or the sign-in. */
export async function clearAppCache(
  storage: StorageKeyLister = createStorageKeyLister(),
  options: CacheOptions = {},
): Promise<CacheResult<CacheStatistics & { clearedBytes: number }>> {
  // Taken before the first await, so that remember can tell whether somebody else has signed in
  // since.
  const accountId = accountOf(options)
  const { coverCache = createCoverFileCache({ adapter: storage }), resourceCache = runtimeResourceCache } = options
  invalidateCacheStatistics()
  let after: CacheResult<CacheStatistics> | undefined
  try {
    const before = await measureCacheStatistics(storage, options)
    if (!before.ok) return before
    // A failure to clear covers is passed over, whereas a failing resource cache ends in the catch
    // before any page key is removed.
    await coverCache.clearAll().catch(() => undefined)
    await resourceCache.clear()
    for (const key of await storage.listKeys()) if (isPageCacheKey(key)) await storage.remove(key)
    after = await measureCacheStatistics(storage, options)
    if (!after.ok) return after
    // Caches may grow meanwhile: 700 before and 900 after gives 0, not -200.
    const clearedBytes = Math.max(0, before.data.totalBytes - after.data.totalBytes)
    return { ok: true, data: { ...after.data, clearedBytes } }
  } catch {
    return CLEARING_FAILED
  } finally {
    // This has to come before remember, or it would wipe the new figure. It also discounts
    // readings begun while the clearing ran.
    invalidateCacheStatistics()
    if (after?.ok) remember(accountId, after.data)
  }
}
