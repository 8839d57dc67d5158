import { getConsumerSession } from '@/api/consumer-auth'
import {
  assertConsumerScope,
  captureConsumerScope,
  registerConsumerCancellation,
  type ConsumerServiceScope,
} from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { createPromoResponseCache, type PromoResponseCache } from './response-cache'

interface OwnedCache {
  ownerId: string
  scope: ConsumerServiceScope
  cache: PromoResponseCache
  isLive(): boolean
  dispose(): void
}

let current: OwnedCache | undefined

/** There is one, for whoever is signed in. No answer of one account reaches another. */
export function getPromoCache(ownerId: string): PromoResponseCache {
  const scope = captureConsumerScope()
  if (current?.ownerId === ownerId && current.scope === scope && current.isLive()) return current.cache
  current?.dispose()
  current = createOwnedCache(ownerId, scope)
  return current.cache
}

function createOwnedCache(ownerId: string, scope: ConsumerServiceScope): OwnedCache {
  const session = getConsumerSession()
  const lease = session.captureSession()
  let isDisposed = false

  const isLive = (): boolean =>
    !isDisposed && isSameService(scope) && lease.isCurrent() && getConsumerLoginIdentity()?.userId === ownerId
  const cache = createPromoResponseCache(isLive)
  const end = (): void => {
    isDisposed = true
    cache.clear()
  }
  const removers = [
    session.subscribe(() => {
      if (!isLive()) cache.clear()
    }),
    registerConsumerCancellation(end),
  ]
  return {
    ...{ ownerId, scope, cache, isLive },
    dispose() {
      end()
      removers.forEach((remove) => remove())
    },
  }
}

function isSameService(scope: ConsumerServiceScope): boolean {
  try {
    assertConsumerScope(scope)
    return true
  } catch {
    return false
  }
}
