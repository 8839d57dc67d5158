/*
 * Holds one cache at a time, for the person signed in now. A key made of the account and its
 * sign-in decides whether the cache still belongs: it is compared at every request for the cache
 * and whenever the session, the account or a work list reports a change. The cache asks for the
 * same key through `isCurrent`, so it turns away late answers even before it is disposed.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { isDataSaverActive, readNetworkType } from '@/platform/network'
import { getPageCache } from '@/platform/page-cache'
import { onWorkListsChanged } from '../work-lists-changed'
import { createMineResourceCache, type MineResourceCache } from './mine-resource-cache'
import { createMineResourceSource } from './mine-resource-source'

let current: { accountKey: string; cache: MineResourceCache } | undefined
let isListening = false

/** Names the account and its sign-in. Empty while the token, the account and what is known of the user don't agree. */
export function mineResourceAccountKey(): string {
  const account = getAccountState()
  const accountId = account.getAccountId()
  const isSignedIn = Boolean(accountId && getConsumerSession().getAccessToken())
  if (!isSignedIn || getConsumerLoginIdentity()?.userId !== accountId) return ''
  // With the generation in the key, a sign-in that raises it gets a new cache even for the same
  // account.
  return JSON.stringify([accountId, account.getSessionGeneration()])
}

/** The profile and the works of the signed-in person; null without one. */
export function getMineResources(): MineResourceCache | null {
  listen()
  dropOutdated()
  const accountKey = mineResourceAccountKey()
  const accountId = getAccountState().getAccountId()
  if (!accountKey || !accountId) return null
  current ??= { accountKey, cache: openCache(accountId, accountKey) }
  return current.cache
}

const openCache = (accountId: string, accountKey: string): MineResourceCache =>
  createMineResourceCache({
    ...createMineResourceSource(accountId),
    accountId,
    isCurrent: () => mineResourceAccountKey() === accountKey,
    cache: getPageCache(),
  })

function dropOutdated(): void {
  if (!current || current.accountKey === mineResourceAccountKey()) return
  const { cache } = current
  // Emptied before the disposal, so that nobody who asks meanwhile is handed the old cache.
  current = undefined
  cache.dispose()
}

function listen(): void {
  if (isListening) return
  isListening = true
  getConsumerSession().subscribe(dropOutdated)
  getAccountState().subscribe(dropOutdated)
  onWorkListsChanged((kinds) => {
    // First the outdated cache goes, so that only one of the present sign-in reads again. Without
    // a cache there is nothing to expire.
    dropOutdated()
    current?.cache.invalidate(kinds)
  })
}

/** Loads what the me tab shows first, before it is opened. */
export function prefetchMineResources(): void {
  const resources = getMineResources()
  if (!resources) return
  void resources.ensure('profile')
  void resources.ensure(resources.tab)
}

export const isUnmeteredFastNetwork = async (): Promise<boolean> =>
  !isDataSaverActive() && (await readNetworkType()) === 'wifi'
