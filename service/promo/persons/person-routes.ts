/*
 * Serves the persons of a production: listing them, preparing one for a role, drawing what is
 * missing, fixing a view and confirming its use. A usual path is a preparation, a drawing if ages
 * are missing, a view made from the preparation, and then a use of that view. Preparations, views,
 * generations and uses all live in `production.persons`, while the library of persons belongs to
 * the account. Posted orders carry an operation key, and the preparation and view steps return
 * what that key made before.
 */
import * as v from 'valibot'
import type { PersonRecord, PersonUse } from '@/features/promo/characters/person-records'
import { nonEmpty } from '@/lib/decode'
import { Refusal } from '../../replies'
import type { Routes } from '../../router'
import { notAdmitted } from '../asset-sources'
import { scopeOf } from '../batches'
import { checked } from '../checked'
import { answerPicture } from '../pictures/pictures'
import { inWorkbench, missing, ROOT, type ProductionCall } from '../productions'
import { now } from '../promo-world'
import { personsOf, withCover } from './known-persons'
import { drawMissing, drawSomebody, resumeDrawing } from './person-drawing'
import { describePersonGeneration } from './person-generations'
import type { KeptView, Preparation } from './person-state'
import {
  describePreparation,
  findPerson,
  findPreparation,
  periodsFor,
  portraitsBeyond,
  portraitsOf,
  requirePreparation,
  sourceOf,
} from './preparations'
import { describeRoleUse, keepView, renewView, requireRole, startRoleUse } from './role-uses'

const preparationSchema = v.object({
  operation_key: nonEmpty,
  role_id: nonEmpty,
  display_name: nonEmpty,
  source_preparation_ref: v.optional(nonEmpty),
  person_id: v.optional(nonEmpty),
})
const useSchema = v.object({
  operation_key: nonEmpty,
  view_ref: v.optional(nonEmpty),
  source_view_ref: v.optional(nonEmpty),
})
const viewSchema = v.object({ operation_key: nonEmpty, preparation_ref: nonEmpty })
/**
 * Covers need a path that can be opened, so the placeholder is filled with this production's id.
 */
const rootOf = ({ production }: ProductionCall): string => ROOT.replace(':productionId', production.id)

/** Everything that was done with persons: drawn ones first, then who got a role. */
function describePersonUses({ promos, production, url }: ProductionCall) {
  const { generations, uses } = production.persons
  const all = [
    ...generations.map((generation) => describePersonGeneration(generation, now(promos))),
    ...uses.map((use) => describeRoleUse(production, use)),
  ]
  // Drawings and role uses share one list, so both kinds of ending are tested on every entry.
  const isActive = ({ state, binding_state }: (typeof all)[number]): boolean =>
    state !== 'unbound' && binding_state !== 'superseded'
  // The mere presence of the parameter counts, whatever its value.
  return url.searchParams.has('active_only') ? all.filter(isActive) : all
}

export const describePersonEntry = (call: ProductionCall) => ({
  scope_revision: scopeOf(call.production),
  items: describePersonUses(call),
  more_generations: false,
  next_generation_cursor: null,
})

export function describePersons(call: ProductionCall, cursor: string | null, limit: number) {
  const persons = personsOf(call.promos, call.account.userId)
  const start = Number(cursor ?? 0)
  const items = persons.slice(start, start + limit).map((person) => withCover(rootOf(call), person))
  // The cursor is an index as text. With 9 persons and a limit of 5, the first page gives "5" and
  // the second gives null.
  return { items, next_cursor: start + limit < persons.length ? String(start + limit) : null }
}

/**
 * Opens a preparation for a library person, for the person of an earlier preparation, or for
 * somebody new. The record is appended only after all the checks, so a refused order leaves its
 * key free.
 */
function prepare(call: ProductionCall): Preparation {
  const { promos, production, account } = call
  const order = checked(preparationSchema, call.body)
  const { preparations } = production.persons
  const known = preparations.find(({ operationKey }) => operationKey === order.operation_key)
  if (known) return known
  // Called for its check alone; the role itself isn't needed until a view is made.
  requireRole(production, order.role_id)
  const source = order.source_preparation_ref && findPreparation(production, order.source_preparation_ref)
  // A person named outright goes before the one the source preparation was about.
  const person = findPerson(promos, account.userId, order.person_id ?? (source ? source.personId : ''))
  // A named person or source has to exist. A source whose person isn't in the library is fine, as
  // somebody drawn may not have been kept yet; the source's person id is then used below.
  if ((order.person_id && !person) || (order.source_preparation_ref && !source)) throw notAdmitted()
  const number = preparations.length + 1
  // A new id is made only when there is neither a library person nor a source, and the number sets
  // it apart from others in this production.
  const personId = person?.person_id ?? (source ? source.personId : `person-new-${production.id.slice(-8)}-${number}`)
  const preparation: Preparation = {
    ref: `preparation-${production.id}-${number}`,
    operationKey: order.operation_key,
    roleId: order.role_id,
    personId,
    name: order.display_name,
    person,
    inherited: source ? portraitsOf(promos, production, source) : portraitsBeyond(promos, production, person),
  }
  preparations.push(preparation)
  return preparation
}

/** The person as this role will see them. */
function prepareView(call: ProductionCall): KeptView {
  const { promos, production, body } = call
  const { operation_key: key, preparation_ref: ref } = checked(viewSchema, body)
  const { views, viewRefs } = production.persons
  // The key leads to a reference and the reference to the view. An unused key falls back to an
  // empty reference.
  const known = views.get(viewRefs.get(key) ?? '')
  if (known) return known
  const preparation = requirePreparation(production, ref)
  const { roleId, personId, name, person } = preparation
  const periods = periodsFor(promos, production, preparation, requireRole(production, roleId))
  // Without periods for the role there is no view yet. The key isn't stored at this point, so the
  // same call can succeed once the pictures are there.
  if (!periods) throw notAdmitted()
  const view = keepView(production, {
    person_id: personId,
    role_id: roleId,
    display_name: name,
    periods: periods.map((seen) => ({
      ...seen.period,
      ...sourceOf(seen),
      requirement_ids: [seen.requirementId],
      shot_reference: undefined,
    })),
    composition_revision: person?.composition_revision ?? 0,
    base_library: person?.base_library ?? null,
  })
  // Stored last, so that the key points only to a view that was really kept.
  viewRefs.set(key, view.view_ref)
  return view
}

function requireView({ production, params }: ProductionCall): KeptView {
  const view = production.persons.views.get(params.viewRef ?? '')
  if (!view) throw missing()
  return view
}

/**
 * Gives a person a role, either from a view made for it or by renewing an earlier one named in
 * `source_view_ref`.
 */
function confirm({ promos, production, body }: ProductionCall): Response {
  const { operation_key, view_ref, source_view_ref } = checked(useSchema, body)
  const isKnown = production.persons.uses.some(({ operationKey }) => operationKey === operation_key)
  // Renewal is only for a key not yet used. When a confirmation is repeated, no second view is
  // made from the source.
  const isReused = source_view_ref !== undefined && !isKnown
  const seen = isReused ? renewView(promos, production, source_view_ref)?.view_ref : view_ref
  // A source that can't be renewed gets its own conflict code, before any use is started.
  if (isReused && !seen) throw new Refusal(409, 'promo_review_person_preview_reuse_unavailable')
  const use = startRoleUse(promos, production, operation_key, seen ?? '')
  return Response.json(describeRoleUse(production, use))
}

function findUse(call: ProductionCall): PersonUse {
  // Looks through the same list the client gets, so a key may belong to a drawing or to a role
  // use. Drawings come first in it.
  const use = describePersonUses(call).find((one) => one.operation_key === call.params.operationKey)
  if (!use) throw new Refusal(404, 'promo_q4_use_missing')
  return use
}

/** A picture of somebody, if that is whose it is. */
function answerPortrait({ params, url }: ProductionCall, periods: readonly { period_id: string; media: Media[] }[]) {
  const period = periods.find(({ period_id }) => period_id === params.periodId)
  // The picture must belong to the named period of this very person or view. A reference that
  // exists elsewhere counts as missing here.
  const medium = period?.media.find(({ media_version_ref: ref }) => ref === params.media)
  if (!medium) throw missing()
  return answerPicture(medium.media_version_ref, url.searchParams.get('rendition'))
}
type Media = { media_version_ref: string }

function requirePerson({ promos, account, params }: ProductionCall): PersonRecord {
  const person = findPerson(promos, account.userId, params.personId)
  if (!person) throw missing()
  return person
}

export const personRoutes: Routes = {
  [`GET ${ROOT}/person-entry`]: inWorkbench((call) => Response.json(describePersonEntry(call))),
  [`GET ${ROOT}/persons`]: inWorkbench((call) => {
    const { searchParams } = call.url
    return Response.json(describePersons(call, searchParams.get('cursor'), Number(searchParams.get('limit') ?? 20)))
  }),
  [`GET ${ROOT}/persons/:personId`]: inWorkbench((call) => Response.json(withCover(rootOf(call), requirePerson(call)))),
  [`GET ${ROOT}/persons/:personId/media/:periodId/:media`]: inWorkbench((call) => {
    const { base_media: photos, periods } = requirePerson(call)
    // The photos take part as a period called "base", matching the paths that `withCover` writes.
    return answerPortrait(call, [{ period_id: 'base', media: photos }, ...periods])
  }),

  [`POST ${ROOT}/person-preparations`]: inWorkbench((call) =>
    Response.json(describePreparation(call.promos, call.production, prepare(call))),
  ),
  [`GET ${ROOT}/person-preparations/:preparationRef`]: inWorkbench(({ promos, production, params }) => {
    const preparation = requirePreparation(production, params.preparationRef)
    return Response.json(describePreparation(promos, production, preparation))
  }),
  [`POST ${ROOT}/person-preparations/:preparationRef/generate`]: inWorkbench(drawMissing),
  [`POST ${ROOT}/person-generations`]: inWorkbench(drawSomebody),

  [`POST ${ROOT}/person-use-views`]: inWorkbench((call) => Response.json(prepareView(call))),
  [`GET ${ROOT}/person-use-views/:viewRef`]: inWorkbench((call) => Response.json(requireView(call))),
  [`GET ${ROOT}/person-use-views/:viewRef/media/:periodId/:media`]: inWorkbench((call) =>
    answerPortrait(call, requireView(call).periods),
  ),

  [`POST ${ROOT}/person-uses`]: inWorkbench(confirm),
  [`GET ${ROOT}/person-uses`]: inWorkbench((call) => Response.json({ items: describePersonUses(call) })),
  [`GET ${ROOT}/person-uses/:operationKey`]: inWorkbench((call) => Response.json(findUse(call))),
  [`POST ${ROOT}/person-uses/:operationKey/recover`]: inWorkbench((call) => {
    // Resuming comes first so that the answer already shows the new state: a paused drawing
    // changes from blocked to pending. For an unknown key this does nothing, and the lookup after
    // it answers with 404.
    resumeDrawing(call)
    return Response.json(findUse(call))
  }),
}
