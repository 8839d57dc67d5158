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
