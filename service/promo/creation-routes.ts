/*
 * Routes HTTP calls about promo productions to the code that creates, changes and describes them.
 * The wrappers inCreation and inProduction hand a handler its call, the latter with the production
 * already found. Handlers that change something write straight into that production and then
 * describe it again, so the answer shows the record after the change. Refusals are thrown as a
 * Refusal with a status and a code rather than returned.
 */
import { decodePromoDraft } from '@/features/promo/creations/creation-record'
import { inCreation } from '../creation/creation-call'
import { requirePoints } from '../creation/creation-points'
import { creationOf } from '../creation/creation-world'
import { addSampleChats } from '../creation/sample-chats'
import { Refusal } from '../replies'
import type { Routes } from '../router'
import { decoded } from './checked'
import { describeCreation } from './creation-record'
import { describeFilming, filmIdOf, stageOf } from './film-road'
import { answerPicture } from './pictures/pictures'
import { createProduction, describePolicy, inProduction, productionsOf, type ProductionCall } from './productions'
import { now, promosIn } from './promo-world'
import { findReview, takeEvent } from './reviews'

const ROOT = '/api/v1/promo-creations'
const ONE = `${ROOT}/:productionId`

const answerRecord = ({ promos, production }: ProductionCall): Response =>
  Response.json(describeCreation(promos, production))

/** A change of an older record would undo what has changed since. */
function requireRevision({ promos, production, body }: ProductionCall): void {
  // The revision comes from a fresh description of the production, so it reflects whatever has
  // changed up to this call. The comparison is strict, so the client must send the value back with
  // its type unchanged.
  const { revision } = describeCreation(promos, production)
  if (body.expected_revision !== revision) throw new Refusal(409, 'promo_review_revision_changed')
}

function answerProgress({ promos, production }: ProductionCall): Response {
  const atMs = now(promos)
  const stage = stageOf(production, atMs)
  // filmsOf adds a film to its owner's list at these same two stages, so the id is given out once
  // a film can be found under it.
  const isThere = stage === 'delivering' || stage === 'delivered'
  return Response.json({
    stage,
    handoff: production.video?.handoff,
    generation_progress: describeFilming(production, atMs),
    ...(isThere && { asset_id: filmIdOf(production) }),
  })
}

export const productionRoutes: Routes = {
  // Also for guests.
  [`GET ${ROOT}/points-policy`]: ({ world }) =>
    Response.json(describePolicy(promosIn(creationOf(world, addSampleChats)))),
  [`GET ${ROOT}`]: inCreation((call) => {
    // Abandoned and failed productions are left out on request. The mere presence of active_only
    // counts, not its value.
    const isOpen = ({ state }: { state: string }): boolean => !['abandoned', 'failed'].includes(state)
    const items = productionsOf(call).map((production) => describeCreation(promosIn(call.creation), production))
    return Response.json({ items: call.url.searchParams.has('active_only') ? items.filter(isOpen) : items })
  }),
  [`POST ${ROOT}`]: inCreation((call) =>
    Response.json(describeCreation(promosIn(call.creation), createProduction(call))),
  ),
  [`GET ${ROOT}/by-operation/:operationKey`]: inCreation((call) => {
    const { operationKey } = call.params
    // An unknown key is a 404 here, while the operations route of a single production answers
    // applied: false for a key that it doesn't have.
    const production = productionsOf(call).find((one) => one.operationKey === operationKey)
    if (!production) throw new Refusal(404, 'promo_review_not_found')
    return Response.json(describeCreation(promosIn(call.creation), production))
  }),
  [`GET ${ONE}`]: inProduction(answerRecord),
  [`GET ${ONE}/progress`]: inProduction(answerProgress),

  [`PUT ${ONE}/draft`]: inProduction((call) => {
    // The revision is checked before the body is decoded, so an outdated draft gets its 409
    // whatever it contains. The decoded draft replaces the old one as a whole; nothing is merged.
    requireRevision(call)
    call.production.draft = decoded(decodePromoDraft, call.body)
    return answerRecord(call)
  }),
  [`GET ${ONE}/operations/:operationKey`]: inProduction(({ promos, production, params }) => {
    // This asks whether an event with the key has been taken, without taking it, and sends the
    // current record along.
    const applied = production.events.has(params.operationKey ?? '')
    return Response.json({ applied, production: describeCreation(promos, production) })
  }),
  [`POST ${ONE}/events`]: inProduction(({ promos, production, body }) => {
    takeEvent(promos, production, body)
    return Response.json({ production: describeCreation(promos, production) })
  }),
  [`GET ${ONE}/items/:item_ref/media/:role`]: inProduction(({ promos, production, params, url }) => {
    // Path and query parameters become one lookup. Where both carry the same name, the query's
    // value is used, because it is spread last.
    const found = findReview(promos, production, { ...params, ...Object.fromEntries(url.searchParams) })
    if (!found) throw new Refusal(404, 'promo_review_media_missing')
    return answerPicture(found.picture, url.searchParams.get('rendition'))
  }),

  /** No look of a character waits to be judged. */
  'GET /api/v2/promo-creations/:productionId/character-assets/requests': inProduction(() =>
    Response.json({ items: [] }),
  ),

  [`POST ${ONE}/admission`]: inProduction((call) => {
    // The first admission time stays when the call is repeated. The preparation retry below
    // assigns a new time instead.
    call.production.admittedAtMs ??= now(call.promos)
    return answerRecord(call)
  }),
  [`POST ${ONE}/preparation-retry`]: inProduction((call) => {
    requireRevision(call)
    // Just a halt in 'assembly' is lifted here. With another halt, or none, the production stays
    // as it is and the answer is still its record, not a refusal.
    if (call.production.halt === 'assembly') {
      call.production.halt = undefined
      call.production.admittedAtMs = now(call.promos)
    }
    return answerRecord(call)
  }),
  [`POST ${ONE}/points-resume`]: inProduction((call) => {
    const { production, creation, body } = call
    // The round makes a repeated request harmless. If billingRound is 2, a resume for round 2
    // lifts the halt and raises it to 3; the same request sent again changes nothing and gets the
    // current record.
    if (production.halt === 'timed_out' && body.round === production.billingRound) {
      // The points are checked before anything is changed, so that a refusal thrown here leaves
      // both the halt and the round as they were.
      requirePoints(creation, production.ownerId, { requiredPoints: 300, comparison: 'gte', mode: 'resume' })
      production.halt = undefined
      production.billingRound += 1
    }
    return answerRecord(call)
  }),
}
