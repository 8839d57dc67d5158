import { hashAccountKey } from '@/lib/account-key'
import { getPageCache, type PageCache } from '@/platform/page-cache'
import { getAccountState } from './account-state'

/** One small snapshot for each account. No operation throws. */
export interface AccountSnapshotCache {
  /** Null when there is none. */
  read(): Promise<unknown>
  write(data: unknown): Promise<boolean>
  drop(): Promise<void>
}

export interface AccountSnapshotOptions {
  domain: string
  schemaVersion: number
  ttlMs: number
  /** Tells several snapshots of one account apart. */
  subScope?: string
  /** The signed-in account's id, when nothing is said. */
  readAccountId?: () => string
  cache?: PageCache
}

export function createAccountSnapshotCache(options: AccountSnapshotOptions): AccountSnapshotCache {
  const { domain, schemaVersion, ttlMs, subScope, cache = getPageCache() } = options
  const { readAccountId = () => getAccountState().getAccountId() ?? '' } = options

  function readKey(): string | null {
    try {
      const accountKey = hashAccountKey(readAccountId())
      return subScope ? `${subScope}.${accountKey}` : accountKey
    } catch {
      return null
    }
  }

  return {
    async read() {
      const key = readKey()
      return key === null ? null : ((await cache.read(domain, key, schemaVersion))?.data ?? null)
    },
    async write(data) {
      const key = readKey()
      return key !== null && cache.write(domain, key, schemaVersion, data, ttlMs)
    },
    async drop() {
      const key = readKey()
      if (key !== null) await cache.drop(domain, key, schemaVersion)
    },
  }
}
