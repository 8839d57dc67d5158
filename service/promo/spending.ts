/*
 * Charges the owner of a production for a step and adds the same amount to the production's own
 * total.
 */
import type { CreationWorld } from '../creation/creation-world'
import { requireAvailable, spendPoints } from '../wallet/points-account'
import type { Production } from './promo-world'

export const PICTURE_POINTS = 20
export const VIDEO_POINTS = 600

/** Each step is paid when it begins. */
export function spend(creation: CreationWorld, production: Production, points: number): void {
  // Runs before either write: if it throws, account and total stay unchanged.
  requireAvailable(creation.points, production.ownerId, points)
  spendPoints(creation.points, production.ownerId, points, 'promo.asset.generate')
  production.spentPoints += points
}
