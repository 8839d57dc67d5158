import type { CreationWorld } from '../creation/creation-world'
import { Refusal } from '../replies'
import type { Production } from './promo-world'

export const PICTURE_POINTS = 20
export const VIDEO_POINTS = 600

/** Each step is paid when it begins. */
export function spend(creation: CreationWorld, production: Production, points: number): void {
  if (creation.points < points) throw new Refusal(422, 'insufficient_available', '可用积分不足')
  creation.points -= points
  production.spentPoints += points
}
