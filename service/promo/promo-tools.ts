import * as v from 'valibot'
import { withQuery } from '@/lib/query'
import { creationOf } from '../creation/creation-world'
import { addSampleChats } from '../creation/sample-chats'
import { Refusal, success } from '../replies'
import type { Routes } from '../router'
import { promosIn, setPace, type Production } from './promo-world'

const CAPABILITIES = [
  'asset_confirmation_snapshot',
  'automatic_asset_handoff',
  'automatic_object_assets',
  'generated_asset_auto_use',
  'video_start_after_assets',
  'person_generation_start',
  'person_numbered_names',
] as const

const orderSchema = v.strictObject({
  /** 1: a video takes two minutes; 0: everything is there at once. It counts for what is under way, too. */
  pace: v.optional(v.pipe(v.number(), v.minValue(0))),
  /** Lets so much time pass at once. */
  skipSeconds: v.optional(v.pipe(v.number(), v.minValue(0))),
  /** How many points one needs to begin; null asks for none. */
  initialPoints: v.optional(v.nullable(v.number())),
  /** Stories that are begun from now on have people in them. */
  hasRoles: v.optional(v.boolean()),
  /** So many props and scenes do they need; null: what their title tells. */
  thingCount: v.optional(v.nullable(v.pipe(v.number(), v.integer(), v.minValue(1)))),
  /** So many people are in libraries that nobody has opened yet; null: a few of every kind. */
  personCount: v.optional(v.nullable(v.pipe(v.number(), v.integer(), v.minValue(1)))),
  /** Productions that are begun from now on propose a candidate of their own. */
  hasReviews: v.optional(v.boolean()),
  /** How long the server looks at a candidate before it can be confirmed. */
  viewSeconds: v.optional(v.number()),
  /** The confirmation of a batch goes on by itself, while its creator chooses a language. */
  hasBackgroundBatches: v.optional(v.boolean()),
  /** What productions that are begun from now on can do: `{"automatic_object_assets": true}`. */
  capabilities: v.optional(v.partial(v.object(v.entriesFromList(CAPABILITIES, v.boolean())))),
})

/** Where the wizard opens on it, for its owner. */
const pageOf = ({ id, workId, versionId, origin }: Production): string =>
  withQuery('/pages/trailer/promo-creation', { workId, novelVersionId: versionId, source: origin, creationId: id })

export const promoTools: Routes = {
  'GET /dev/promos': ({ world }) => {
    const { pace, initialPoints, productions } = promosIn(creationOf(world, addSampleChats))
    const listed = productions.map((one) => ({
      id: one.id,
      title: one.title,
      workId: one.workId,
      versionId: one.versionId,
      page: pageOf(one),
      spentPoints: one.spentPoints,
    }))
    return success({ pace, initialPoints, productions: listed })
  },
  'POST /dev/promos': ({ world, body }) => {
    const order = v.safeParse(orderSchema, body)
    if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
    const promos = promosIn(creationOf(world, addSampleChats))
    const { pace, skipSeconds = 0, capabilities, ...switches } = order.output
    promos.paced.atMs += skipSeconds * 1000
    Object.assign(promos.capabilities, capabilities)
    if (pace !== undefined) setPace(promos, pace)
    Object.assign(promos, switches)
    return success({})
  },
}
