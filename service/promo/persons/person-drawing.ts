/*
 * Starts and resumes drawings of persons. `drawMissing` works for an existing preparation and
 * `drawSomebody` invents a new person for a role; both settle who is drawn and in which stages,
 * then meet in `draw`, which spends the points and records the generation. Each first looks for
 * its operation key, so a repeated call is answered from the record and costs nothing. Refusals
 * come before `draw`, as nothing is taken back after it.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { Refusal } from '../../replies'
import { checked } from '../checked'
import { notAdmitted } from '../asset-sources'
import { STAGES } from '../casting'
import type { ProductionCall } from '../productions'
import { now } from '../promo-world'
import { PICTURE_POINTS, spend } from '../spending'
import { describePersonGeneration, drawPerson } from './person-generations'
import type { PersonGeneration } from './person-state'
import { describePreparation, requirePreparation } from './preparations'
import { requireRole } from './role-uses'

const common = { operation_key: nonEmpty, description: v.string(), source_upload: v.optional(nonEmpty) }
const missingSchema = v.object({ ...common, period_id: v.optional(nonEmpty) })
const startSchema = v.object({
  ...common,
  role_id: nonEmpty,
  display_name: nonEmpty,
  numbered_name: v.optional(v.literal(true)),
})

function refuseWords(description: string): void {
  if (description.includes('不通过')) throw new Refusal(422, 'content_refused', '描述未通过检查')
}

const findDrawn = ({ production }: ProductionCall, key: string): PersonGeneration | undefined =>
  production.persons.generations.find(({ operationKey }) => operationKey === key)

const answerDrawn = ({ promos }: ProductionCall, generation: PersonGeneration): Response =>
  Response.json(describePersonGeneration(generation, now(promos)))

/** Draws what is missing of somebody, or one age anew. */
export function drawMissing(call: ProductionCall): Response {
  const { promos, production, params } = call
  const order = checked(missingSchema, call.body)
  const known = findDrawn(call, order.operation_key)
  if (known) return answerDrawn(call, known)
  refuseWords(order.description)
  const preparation = requirePreparation(production, params.preparationRef)
  const role = requireRole(production, preparation.roleId)
  // The missing periods are labels, not stage names or ids, so everything below is compared
  // through `STAGES`.
  const { missing_periods, current_periods } = describePreparation(promos, production, preparation)
  const drawn = production.persons.generations.flatMap(({ jobs }) => jobs)
  // An age to draw anew may have been drawn earlier in this production or come from what the
  // preparation has now. Either way its id is turned into a label.
  const former = drawn.find(({ periodId }) => periodId === order.period_id)
  const saved = current_periods.find((period) => period.period_id === order.period_id)
  const again = former ? STAGES[former.stage] : saved?.label
  // An unknown period id leaves undefined in the list. That matches no stage, so the order ends in
  // the refusal below, as does an order without a period id when nothing is missing.
  const wanted = order.period_id ? [again] : missing_periods
  const stages = role.stages.filter((stage) => wanted.includes(STAGES[stage]))
  if (stages.length === 0) throw notAdmitted()
  // If a role needs young and old and only old is missing, `stages` is old and `knownStages` is
  // young: one picture is paid for, yet the answer lists both ages. An age drawn anew can be in
  // both lists.
  const knownStages = role.stages.filter((stage) => !missing_periods.includes(STAGES[stage]))
  const { ref: preparationRef, personId, name } = preparation
  return draw(call, order, { preparationRef, personId, name, role, stages, knownStages })
}

export function drawSomebody(call: ProductionCall): Response {
  const { production } = call
  const order = checked(startSchema, call.body)
  const known = findDrawn(call, order.operation_key)
  if (known) return answerDrawn(call, known)
  refuseWords(order.description)
  // `drawPerson` counts the same way for its own names, and nothing is added in between here, so
  // both arrive at the same number. For the third drawing, a numbered name gets "3" at its end.
  const number = production.persons.generations.length + 1
  const role = requireRole(production, order.role_id)
  const name = order.numbered_name ? `${order.display_name}${number}` : order.display_name
  const personId = `person-drawn-${production.id.slice(-8)}-${number}`
  const preparationRef = `preparation-drawn-${production.id}-${number}`.slice(0, 96)
  // Nobody has seen this person yet, so all stages of the role are drawn and none is known.
  return draw(call, order, { preparationRef, personId, name, role, stages: role.stages, knownStages: [] })
}

type Order = Pick<v.InferOutput<typeof missingSchema>, 'operation_key' | 'description' | 'source_upload'>
type Sitter = Pick<
  Parameters<typeof drawPerson>[2],
  'preparationRef' | 'personId' | 'name' | 'role' | 'stages' | 'knownStages'
>

function draw(call: ProductionCall, order: Order, sitter: Sitter): Response {
  const { promos, production, creation } = call
  // Each stage is one picture: a role with two ages costs twice `PICTURE_POINTS`.
  spend(creation, production, PICTURE_POINTS * sitter.stages.length)
  const generation = drawPerson(promos, production, {
    ...sitter,
    operationKey: order.operation_key,
    roleId: sitter.role.roleId,
    description: order.description,
    creationMode: order.source_upload ? 'photo' : 'ai',
  })
  return answerDrawn(call, generation)
}

/** Goes on with a paused drawing. One that runs or has ended stays as it is. */
export function resumeDrawing(call: ProductionCall): void {
  const generation = findDrawn(call, call.params.operationKey ?? '')
  // The time spent paused doesn't count: the drawing starts from the queue again. An unknown key
  // changes nothing, and `isDoomed` is left as it was.
  if (generation?.isPaused) Object.assign(generation, { isPaused: false, startedAtMs: now(call.promos) })
}
