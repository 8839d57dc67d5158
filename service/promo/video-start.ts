/*
 * Starts a production's video and takes the points for it.
 */
import type { CreationWorld } from '../creation/creation-world'
import { now, promosIn, type Production, type VideoStart } from './promo-world'
import { spend, VIDEO_POINTS } from './spending'

/** There is one video: later requests start no other. */
export function startVideo(
  creation: CreationWorld,
  production: Production,
  order: Omit<VideoStart, 'startedAtMs'>,
): VideoStart {
  // Returns before `spend`, so a repeated request is not paid again and keeps the first order.
  if (production.video) return production.video
  spend(creation, production, VIDEO_POINTS)
  production.video = { ...order, startedAtMs: now(promosIn(creation)) }
  return production.video
}
