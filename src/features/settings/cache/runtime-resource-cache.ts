import { settleWithin } from '@/lib/settle-within'
import { shellModule } from '@/platform/shell'

const LIMIT_MS = 10_000

export interface ResourceCache {
  readBytes(): Promise<number>
  clear(): Promise<void>
}

const inTime = <T>(call: Promise<T>): Promise<T> =>
  settleWithin(call, LIMIT_MS, () => new Error('resource_cache_timeout'))

/** What the phone's web view keeps by itself. A browser has none that we could ask. */
export const runtimeResourceCache: ResourceCache = {
  async readBytes() {
    const module = shellModule('resourceCache')
    if (!module) return 0
    const bytes = await inTime(module.size())
    if (!Number.isFinite(bytes) || bytes < 0) throw new Error('invalid_resource_cache_size')
    return bytes
  },
  async clear() {
    const module = shellModule('resourceCache')
    if (module) await inTime(module.clear())
  },
}
