import { getPageCache, PAGE_CACHE_DOMAIN_WORKS } from '@/platform/page-cache'
import { notifyWorkListsChanged, type WorkListKind } from './work-lists-changed'
import { resetWorksLoaders } from './works-loaders'

/** Every change of a creator's works ends with this: the lists load again, and nobody is shown an older copy. */
export function invalidateWorksCache(
  kinds: readonly WorkListKind[] = ['novels', 'dramas', 'promos'],
  pageCache = getPageCache(),
): Promise<void> {
  resetWorksLoaders()
  notifyWorkListsChanged(...kinds)
  return pageCache.removeDomain(PAGE_CACHE_DOMAIN_WORKS)
}
