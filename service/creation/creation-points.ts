import type { PointsShortfall } from '@/features/create/billing/points-shortfall'
import { Refusal } from '../replies'
import type { CreationWorld } from './creation-world'

/** What the writing of a story may cost. */
export const WRITING_POINTS = 1200

export type PointsNeed = Pick<PointsShortfall, 'requiredPoints' | 'comparison' | 'mode' | 'startIntentId'>

export function findShortfall({ points }: CreationWorld, need: PointsNeed): PointsShortfall | null {
  const { comparison, requiredPoints } = need
  const isEnough = comparison === 'gt' ? points > requiredPoints : points >= requiredPoints
  return isEnough ? null : { ...need, availablePoints: points }
}

export function requirePoints(creation: CreationWorld, need: PointsNeed): void {
  const shortfall = findShortfall(creation, need)
  if (!shortfall) return
  const fieldErrors = [{ field: 'points', ...shortfall }]
  throw new Refusal(422, 'creation_points_required', '积分不足', {}, fieldErrors)
}

/** What a cover costs that AI draws. */
export const COVER_POINTS = 30
const ROUTE_FINGERPRINT = 'c0'.repeat(32)

/** What a step of AI work may cost. Only covers have a price that is known before. */
export function quoteOf({ operation, generationScene }: Record<string, unknown>) {
  const quote = { operation, state: 'enabled', executable: true }
  if (operation !== 'ai.cover.generate')
    return { ...quote, reservedPoints: null, acknowledgement: { policyVersion: 1 } }
  const acknowledgement = { policyVersion: 1, generationScene, routeFingerprint: ROUTE_FINGERPRINT }
  return {
    ...quote,
    reservedPoints: COVER_POINTS,
    acknowledgement: { ...acknowledgement, reservedPoints: COVER_POINTS },
  }
}
