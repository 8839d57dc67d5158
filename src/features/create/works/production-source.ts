/*
 * Picks which version of a story goes into production and builds the purchase page's address from
 * it. A caller holding separate version fields and a confirmation state goes through the adapter,
 * which reshapes them for the shared resolver. The address builder takes a work or an id and gives
 * null when no id is left.
 */
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { trimmedOr } from '@/lib/text-values'

interface VersionedWork {
  productionVersionId?: string | null
  publishedVersionId?: string | null
  confirmedVersionId?: string | null
}

/** The version of a story that can be produced, or null. A `productionVersionId` decides it alone, also when it is null. */
export function resolveProductionSourceVersionId(work: VersionedWork): string | null {
  if ('productionVersionId' in work) return trimmedOr(work.productionVersionId) || null
  return trimmedOr(work.publishedVersionId) || trimmedOr(work.confirmedVersionId) || null
}

interface StoryVersion {
  productionVersionId?: string | null
  publishedVersionId?: string | null
  versionId?: string | null
  confirmationState?: string
}

/**
 * Keep `productionVersionId` inside the rest object: naming it here would create the key even when
 * it was not sent, and the resolver would never reach the published version.
 */
export function productionSourceVersionIdOf({ versionId, confirmationState, ...version }: StoryVersion): string | null {
  const confirmedVersionId = confirmationState === 'confirmed' ? versionId : null
  return resolveProductionSourceVersionId({ ...version, confirmedVersionId })
}

export function productionPurchaseUrl(source: string | VersionedWork | null): string | null {
  const sourceVersionId = isObjectRecord(source) ? resolveProductionSourceVersionId(source) : trimmedOr(source)
  return sourceVersionId ? withQuery('/pages/me/pro-production-purchase', { sourceVersionId }) : null
}
