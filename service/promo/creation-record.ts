/*
 * Describes a production as the record that the app reads. describeCreation joins its present
 * state with the items in review and compares a hash of both with the one told last. Reading
 * therefore writes: it can change revision and toldDigest on the production. Requirements, items
 * and first assets stay empty until isPrepared agrees, so much of the record depends on the time
 * at which it is asked for.
 */
import type { PromoCreationRecord, PromoFirstAssets } from '@/features/promo/creations/creation-record'
import { hashOf } from '../creation/stories/story-world'
import { needsOf } from './casting'
import { describeDelivery } from './film-road'
import { describeGeneration } from './generations'
import { now, type Production, type PromoWorld } from './promo-world'
import { describeReviews } from './reviews'
import { firstKeyOf, isPrepared } from './settle'

const RELEASED_POINTS = 300

/** What the record of a production says beside what the wizard reads. */
interface Listed {
  created_at: string
  display_sequence: number
}

/** Its revision grows whenever it reads differently from the last time. */
export function describeCreation(promos: PromoWorld, production: Production): PromoCreationRecord & Listed {
  // describeNow sets the revision to 0, so the number isn't part of what is hashed. With the real
  // one inside, each growth would change the digest and cause the next.
  const record = { ...describeNow(production, now(promos)), items: describeItems(promos, production) }
  const digest = hashOf(record)
  // At revision 4, a second look at an unchanged production gives 4 again; after a change it gives
  // 5, however much has changed.
  if (digest !== production.toldDigest) production.revision += 1
  production.toldDigest = digest
  return { ...record, revision: production.revision }
}

const describeItems = (promos: PromoWorld, production: Production): PromoCreationRecord['items'] =>
  isPrepared(production, now(promos)) ? describeReviews(promos, production) : []

function describeNow(production: Production, atMs: number): Omit<PromoCreationRecord, 'items'> & Listed {
  // While admittedAtMs is null, admission can still be requested, and the record has neither an
  // assembly nor first assets.
  const { id, ownerId, workId, versionId, origin, title, draft, halt, handoffs, admittedAtMs } = production
  const hasNeeds = isPrepared(production, atMs)
  return {
    id,
    owner_id: ownerId,
    work_id: workId,
    version_id: versionId,
    origin,
    title,
    revision: 0,
    state: stateOf(production, hasNeeds),
    draft,
    requirements: hasNeeds ? describeNeeds(production) : null,
    assembly: admittedAtMs === null ? null : describeAssembly(production, hasNeeds),
    first_assets: admittedAtMs === null ? undefined : describeFirstAssets(production, atMs),
    final_delivery: describeDelivery(production, atMs),
    point_billing: describeBilling(production, describeDelivery(production, atMs)?.state === 'stored'),
    can_request_admission: admittedAtMs === null,
    admission_recorded: admittedAtMs !== null,
    asset_handoff_ready: handoffs.length > 0 && halt !== 'timed_out',
    revocation_pending: false,
    adoption: { state: 'none', issue_code: null },
    created_at: production.createdAt,
    display_sequence: production.sequence,
  }
}

/**
 * The order decides where several apply: an abandoned production stays abandoned even if it has
 * failed, and a failed one isn't accepted although it has handoffs. A time-out has no state here;
 * it shows in the billing and in asset_handoff_ready.
 */
function stateOf({ isAbandoned, halt, handoffs }: Production, hasNeeds: boolean): string {
  if (isAbandoned) return 'abandoned'
  if (halt === 'failed') return 'failed'
  if (handoffs.length > 0) return 'accepted'
  return hasNeeds ? 'waiting' : 'waiting_delivery'
}

function describeNeeds({ cast }: Production): PromoCreationRecord['requirements'] {
  // Both lists come from the same needs, so they have the same ids in the same order.
  const needs = needsOf(cast)
  return {
    preparation_only: false,
    bindings: needs.map(({ requirement_id, kind, entity_ref, definition }) => ({
      item_ref: `item-${requirement_id}`,
      requirement_id,
      kind,
      subject_ref: entity_ref,
      definition,
    })),
    summary: needs.map(({ requirement_id, required, fulfillment_mode }) => ({
      requirement_id,
      required,
      fulfillment_mode,
    })),
  }
}

function describeAssembly({ halt }: Production, hasNeeds: boolean): PromoCreationRecord['assembly'] {
  // A halt in the assembly goes before everything else, even if the needs are there. It is also
  // the one case that can be retried.
  const isBlocked = halt === 'assembly'
  const preparing = hasNeeds ? 'workbench_ready' : 'preparing'
  return {
    state: isBlocked ? 'blocked' : preparing,
    issue_code: isBlocked ? 'storyboard_draft_invalid' : null,
    next_attempt_at: null,
    retry_attempts: 0,
    last_retry_revision: null,
    can_retry: isBlocked,
  }
}

function describeFirstAssets(production: Production, atMs: number): PromoFirstAssets {
  const items = production.cast.things.map(({ requirementId, kind }): PromoFirstAssets['items'][number] => {
    const operationKey = firstKeyOf(production, requirementId)
    const drawing = production.generations.find((one) => one.operationKey === operationKey)
    // Without a drawing this is undefined, which ends up as "queued" below, with no operation key.
    const state = drawing && describeGeneration(production, drawing, atMs).state
    // "generating" is told just while the drawing runs. Any other state except
    // awaiting_confirmation reads as "queued".
    const working = state === 'running' ? 'generating' : 'queued'
    return {
      kind,
      state: state === 'awaiting_confirmation' ? 'ready' : working,
      target_id: requirementId,
      requirement_ids: [requirementId],
      operation_key: drawing ? operationKey : null,
      issue_code: null,
    }
  })
  // Before the production is prepared, the items worked out above are held back.
  if (!isPrepared(production, atMs)) return { state: 'waiting_requirements', items: [] }
  // One thing that isn't ready keeps the whole at "preparing".
  return { state: items.every(({ state }) => state === 'ready') ? 'ready' : 'preparing', items }
}

function describeBilling({ halt, billingRound, spentPoints }: Production, isDelivered: boolean) {
  // A time-out goes before delivery: the state is "timed_out" even if the film is stored, and only
  // then are points told as released. Spent points are told in either case.
  const isTimedOut = halt === 'timed_out'
  const running = isDelivered ? ('settled' as const) : ('active' as const)
  return {
    state: isTimedOut ? ('timed_out' as const) : running,
    round: billingRound,
    deadline: null,
    cost_pending: false,
    held_points: 0,
    settled_points: spentPoints,
    released_points: isTimedOut ? RELEASED_POINTS : 0,
  }
}
