import { getPageCache, PAGE_CACHE_DOMAIN_OUTLINES } from '@/platform/page-cache'
import { invalidateWorksCache } from '../../works/invalidate-works-cache'

export const dropOutlinesPageCache = (): Promise<void> => getPageCache().removeDomain(PAGE_CACHE_DOMAIN_OUTLINES)

/** After a change of a story's details, or of who may read it. */
export async function invalidateNovelCaches(): Promise<void> {
  await Promise.all([invalidateWorksCache(['novels']), dropOutlinesPageCache()])
}
