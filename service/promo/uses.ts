/*
 * Turns a view that somebody looked at into a binding, in two steps. `startUse` notes the use and
 * its time, and `settleUses` decides it once 2.5 seconds have passed. No timer runs here: a use
 * stays pending, however old, until `settleUses` is called.
 */
import type { PromoAssetUse } from '@/features/promo/workbench/records/asset-use'
import { bind, notAdmitted, revisionOf } from './asset-sources'
import { versionOf } from './library'
import { now, type AssetUse, type Production, type PromoWorld } from './promo-world'

const USE_MS = 2500

/** Takes what was looked at, once for each key. */
export function startUse(promos: PromoWorld, production: Production, operationKey: string, viewRef: string): AssetUse {
  // A repeated key gets the first use back, even if it now names another view.
  const known = production.uses.get(operationKey)
  if (known) return known
  if (!production.views.has(viewRef)) throw notAdmitted()
  const use: AssetUse = { operationKey, viewRef, startedAtMs: now(promos) }
  production.uses.set(operationKey, use)
  return use
}

/** A choice that was made since the view was read keeps its place. */
export function settleUses(promos: PromoWorld, production: Production): void {
  // Uses are settled in the order they were started. If two expect revision 0 and the first moves
  // it to 1, the second ends as `unbound`.
  for (const use of production.uses.values()) {
    const seen = production.views.get(use.viewRef)
    // An outcome is final, as settled uses are skipped. A use started at 1000 is due from 3500.
    if (use.outcome || !seen || now(promos) < use.startedAtMs + USE_MS) continue
    const { requirement_id: requirementId, expected_binding_revision: expected } = seen.view
    const isCurrent = revisionOf(production, requirementId) === expected
    if (isCurrent) bind(promos, production, requirementId, seen.asset)
    use.outcome = isCurrent ? { revision: expected + 1 } : 'unbound'
  }
}

export function describeUse({ views }: Production, { operationKey, viewRef, outcome }: AssetUse): PromoAssetUse {
  const seen = views.get(viewRef)
  const bound = typeof outcome === 'object' ? outcome : undefined
  // Stays undefined without an outcome, which gives `pending` and `binding` below.
  const ending = outcome && (bound ? 'completed' : 'unbound')
  const libraryVersion = bound && seen ? seen.asset.libraryVersion : null
  return {
    operation_key: operationKey,
    view_ref: viewRef,
    requirement_id: seen?.view.requirement_id ?? null,
    state: ending ?? 'pending',
    phase: ending ?? 'binding',
    saved_to_library: libraryVersion !== null,
    library_version: libraryVersion,
    asset_version: bound ? versionOf(`asset-${operationKey}`.slice(0, 96)) : null,
    binding_revision: bound?.revision ?? null,
    issue_code: null,
    continuation: undefined,
  }
}

export const describeUses = (production: Production): PromoAssetUse[] =>
  [...production.uses.values()].map((use) => describeUse(production, use))
