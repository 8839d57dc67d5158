/*
 * Confirms many choices at once, as a batch that takes six seconds by the world's clock.
 * startBatch checks the command and finds its assets, but binds none of them; settleBatches does
 * that when the time is up, and describeBatch tells how far it is. There is no timer: a batch ends
 * when settleBatches is called late enough. handOver adds a handoff when the bindings have
 * changed, whether they came from a batch or one by one.
 */
import * as v from 'valibot'
import type { PromoAssetSnapshotCommand } from '@/features/promo/workbench/commands/local-confirmation'
import type { PromoAssetSnapshotReply } from '@/features/promo/workbench/controller/batch-confirmation'
import { hashOf } from '../creation/stories/story-world'
import { Refusal } from '../replies'
import { bind, findAsset, notAdmitted, revisionOf } from './asset-sources'
import { needsOf } from './casting'
import { versionOf } from './library'
import { viewOfChoice } from './persons/person-choices'
import { confirmAtOnce } from './persons/role-uses'
import { now, type Batch, type ChosenAsset, type Production, type PromoWorld } from './promo-world'

const BATCH_MS = 6000

/** What the confirmation of a whole batch is about. */
export const scopeOf = ({ id, cast }: Production): string => hashOf([id, cast])

/**
 * A batch without an outcome is still running. startBatch refuses a second one meanwhile, so there
 * is one at most.
 */
export const runningBatch = ({ batches }: Production): Batch | undefined =>
  [...batches.values()].find(({ outcome }) => !outcome)

type Choice = PromoAssetSnapshotCommand['choices'][number]
const seenSchema = v.object({ view: v.object({ view_ref: v.string() }) })

/** The very assets that were seen, by the requirements that get them. */
function assetsOf(promos: PromoWorld, production: Production, choice: Choice): [string, ChosenAsset][] {
  // Persons don't become assets here. startBatch keeps them in a list of their own, and
  // confirmAtOnce deals with them.
  if (choice.kind === 'person') return []
  const seen = v.safeParse(seenSchema, choice)
  // A choice that names a view gets the asset of that view or is refused; it doesn't fall back to
  // its query. A choice with neither fails in findAsset.
  const asset = seen.success
    ? production.views.get(seen.output.view.view_ref)?.asset
    : findAsset(promos, production, 'query' in choice && choice.query)
  if (!asset) throw notAdmitted()
  return [[choice.requirement_id, asset]]
}

/** The same command goes on with the same batch. Another one has to wait for it. */
export function startBatch(promos: PromoWorld, production: Production, command: PromoAssetSnapshotCommand): Batch {
  // This comes before all checks, so a repeated command gets its batch back even when the batch is
  // over or a video has started since.
  const known = production.batches.get(command.operation_key)
  if (known) return known
  if (runningBatch(production)) throw new Refusal(409, 'promo_review_asset_snapshot_original')
  if (command.scope_digest !== scopeOf(production)) throw new Refusal(409, 'promo_review_asset_snapshot_scope')
  if (production.video) throw new Refusal(409, 'promo_workbench_video_started')
  // If a requirement was seen at revision 1 and is at 2 now, somebody has chosen in between. The
  // batch is then stored with its outcome already set, so it never runs and binds nothing.
  const isStale = Object.entries(command.binding_revisions).some(([id, seen]) => revisionOf(production, id) !== seen)
  // Whatever is refused here is refused before the batch is stored, so the operation key stays
  // free.
  const assets = command.choices.flatMap((choice) => assetsOf(promos, production, choice))
  const persons = command.choices
    .filter(({ kind }) => kind === 'person')
    .map((choice) => ({ operationKey: choice.operation_key, viewRef: viewOfChoice(promos, production, choice) }))
  const batch: Batch = {
    command,
    assets,
    persons,
    startedAtMs: now(promos),
    ...(isStale && { outcome: 'review_required' }),
  }
  production.batches.set(command.operation_key, batch)
  return batch
}

/**
 * Needs that aren't required may stay without a binding.
 */
const isComplete = ({ cast, bindings }: Production): boolean =>
  needsOf(cast).every((need) => !need.required || bindings.has(need.requirement_id))

export function settleBatches(promos: PromoWorld, production: Production): void {
  const batch = runningBatch(production)
  if (!batch || now(promos) < batch.startedAtMs + BATCH_MS) return
  for (const person of batch.persons) confirmAtOnce(promos, production, person)
  for (const [requirementId, asset] of batch.assets) bind(promos, production, requirementId, asset)
  // This has to come after the loops, since it looks at the bindings they have made.
  batch.outcome = isComplete(production) ? 'completed' : 'review_required'
  if (batch.outcome === 'completed') handOver(production)
}

/** What hasn't changed since it was handed over still counts. */
function handOver(production: Production): void {
  const { id, handoffs, bindings } = production
  // bind raises a revision by one with each choice, so the sum grows with any of them. Revisions
  // 1, 1 and 2 make 4; after one more choice it is 5, and a new handoff is added. With the same
  // sum, calling this again adds nothing.
  const choices = [...bindings.values()].reduce((sum, { revision }) => sum + revision, 0)
  if (choices !== production.handedOverChoices) handoffs.push(versionOf(`handoff-${id}-${handoffs.length + 1}`))
  production.handedOverChoices = choices
}

/** Where assets are chosen one by one, or without anybody, they are handed over as soon as all are there. */
export function settleHandoff(production: Production): void {
  const { asset_confirmation_snapshot: isConfirmed, automatic_object_assets: areThingsMade } = production.capabilities
  // With automatic things and no roles, nobody is left to confirm a batch, so this counts as not
  // batched.
  const isBatched = isConfirmed && (!areThingsMade || production.cast.roles.length > 0)
  if (!isBatched && !production.video && isComplete(production)) handOver(production)
}

const targetOf = (choice: Choice): string => (choice.kind === 'person' ? choice.role_id : choice.requirement_id)

export function describeBatch(promos: PromoWorld, production: Production, batch: Batch): PromoAssetSnapshotReply {
  const { command, startedAtMs, outcome = 'pending' } = batch
  const { choices, operation_key } = command
  // Progress is worked out from the time alone: with four choices, 3200 of 6000 ms give 2.13, so
  // the first two are told as completed. Nothing is bound yet at that point.
  const done = Math.floor(((now(promos) - startedAtMs) / BATCH_MS) * choices.length)
  // A batch with an outcome lists all its choices, as an undefined end cuts nothing off.
  const items = choices.slice(0, outcome === 'pending' ? done : undefined).map((choice) => ({
    operation_key: choice.operation_key,
    kind: choice.kind,
    target_id: targetOf(choice),
    state: outcome === 'review_required' ? outcome : ('completed' as const),
  }))
  const [handoff] = production.handoffs.slice(-1)
  const isAlone = outcome === 'pending' && promos.hasBackgroundBatches
  const more = { ...(outcome === 'completed' && { handoff }), ...(isAlone && { background_pending: true }) }
  return { operation_key, state: outcome, items, ...more }
}
