/*
 * Turns one person choice of a batch into the reference of a view kept in the production. A frozen
 * choice names a view that must already exist. Any other choice lists periods, and `viewOfChoice`
 * builds a new view from them, taking the pictures from what the server holds rather than from the
 * request. Whatever can't be matched is refused as not admitted, and nothing is kept in that case.
 */
import * as v from 'valibot'
import type { PersonViewPeriod } from '@/features/promo/characters/person-records'
import { notAdmitted } from '../asset-sources'
import { lookIdOf, STAGES } from '../casting'
import type { Production, PromoWorld } from '../promo-world'
import { candidateOf } from './person-generations'
import { findPerson } from './preparations'
import { keepView, requireRole } from './role-uses'

const libraryRef = v.object({ ref: v.string(), sha256: v.string() })
const resultRef = v.object({ operation_key: v.string(), candidate_set_ref: v.string(), candidate_key: v.string() })
/**
 * Both sources may be missing or null here; `describe` is what insists that one of them leads to
 * pictures.
 */
const periodSource = v.object({ source_library: v.nullish(libraryRef), source_result: v.nullish(resultRef) })
const text = v.string()

const choiceSchema = v.object({
  role_id: text,
  source: v.union([
    v.object({ kind: v.literal('frozen'), view_ref: text }),
    v.object({
      kind: v.picklist(['library', 'prepared']),
      person_id: text,
      display_name: text,
      periods: v.array(v.object({ period_id: text, label: text, definition: text, source: periodSource })),
    }),
  ]),
})
type Period = { period_id: string; label: string; definition: string; source: v.InferOutput<typeof periodSource> }

/** Finds the view that a choice of a batch means, or makes one of what it lists. */
export function viewOfChoice(promos: PromoWorld, production: Production, choice: unknown): string {
  const order = v.safeParse(choiceSchema, choice)
  if (!order.success) throw notAdmitted()
  const { source, role_id } = order.output
  if (source.kind === 'frozen') {
    if (!production.persons.views.has(source.view_ref)) throw notAdmitted()
    return source.view_ref
  }
  const role = requireRole(production, role_id)
  const { person_id, display_name } = source
  const person = findPerson(promos, production.ownerId, person_id)
  // The role decides which periods the view has, and in which order. Each of its stages needs a
  // listed period with the matching label, while listed periods for other stages are ignored.
  const periods = role.stages.map((stage): PersonViewPeriod => {
    const period = source.periods.find(({ label }) => label === STAGES[stage])
    if (!period) throw notAdmitted()
    return { ...describe(period), requirement_ids: [lookIdOf(role, stage)] }
  })
  // A person who isn't in the library, such as one just drawn, is allowed: the view then starts
  // from revision 0 with no base library.
  const { composition_revision = 0, base_library = null } = person ?? {}
  return keepView(production, { person_id, role_id, display_name, periods, composition_revision, base_library })
    .view_ref

  // Finds the pictures of one period. It relies on `person`, so it can be called only after that
  // is set above.
  function describe({ source: from, ...period }: Period): Omit<PersonViewPeriod, 'requirement_ids'> {
    const { source_library = null, source_result = null } = from
    const jobs = production.persons.generations.flatMap((generation) => generation.jobs)
    // This is the key of a single portrait, not of the generation that holds it, hence the
    // flattened jobs.
    const job = jobs.find(({ operationKey }) => operationKey === source_result?.operation_key)
    const saved = person?.periods.find((one) => one.library_version.ref === source_library?.ref)
    // A matching drawn portrait goes before a library version when both are named.
    const media = job ? [candidateOf(job).outputs.image] : saved?.media
    if (!media) throw notAdmitted()
    return { ...period, source_library, source_result, media, shot_reference: undefined }
  }
}
