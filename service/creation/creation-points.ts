import type { PointsShortfall } from '@/features/create/billing/points-shortfall'
import { Refusal } from '../replies'
import { pointsOf } from '../wallet/points-account'
import type { CreationWorld } from './creation-world'

/** What the writing of a story may cost. */
export const WRITING_POINTS = 1200

export type PointsNeed = Pick<PointsShortfall, 'requiredPoints' | 'comparison' | 'mode' | 'startIntentId'>

/** One point is enough to say something. */
export const TURN_POINTS: PointsNeed = { requiredPoints: 0, comparison: 'gt', mode: 'turn' }

export function findShortfall(creation: CreationWorld, userId: string, need: PointsNeed): PointsShortfall | null {
  const points = pointsOf(creation.points, userId)
  const { comparison, requiredPoints } = need
  const isEnough = comparison === 'gt' ? points > requiredPoints : points >= requiredPoints
  return isEnough ? null : { ...need, availablePoints: points }
}

export function requirePoints(creation: CreationWorld, userId: string, need: PointsNeed): void {
  const shortfall = findShortfall(creation, userId, need)
  if (!shortfall) return
  const fieldErrors = [{ field: 'points', ...shortfall }]
  throw new Refusal(422, 'creation_points_required', '积分不足', {}, fieldErrors)
}

/** What a cover costs that AI draws. */
export const COVER_POINTS = 30
const ROUTE_FINGERPRINT = 'c0'.repeat(32)

const PRICES = new Map<unknown, number>([
  ['ai.cover.generate', COVER_POINTS],
  ['creation.novel.generate', WRITING_POINTS],
])

/** What a step of AI work may cost. What a talk costs is known only afterwards. */
export function quoteOf({ operation, generationScene }: Record<string, unknown>) {
  const quote = { operation, state: 'enabled', executable: true }
  const reservedPoints = PRICES.get(operation)
  if (reservedPoints === undefined) return { ...quote, reservedPoints: null, acknowledgement: { policyVersion: 1 } }
  const acknowledgement = { policyVersion: 1, generationScene, routeFingerprint: ROUTE_FINGERPRINT, reservedPoints }
  return { ...quote, reservedPoints, acknowledgement }
}
