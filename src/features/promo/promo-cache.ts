import { captureConsumerScope } from '@/api/service-runtime'
import { capturePromoLease, type PromoLease } from './promo-lease'
import { createPromoResponseCache, type PromoResponseCache } from './response-cache'

interface OwnedCache {
  ownerId: string
  lease: PromoLease
  cache: PromoResponseCache
  end(): void
}

let current: OwnedCache | undefined

/** There is one, for the signed-in person. No answer of one account reaches another. */
export function getPromoCache(ownerId: string): PromoResponseCache {
  const isOwn = current?.ownerId === ownerId && current.lease.scope === captureConsumerScope()
  if (current && isOwn && current.lease.isLive()) return current.cache
  current?.end()
  current = createOwnedCache(ownerId)
  return current.cache
}

/** A change makes old what is known of a production, and what is read meanwhile. Pictures stay as they are. */
export function forgetProduction(cache: PromoResponseCache, creationId: string): void {
  cache.clear(`/api/v2/promo-creations/${creationId}`, true)
  cache.clear(`/api/v1/promo-creations/${creationId}`)
}

function createOwnedCache(ownerId: string): OwnedCache {
  const lease = capturePromoLease(ownerId)
  let isEnded = false
  const cache = createPromoResponseCache(() => !isEnded && lease.isLive())
  const end = (): void => {
    isEnded = true
    release()
    cache.clear()
  }
  const release = lease.onEnd(end)
  return { ownerId, lease, cache, end }
}
