/*
 * Describes a work for somebody's own lists from its release id, and decides which works may stand
 * there. An id without a work still counts as listed, so the list can tell that it's gone.
 */
import { unavailableCollectionItem, type CollectionResource } from '@/features/consume/content/collection-resource'
import { describeCard } from '../catalogue/cards'
import { findWork } from '../catalogue/works'
import { findPublicWork } from '../creation/dramas/dramas'
import type { World } from '../world'

/** A work in somebody's own lists. One that is gone since tells only that. */
export function describeResource(world: World, releaseId: string): CollectionResource {
  const work = findWork(world, releaseId)
  if (!work) return unavailableCollectionItem(releaseId, 'deleted')
  // A story with a share token gives away neither title nor cover here, even though it exists.
  if (work.kind === 'novel' && work.shareToken) return unavailableCollectionItem(releaseId, 'private')
  const shown = findPublicWork(world, work)
  if (!shown) return unavailableCollectionItem(releaseId, 'unavailable')
  // The card is made from what findPublicWork gave back, not from the work as it was found.
  const { title, subtitle, coverUrl, coverMediaId } = describeCard(world, shown)
  const contentKind = work.kind === 'novel' ? 'novel' : 'drama'
  return { releaseId, availability: 'available', contentKind, title, subtitle, coverUrl, coverMediaId }
}

/** Trailers are in none of these lists. */
export const isListed = (world: World, releaseId: string): boolean => findWork(world, releaseId)?.kind !== 'promo_video'
