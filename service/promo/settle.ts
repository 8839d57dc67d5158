/*
 * Brings a production up to the present whenever it is looked at, instead of by timer. Once the
 * story's needs are known, settle plans the first pictures, puts finished ones to use where that
 * is automatic, settles uses, batches and the handoff, and last starts a requested video. Repeated
 * calls are expected, so the steps that begin something first check whether it has begun.
 */
import type { CreationWorld } from '../creation/creation-world'
import { pointsOf } from '../wallet/points-account'
import { settleBatches, settleHandoff } from './batches'
import { describeGeneration, drawThing } from './generations'
import { settleRoleUses } from './persons/role-uses'
import { now, promosIn, type Production } from './promo-world'
import { VIDEO_POINTS } from './spending'
import { settleUses, startUse } from './uses'
import { startVideo } from './video-start'
import { prepareView } from './views'

const PREPARING_MS = 6000
/** The first pictures come one after the other, slowly where they are also chosen. */
const BETWEEN_FIRST_MS = 2500
const BETWEEN_CHOSEN_MS = 15_000

/** When it is known what the story needs. */
function preparedAtMs({ admittedAtMs, halt }: Production): number {
  // Infinity keeps isPrepared false at any time.
  return admittedAtMs === null || halt === 'assembly' ? Infinity : admittedAtMs + PREPARING_MS
}

export const isPrepared = (production: Production, atMs: number): boolean => atMs >= preparedAtMs(production)

/** Does what has fallen due since somebody last looked. */
export function settle(creation: CreationWorld, production: Production): void {
  const promos = promosIn(creation)
  const atMs = now(promos)
  if (!isPrepared(production, atMs) || production.isAbandoned) return
  if (production.generations.length === 0) {
    const isUsedOnSuccess = production.capabilities.automatic_object_assets === true
    for (const [index, thing] of production.cast.things.entries()) {
      // Starts count from when preparing ended, not from this look, so a late visitor finds the
      // work as far along as it should be. The third thing starts 5000 ms after that, or 30,000 ms
      // where pictures are also chosen.
      const startedAtMs = preparedAtMs(production) + index * (isUsedOnSuccess ? BETWEEN_CHOSEN_MS : BETWEEN_FIRST_MS)
      const operationKey = firstKeyOf(production, thing.requirementId)
      drawThing(production, thing, { operationKey, startedAtMs, isUsedOnSuccess })
    }
  }
  for (const generation of production.generations) {
    const { isUsedOnSuccess, operationKey, requirementId: requirement_id } = generation
    const [first] = isUsedOnSuccess ? describeGeneration(production, generation, atMs).candidates : []
    // The use is stored under the generation's own key, so each result is taken at most once.
    if (!first || production.uses.has(operationKey)) continue
    const source_result = { ...first, operation_key: operationKey }
    const { view_ref } = prepareView(promos, production, {
      requirement_id,
      expected_binding_revision: 0,
      source_result,
    })
    startUse(promos, production, operationKey, view_ref)
  }
  settleUses(promos, production)
  settleRoleUses(promos, production)
  settleBatches(promos, production)
  settleHandoff(production)
  // Read after settleHandoff, so that the latest handoff counts in this same pass.
  const [handoff] = production.handoffs.slice(-1)
  // Without the points for it, it waits.
  const canPay = pointsOf(creation.points, production.ownerId) >= VIDEO_POINTS
  // If the points are lacking, the request stays and is tried again at the next look.
  if (production.startRequest && handoff && !production.video && canPay) {
    startVideo(creation, production, { handoff, language: production.startRequest.language })
  }
}

/**
 * Built from ids alone, so the same production and requirement give the same key: 'first-p1-r2'
 * for production 'p1' and requirement 'r2'.
 */
export const firstKeyOf = ({ id }: Production, requirementId: string): string => `first-${id}-${requirementId}`
