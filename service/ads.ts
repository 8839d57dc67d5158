/*
 * Picks the ad to show and takes note of impressions. Each selection makes a new impression id,
 * the event route remembers the ids it is told in world.adImpressions, and the dev route lists
 * that set.
 */
import * as v from 'valibot'
import { filledText } from '@/lib/decode'
import { createUuid } from '@/platform/random'
import { Refusal, success } from './replies'
import { signedIn, type Routes } from './router'

/**
 * A strict object also refuses keys that aren't named here.
 */
const eventSchema = v.strictObject({ impressionId: filledText('impressionId'), kind: v.literal('impression') })

export const adRoutes: Routes = {
  /** There is one campaign, which shows nothing yet. */
  'GET /api/v1/ads/select': signedIn(() =>
    success({ campaignId: 'campaign-evening', impressionId: createUuid(), creativeUrl: null }),
  ),

  'POST /api/v1/ad-events': signedIn(({ world, body }) => {
    const event = v.safeParse(eventSchema, body)
    if (!event.success) throw new Refusal(400, 'validation_error', event.issues[0].message)
    const { impressionId } = event.output
    // Has to be asked before the id is added, or a first report would look like a repeat. A repeat
    // still succeeds, so a client may send again.
    const deduplicated = world.adImpressions.has(impressionId)
    world.adImpressions.add(impressionId)
    return success({ deduplicated })
  }),
}

/** Every impression that was told. */
export const adTools: Routes = {
  'GET /dev/ad-impressions': ({ world }) => success([...world.adImpressions]),
}
