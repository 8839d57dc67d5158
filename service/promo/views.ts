/*
 * Builds the views that a use later refers to. A view's identity is the hash of its query:
 * `prepareView` stores the view under it, and `describeSnapshot` works out the same reference to
 * look it up. A view is complete as soon as it is stored, but `findView` holds its contents back
 * until the ready time.
 */
import type { PromoUseView } from '@/features/promo/workbench/records/asset-use'
import type { PromoPreparationSnapshot } from '@/features/promo/workbench/records/preparation-snapshot'
import { hashOf } from '../creation/stories/story-world'
import { findAsset, notAdmitted } from './asset-sources'
import { scopeOf } from './batches'
import { needsOf } from './casting'
import { now, type ChosenAsset, type Production, type PromoWorld } from './promo-world'

type Query = Record<string, unknown>

/**
 * The operation key is left out, so the same query under another key meets the same view. Every
 * other field counts, the expected revision included.
 */
const keyOf = ({ operation_key: _key, ...query }: Query): string => hashOf(query)

function describeView(production: Production, query: Query, asset: ChosenAsset): PromoUseView {
  // The requirement must be one that the present cast has; otherwise nothing is stored.
  const need = needsOf(production.cast).find((one) => one.requirement_id === query.requirement_id)
  if (!need) throw notAdmitted()
  const { id, workId, versionId, title } = production
  const { requirement_id, kind, entity_ref, look_ref, definition } = need
  const view_ref = `view-${keyOf(query).slice(0, 40)}`
  return {
    view_ref,
    state: 'ready',
    phase: 'view_ready',
    view_digest: hashOf([view_ref, asset.media]),
    requirement_id,
    expected_binding_revision: Number(query.expected_binding_revision ?? 0),
    origin: asset.origin,
    save_to_personal_library: asset.origin === 'new_result',
    purpose_version: 'promo-personal-library-use.v1',
    source: { work_id: workId, version_id: versionId, title },
    dependencies: [],
    issue_code: null,
    subject: {
      schema_version: 'recognition-subject.v1',
      canonical_version: 'canonical-v1',
      project_id: id,
      subject_ref: entity_ref,
      look_ref,
      kind,
      definition,
      media: asset.media,
      relations: [],
      dependencies: [],
    },
    subject_digest: hashOf([definition, asset.media]),
    character: undefined,
  }
}

/** The same candidate at the same revision is the same view. */
export function prepareView(promos: PromoWorld, production: Production, query: Query): PromoUseView {
  const asset = findAsset(promos, production, query)
  const view = describeView(production, query, asset)
  const known = production.views.get(view.view_ref)
  // The first ready time is kept, so asking again does not restart the wait. With `viewSeconds` at
  // 3, a view prepared at 10000 is ready at 13000, even if it is prepared again at 12000.
  const readyAtMs = known?.readyAtMs ?? now(promos) + promos.viewSeconds * 1000
  production.views.set(view.view_ref, { view, asset, readyAtMs })
  return findView(promos, production, view.view_ref) ?? view
}

/** As far as it is made. */
export function findView(promos: PromoWorld, { views }: Production, viewRef: string): PromoUseView | undefined {
  const known = views.get(viewRef)
  // An unknown reference gives undefined, a ready view comes back whole.
  if (!known || now(promos) >= known.readyAtMs) return known?.view
  const nothing = { view_digest: null, subject: null, subject_digest: null }
  // Changes a copy: the stored view keeps its digests and subject for when it is ready.
  return { ...known.view, ...nothing, state: 'pending', phase: 'preparing' }
}

/** One answer for each candidate, in their order. What nobody has prepared is missing. */
export function describeSnapshot(
  promos: PromoWorld,
  production: Production,
  queries: readonly Query[],
): PromoPreparationSnapshot {
  return {
    scope_revision: scopeOf(production),
    revision: hashOf([...production.bindings]),
    items: queries.map((query) => {
      // The reference must be cut to 40 characters just as in `describeView`, or prepared views
      // would be reported as missing.
      const view = findView(promos, production, `view-${keyOf(query).slice(0, 40)}`) ?? null
      return { candidate_key: keyOf(query), state: view?.state ?? 'missing', view, issue_code: null }
    }),
  }
}
