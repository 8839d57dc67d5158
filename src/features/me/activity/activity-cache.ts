import type { AccountCursorList } from '@/features/consume/content/account-cursor-list'
import { ageMs } from '@/platform/clock'
import type { ActivityEntry } from './panel-rows'

/** The lists that one screen has read, by account, metric and kind of work. */
export type MineActivityCache = Map<string, { list: AccountCursorList<ActivityEntry>; savedAt: number }>

const FRESH_MS = 30_000

export const isFreshActivity = (savedAt: number): boolean => ageMs(savedAt) < FRESH_MS

/** They are shown once more, but read again. */
export function expireMineActivity(cache: MineActivityCache): void {
  for (const [key, entry] of cache) cache.set(key, { ...entry, savedAt: 0 })
}
