/*
 * Records drawings of a person and describes them as person uses. `drawPerson` fixes the face and
 * the picture names at once and appends the generation; after that the state is worked out from
 * `startedAtMs`, the two flags and the asked time. `describePortraits` does this for the single
 * jobs, and `describePersonGeneration` wraps them in one entry for the whole person. Other code
 * can therefore resume a drawing just by changing the flag and the start time.
 */
import type { PersonUse } from '@/features/promo/characters/person-records'
import { lookIdOf, STAGES, type Role, type Stage } from '../casting'
import { now, type Production, type PromoWorld } from '../promo-world'
import { FACES, portraitOf } from './known-persons'
import type { PersonGeneration, PortraitJob } from './person-state'

const QUEUED_MS = 2000
const DRAWN_MS = 20_000

/**
 * A doomed or paused generation is never drawn, however much time has passed.
 */
export const isDrawn = ({ startedAtMs, isPaused, isDoomed }: PersonGeneration, atMs: number): boolean =>
  !isPaused && !isDoomed && atMs >= startedAtMs + DRAWN_MS

type Order = Omit<PersonGeneration, 'jobs' | 'ages' | 'startedAtMs' | 'isDoomed' | 'isPaused'>

/**
 * Draws one face in some ages, while there may be pictures of others. "失败" in its description comes to nothing, "暂停" waits
 * until it is resumed.
 */
export function drawPerson(
  promos: PromoWorld,
  production: Production,
  { role, stages, knownStages, ...order }: Order & { role: Role; stages: readonly Stage[]; knownStages: Stage[] },
): PersonGeneration {
  const { generations } = production.persons
  const number = generations.length + 1
  const known = FACES.find((face) => order.personId === `person-${face}`)
  // Somebody with a known face keeps it. Others get one by number, from the end of the ten faces:
  // number 1 gives index 9, number 2 gives 8, and number 10 gives 0. The outer remainder is there
  // for number 10, where the subtraction leaves 10 and would miss the list.
  const face = known ?? FACES[(FACES.length - (number % FACES.length)) % FACES.length]
  const ageOf = (stage: Stage) => ({
    stage,
    periodId: `${order.personId}-${stage}`,
    requirementId: lookIdOf(role, stage),
  })
  // `ages` covers the stages drawn now and those already known, in the role's order and without
  // doubles; `jobs` has only those drawn now. The number at the end of a picture's name sets it
  // apart from an earlier drawing of the same face and age.
  const generation: PersonGeneration = {
    ...order,
    startedAtMs: now(promos),
    isDoomed: order.description.includes('失败'),
    isPaused: order.description.includes('暂停'),
    ages: role.stages.filter((stage) => stages.includes(stage) || knownStages.includes(stage)).map(ageOf),
    jobs: stages.map((stage) => ({
      ...ageOf(stage),
      operationKey: `portrait-${production.id}-${number}-${stage}`,
      picture: `${face}-${stage}.${production.id.slice(-8)}-${number}`,
    })),
  }
  generations.push(generation)
  return generation
}

export const candidateOf = ({ picture }: PortraitJob) => ({
  candidate_set_ref: 'set-1',
  candidate_key: 'candidate-1',
  outputs: { image: portraitOf(picture) },
})

export function describePortraits(generation: PersonGeneration, atMs: number) {
  const { jobs, startedAtMs, isDoomed, isPaused, description } = generation
  const isOver = isDoomed && atMs >= startedAtMs + QUEUED_MS
  const working = isPaused || atMs < startedAtMs + QUEUED_MS ? 'queued' : 'running'
  // The order of these tests decides. An ordinary drawing is queued before 2000 ms, running until
  // 20,000 ms, then completed. A doomed one goes from queued to blocked at 2000 ms, even when it
  // is also paused. A paused one that isn't doomed stays queued.
  const state = isDrawn(generation, atMs) ? 'completed' : isOver ? 'blocked' : working
  return jobs.map((job) => ({
    operation_key: job.operationKey,
    requirement_id: job.requirementId,
    period_id: job.periodId,
    description,
    state,
    run: { state, issue_code: state === 'blocked' ? 'image_provider_failed' : undefined },
    candidates: state === 'completed' ? [candidateOf(job)] : [],
  }))
}

/**
 * The jobs of a paused drawing may still say queued, but the person as a whole is blocked and
 * carries an issue code, which tells the client that it waits for a resume.
 */
export function describePersonGeneration(generation: PersonGeneration, atMs: number): PersonUse {
  const { operationKey, preparationRef, roleId, personId, name, ages, isPaused } = generation
  const portraits = describePortraits(generation, atMs)
  const isBlocked = isPaused || portraits.some(({ state }) => state === 'blocked')
  const pending = isBlocked ? 'blocked' : 'pending'
  // A drawing has no view of its own, so the preparation's reference fills both fields.
  return {
    operation_key: operationKey,
    kind: 'person-generation',
    state: isDrawn(generation, atMs) ? 'completed' : pending,
    view_ref: preparationRef,
    preparation_ref: preparationRef,
    role_id: roleId,
    person_id: personId,
    display_name: name,
    creation_mode: generation.creationMode,
    receipt: { jobs: portraits },
    issue_code: isPaused ? 'promo_q4_execution_paused' : undefined,
    periods: ages.map(({ periodId, stage, requirementId }) => ({
      period_id: periodId,
      label: STAGES[stage],
      requirement_ids: [requirementId],
    })),
  } as PersonUse
}
