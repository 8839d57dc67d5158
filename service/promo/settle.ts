import type { CreationWorld } from '../creation/creation-world'
import { bind, findAsset } from './asset-sources'
import { settleBatches } from './batches'
import { describeGeneration, drawThing, isDrawn } from './generations'
import { now, promosIn, type Production } from './promo-world'
import { startVideo } from './video-start'

const PREPARING_MS = 6000
/** The first pictures come one after the other. */
const BETWEEN_FIRST_MS = 2500

/** When it is known what the story needs. */
export function preparedAtMs({ admittedAtMs, halt }: Production): number {
  return admittedAtMs === null || halt === 'assembly' ? Infinity : admittedAtMs + PREPARING_MS
}

export const isPrepared = (production: Production, atMs: number): boolean => atMs >= preparedAtMs(production)

/** Does what has fallen due since somebody last looked. */
export function settle(creation: CreationWorld, production: Production): void {
  const promos = promosIn(creation)
  const atMs = now(promos)
  if (!isPrepared(production, atMs) || production.isAbandoned) return
  if (production.generations.length === 0) {
    for (const [index, thing] of production.cast.things.entries()) {
      const startedAtMs = preparedAtMs(production) + index * BETWEEN_FIRST_MS
      drawThing(production, thing, { operationKey: firstKeyOf(production, thing.requirementId), startedAtMs })
    }
  }
  for (const generation of production.generations) {
    const { isUsedOnSuccess, requirementId, isDoomed } = generation
    if (!isUsedOnSuccess || isDoomed || !isDrawn(generation, atMs) || production.bindings.has(requirementId)) continue
    const { operation_key, candidates } = describeGeneration(production, generation, atMs)
    const [first] = candidates
    const source_result = { operation_key, ...first }
    bind(production, requirementId, findAsset(promos, production, { requirement_id: requirementId, source_result }))
  }
  settleBatches(promos, production)
  const [handoff] = production.handoffs.slice(-1)
  if (production.startRequest && handoff && !production.video) {
    startVideo(creation, production, { handoff, language: production.startRequest.language })
  }
}

export const firstKeyOf = ({ id }: Production, requirementId: string): string => `first-${id}-${requirementId}`
