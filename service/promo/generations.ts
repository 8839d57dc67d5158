/*
 * Makes generations of things and describes them for the client. `drawThing` settles the pictures
 * at once and appends the record to the production; the wait is only played out by the clock,
 * since `stateOf` compares the asked time with `startedAtMs`. `describeGeneration` turns that
 * state into an operation with a run, and holds back the candidates until the drawing is finished.
 * Moving `startedAtMs` therefore starts the whole course again.
 */
import type { PromoOperation } from '@/features/promo/workbench/records/operation'
import type { Thing } from './casting'
import { mediumOf } from './pictures/pictures'
import { picturesOf } from './pictures/themes'
import type { Generation, Production } from './promo-world'
import { describeUse } from './uses'

/**
 * Both limits count from the start, not from each other: queued before 1500 ms, running from 1500
 * to 8000 ms, over from 8000 ms on.
 */
const QUEUED_MS = 1500
const DRAWN_MS = 8000

export const isDrawn = ({ startedAtMs }: Generation, atMs: number): boolean => atMs >= startedAtMs + DRAWN_MS

/** It has come to nothing, and can be resumed. */
export const isStopped = (generation: Generation, atMs: number): boolean =>
  generation.isDoomed && isDrawn(generation, atMs)

/** Draws something that nobody has seen yet; when all has been seen, a picture comes again as a new file. */
export function drawThing(
  production: Production,
  thing: Thing,
  facts: Pick<Generation, 'operationKey' | 'startedAtMs'> & Partial<Generation> & { candidates?: number },
): Generation {
  const { candidates = 1, ...given } = facts
  const earlier = production.generations.filter(({ requirementId }) => requirementId === thing.requirementId)
  const pool = picturesOf(thing.theme).reverse()
  // Counts pictures, not orders, because one order may hold several.
  const drawn = earlier.reduce((sum, { pictures }) => sum + pictures.length, 0)
  const generation: Generation = {
    requirementId: thing.requirementId,
    description: thing.definition,
    creationMode: 'ai',
    taskRevision: earlier.length + 1,
    runs: 1,
    isDoomed: false,
    isUsedOnSuccess: false,
    pictures: Array.from({ length: candidates }, (_, index) => {
      // Numbering goes on where earlier orders for this requirement ended. After one order of two
      // pictures, the next two take numbers 2 and 3 and the endings -3 and -4. In a pool of three,
      // number 3 wraps round to the first picture, but its new ending keeps the name distinct.
      const number = drawn + index
      return `${pool[number % pool.length]}.${thing.requirementId}-${number + 1}`
    }),
    ...given,
  }
  production.generations.push(generation)
  return generation
}

type Run = NonNullable<PromoOperation['run']>

/**
 * Gives the state of the operation and of its run together, as the two differ at the end: a
 * completed run leaves the operation awaiting confirmation.
 */
function stateOf(generation: Generation, atMs: number): { state: PromoOperation['state']; run: Run['state'] } {
  const { startedAtMs, isDoomed } = generation
  if (atMs < startedAtMs + QUEUED_MS) return { state: 'queued', run: 'queued' }
  if (!isDrawn(generation, atMs)) return { state: 'running', run: 'running' }
  return isDoomed ? { state: 'blocked', run: 'blocked' } : { state: 'awaiting_confirmation', run: 'completed' }
}

export function describeGeneration(production: Production, generation: Generation, atMs: number): PromoOperation {
  const { operationKey, requirementId, description, creationMode, isUsedOnSuccess, runs } = generation
  const { state, run } = stateOf(generation, atMs)
  // Grows with every change the client can see. The first run goes 4, 5 and then 6 when completed
  // or 7 when blocked; the second starts at 8, above all of these. The order of the list matters,
  // and a fifth state would need a larger factor than 4.
  const revision = runs * 4 + ['queued', 'running', 'completed', 'blocked'].indexOf(run)
  const isFinished = state === 'awaiting_confirmation'
  const use = production.uses.get(operationKey)
  return {
    operation_key: operationKey,
    requirement_id: requirementId,
    description,
    creation_mode: creationMode,
    state,
    ...(isUsedOnSuccess && { use_on_success: true, use_state: use ? describeUse(production, use).state : 'pending' }),
    task: { id: `task-${requirementId}`, revision: generation.taskRevision, selection_revision: 0 },
    run: {
      id: `run-${operationKey}`.slice(0, 96),
      revision,
      state: run,
      issue_code: run === 'blocked' ? 'image_provider_failed' : null,
    },
    candidates: isFinished
      ? generation.pictures.map((picture, index) => ({
          candidate_set_ref: `set-${generation.taskRevision}`,
          candidate_key: `candidate-${index + 1}`,
          outputs: { image: mediumOf(picture) },
        }))
      : [],
  } as PromoOperation
}
