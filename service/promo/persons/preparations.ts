/*
 * Works out which pictures exist of somebody who is made ready for a role, and puts them in the
 * form that clients read. A preparation is found by reference, its portraits are gathered from
 * what it inherited and from generations that count as drawn by now, and each age is filled from
 * the newest portrait or else from the library. Later portraits win, so their order has to be kept
 * on the way. The results depend on the clock of the world, and the same call may tell more later
 * on.
 */
import type { PersonPeriod, PersonPreparation, PersonRecord } from '@/features/promo/characters/person-records'
import { Refusal } from '../../replies'
import { lookIdOf, STAGES, type Role } from '../casting'
import { now, type Production, type PromoWorld } from '../promo-world'
import { personsOf } from './known-persons'
import { candidateOf, describePortraits, isDrawn } from './person-generations'
import type { PortraitJob, Preparation } from './person-state'

/** By its own name, by the key that it was made under, or by a view of it. */
export function findPreparation({ persons }: Production, ref: string): Preparation | undefined {
  const generation = persons.generations.find((one) => one.preparationRef === ref || one.operationKey === ref)
  // A generation's key also has to lead to a stored preparation that has a key of its own. Without
  // a generation the second name is undefined, which no reference equals.
  const names = [ref, generation?.preparationRef]
  const known = persons.preparations.find((one) => names.includes(one.ref) || one.operationKey === ref)
  // The stored one goes first, since it may hold a library person and inherited portraits. The one
  // that is put together below has neither, and isn't added to the production.
  if (known || !generation) return known
  const { preparationRef, operationKey, roleId, personId, name } = generation
  return { ref: preparationRef, operationKey, roleId, personId, name, inherited: [] }
}

/**
 * An absent reference goes through the same lookup, and what isn't found ends as a 404.
 */
export function requirePreparation(production: Production, ref = ''): Preparation {
  const preparation = findPreparation(production, ref)
  if (!preparation) throw new Refusal(404, 'promo_workbench_not_found')
  return preparation
}

/** What was drawn for it and before, the newest last. */
export function portraitsOf(
  promos: PromoWorld,
  production: Production,
  { ref, inherited }: Preparation,
): PortraitJob[] {
  const drawn = production.persons.generations.filter(
    (generation) => generation.preparationRef === ref && isDrawn(generation, now(promos)),
  )
  // With an inherited young portrait A and a newly drawn young portrait B, the list is A, B, and
  // periodsFor takes B.
  return [...inherited, ...drawn.flatMap(({ jobs }) => jobs)]
}

/** What the library lacks of somebody may have been drawn for them in this production. */
export function portraitsBeyond(promos: PromoWorld, production: Production, person?: PersonRecord): PortraitJob[] {
  // This goes by the person and not by the preparation, so pictures drawn for another role of the
  // production count too. Without a person nothing matches, and the list is empty.
  return production.persons.generations
    .filter((generation) => generation.personId === person?.person_id && isDrawn(generation, now(promos)))
    .flatMap(({ jobs }) => jobs)
    .filter(({ stage }) => !person?.periods.some(({ label }) => label === STAGES[stage]))
}

const resultOf = (job: PortraitJob) => {
  const { candidate_set_ref, candidate_key } = candidateOf(job)
  return { operation_key: job.operationKey, candidate_set_ref, candidate_key }
}

/** Somebody in every age that there are pictures of: what was drawn stands for what was there before. */
export function describePreparation(
  promos: PromoWorld,
  production: Production,
  preparation: Preparation,
): PersonPreparation {
  const { ref, personId, name, person, roleId } = preparation
  const portraits = portraitsOf(promos, production, preparation)
  const role = production.cast.roles.find((one) => one.roleId === roleId)
  // Widened to string, so that labels from the library can be looked up in the set.
  const drawn = new Set(portraits.map(({ stage }) => STAGES[stage] as string))
  // If the library has 青年 and 老年 and a portrait of 老年 was drawn, only 青年 stays here, and the
  // labels below still hold both.
  const current = person?.periods.filter(({ label }) => !drawn.has(label)) ?? []
  const labels = new Set([...drawn, ...current.map(({ label }) => label)])
  // Unlike the portraits above, these include generations that aren't drawn yet, so that their
  // progress can be shown.
  const running = production.persons.generations.filter(({ preparationRef }) => preparationRef === ref)
  return {
    preparation_ref: ref,
    person_id: personId,
    display_name: name,
    current_periods: current,
    missing_periods: (role?.stages ?? []).map((stage) => STAGES[stage]).filter((label) => !labels.has(label)),
    inherited_results: Object.fromEntries(portraits.map((job) => [job.periodId, describeResult(job)])),
    jobs: running.flatMap((generation) => describePortraits(generation, now(promos))),
    composition_revision: person?.composition_revision ?? 0,
    base_library: person?.base_library ?? null,
  }
}

const describeResult = (job: PortraitJob) => ({
  source_result: resultOf(job),
  source_requirement_id: job.requirementId,
  media: candidateOf(job).outputs.image,
  definition: `${STAGES[job.stage]}时期的样子。`,
})

/**
 * Either library or job tells where the picture is from; periodsFor leaves the other one null.
 */
export interface SeenPeriod {
  period: Pick<PersonPeriod, 'period_id' | 'label' | 'definition' | 'media'>
  requirementId: string
  library: PersonPeriod['library_version'] | null
  job: PortraitJob | null
}

/** Each age that a role needs, from what was drawn last or from the library; nothing when one is missing. */
export function periodsFor(
  promos: PromoWorld,
  production: Production,
  preparation: Preparation,
  role: Role,
): SeenPeriod[] | null {
  const portraits = portraitsOf(promos, production, preparation)
  const periods = role.stages.map((stage): SeenPeriod | null => {
    const requirementId = lookIdOf(role, stage)
    // The last match is the newest, as portraitsOf puts inherited ones first.
    const job = portraits.filter((one) => one.stage === stage).at(-1)
    if (job) {
      const { media, definition } = describeResult(job)
      const period = { period_id: job.periodId, label: STAGES[stage], definition, media: [media] }
      return { period, requirementId, library: null, job }
    }
    // The library is matched by the label of the age, because its period ids needn't be those of
    // the drawing jobs.
    const period = preparation.person?.periods.find(({ label }) => label === STAGES[stage])
    return period ? { period, requirementId, library: period.library_version, job: null } : null
  })
  // One gap turns the whole answer into null, so callers never get a person with only some of the
  // ages.
  return periods.every((period) => period !== null) ? periods : null
}

export const findPerson = (promos: PromoWorld, ownerId: string, personId: unknown): PersonRecord | undefined =>
  personsOf(promos, ownerId).find((person) => person.person_id === personId)

/**
 * Without a job the result is null and not left out.
 */
export const sourceOf = ({ library, job }: SeenPeriod) => ({
  source_library: library,
  source_result: job && resultOf(job),
})
