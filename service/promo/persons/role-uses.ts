/*
 * Gives a person to a role in steps. A view is kept first, with the revisions that its looks had
 * at that moment; a use then points to the view, and settling it later either binds the person or
 * leaves the role alone if those revisions have changed. Views and uses live in the production's
 * persons, while the bindings are the production's own. A use is described from its stored
 * outcome, so settleRoleUses has to run before a finished use shows as such. Batches bind at once,
 * without the wait and the comparison.
 */
import type {
  PersonPeriod,
  PersonRecord,
  PersonUse,
  PersonViewPeriod,
  RoleBinding,
} from '@/features/promo/characters/person-records'
import { hashOf } from '../../creation/stories/story-world'
import { bind, notAdmitted, revisionOf } from '../asset-sources'
import { identityIdOf } from '../casting'
import { versionOf } from '../library'
import { now, type Production, type PromoWorld } from '../promo-world'
import { findPerson } from './preparations'
import { keepPerson } from './known-persons'
import type { KeptView, RoleUse } from './person-state'

/**
 * The least time in milliseconds that a use stays pending: one started at 10000 is settled by the
 * first call of settleRoleUses at 12500 or later.
 */
const USE_MS = 2500

export const requireRole = ({ cast }: Production, roleId: unknown) => {
  const role = cast.roles.find((one) => one.roleId === roleId)
  if (!role) throw notAdmitted()
  return role
}

/**
 * The fields left out are those that keepView works out itself, so no caller can pass old ones.
 */
type Seen = Omit<KeptView, 'view_ref' | 'view_digest' | 'state' | 'expected_bindings'>

/** A person exactly as it will be confirmed. */
export function keepView(production: Production, seen: Seen): KeptView {
  // The revisions of all bindings go into the digest, not just those of this role. The same person
  // asked for again gets the same reference while nothing was bound in between, and another one
  // afterwards.
  const digest = hashOf([seen, [...production.bindings].map(([id, { revision }]) => [id, revision])])
  const looks = seen.periods.flatMap((period) => period.requirement_ids)
  // These are what settleRoleUses compares with later; they have to be read now, while they match
  // what the creator sees.
  const expected_bindings = Object.fromEntries(looks.map((id) => [id, revisionOf(production, id)]))
  const view_ref = `person-view-${digest.slice(0, 40)}`
  const view: KeptView = { ...seen, view_ref, view_digest: digest, state: 'ready', expected_bindings }
  production.persons.views.set(view_ref, view)
  return view
}

/**
 * A drawn picture has no library version yet, so one is made from the reference of its first
 * medium. bindPerson saves this version and renewView looks for it, so both have to derive it
 * here.
 */
const savedVersionOf = (period: PersonViewPeriod): PersonPeriod['library_version'] =>
  period.source_library ?? versionOf(`person-${period.media[0]?.media_version_ref}`)

/** Somebody as they were seen before, for the role as it is now; nothing when the library has them otherwise by now. */
export function renewView(promos: PromoWorld, production: Production, viewRef: string): KeptView | undefined {
  const view = production.persons.views.get(viewRef)
  if (!view) return undefined
  // The derived fields are taken off, so that keepView makes them anew from the bindings as they
  // are now.
  const { view_ref: _ref, view_digest: _digest, state: _state, expected_bindings: _bindings, ...seen } = view
  const saved = findPerson(promos, production.ownerId, view.person_id)?.periods.map(
    ({ library_version: { ref } }) => ref,
  )
  // Each period has to be in the library under the same version. If the person isn't there, saved
  // is undefined and a view with periods isn't renewed.
  const isStillSo = view.periods.every((period) => saved?.includes(savedVersionOf(period).ref))
  return isStillSo ? keepView(production, seen) : undefined
}

/** Somebody gets a role: its identity, and each of its looks. */
function bindPerson(promos: PromoWorld, production: Production, view: KeptView): Record<string, RoleBinding> {
  const { person_id: personId, periods } = view
  // What the view doesn't carry, such as the base media and the composition reference, is taken
  // over from the library's record if there is one.
  const known = findPerson(promos, production.ownerId, personId)
  const person: PersonRecord = {
    person_id: personId,
    display_name: view.display_name,
    display_path: undefined,
    base_media: known?.base_media ?? [],
    periods: periods.map((period) => ({
      period_id: period.period_id,
      label: period.label,
      definition: period.definition,
      media: period.media,
      library_version: savedVersionOf(period),
    })),
    composition_ref: known?.composition_ref ?? `composition-${personId}`,
    composition_revision: 1,
    base_library: known?.base_library ?? null,
  }
  keepPerson(promos, production.ownerId, person)
  const identity = identityIdOf(requireRole(production, view.role_id))
  const origin = 'library' as const
  const base = { origin, libraryVersion: person.base_library ?? versionOf(`identity-${personId}`) }
  // The identity is bound to the base media, which is an empty list for somebody who is new to the
  // library.
  bind(promos, production, identity, { ...base, media: person.base_media })
  for (const period of periods) {
    const asset = { origin, libraryVersion: savedVersionOf(period), media: period.media }
    // One age can serve several requirements, and each of them gets the same asset.
    for (const requirementId of period.requirement_ids) bind(promos, production, requirementId, asset)
  }
  const bound = [identity, ...periods.flatMap(({ requirement_ids }) => requirement_ids)]
  // Described only after all the binding is done, since the receipt has to hold the new revisions.
  // describeRoleUse tells by them whether the role was changed later.
  return Object.fromEntries(bound.map((requirementId) => [requirementId, describeBinding(production, requirementId)]))
}

function describeBinding({ bindings }: Production, requirement_id: string): RoleBinding {
  const binding = bindings.get(requirement_id)
  if (!binding) throw notAdmitted()
  return { requirement_id, binding_revision: binding.revision, library_version: binding.libraryVersion }
}

export function startRoleUse(
  promos: PromoWorld,
  production: Production,
  operationKey: string,
  viewRef: string,
): RoleUse {
  const { uses, views } = production.persons
  // A repeated key gives back the first use, even with another view, so a request that is sent
  // twice starts nothing new.
  const known = uses.find((use) => use.operationKey === operationKey)
  if (known) return known
  // A use without a view would stay pending, as settleRoleUses passes over it.
  if (!views.has(viewRef)) throw notAdmitted()
  const use: RoleUse = { operationKey, viewRef, startedAtMs: now(promos) }
  uses.push(use)
  return use
}

/** What was chosen for the role since the view was made keeps its place. */
export function settleRoleUses(promos: PromoWorld, production: Production): void {
  for (const use of production.persons.uses) {
    const view = production.persons.views.get(use.viewRef)
    // An outcome is decided once and kept; later changes to the role only affect how it is
    // described.
    if (use.outcome || !view || now(promos) < use.startedAtMs + USE_MS) continue
    // Uses are settled in the order they came. If two expect the same look at revision 0 and
    // binding the first changes that revision, the second ends as unbound.
    const isCurrent = Object.entries(view.expected_bindings).every(
      ([id, revision]) => revisionOf(production, id) === revision,
    )
    use.outcome = isCurrent ? { bindings: bindPerson(promos, production, view) } : 'unbound'
  }
}

/** As part of a batch, which has checked the choices itself. */
export function confirmAtOnce(
  promos: PromoWorld,
  production: Production,
  { operationKey, viewRef }: Pick<RoleUse, 'operationKey' | 'viewRef'>,
): void {
  const view = production.persons.views.get(viewRef)
  // Without a view nothing is bound and no use is recorded.
  if (!view) return
  const outcome = { bindings: bindPerson(promos, production, view) }
  // The outcome is there from the start, so settleRoleUses leaves this use alone.
  production.persons.uses.push({ operationKey, viewRef, startedAtMs: now(promos), outcome })
}

export function describeRoleUse(production: Production, { operationKey, viewRef, outcome }: RoleUse): PersonUse {
  const view = production.persons.views.get(viewRef)
  const use = {
    operation_key: operationKey,
    view_ref: viewRef,
    kind: 'person-role',
    role_id: view?.role_id ?? '',
    person_id: view?.person_id,
    display_name: view?.display_name ?? '',
  }
  if (!view || outcome === undefined) return { ...use, state: 'pending' } as PersonUse
  if (outcome === 'unbound') return { ...use, state: 'unbound', issue_code: 'person_review_required' } as PersonUse
  const { bindings } = outcome
  const requirementIds = Object.keys(bindings)
  // A single look that was bound anew since is enough to make the whole use superseded.
  const isCurrent = requirementIds.every((id) => revisionOf(production, id) === bindings[id]?.binding_revision)
  const { role_id, person_id } = view
  // The receipt keeps the revisions from when the role was given, while current_bindings are read
  // now; the two differ once a use is superseded.
  return {
    ...use,
    state: 'completed',
    binding_state: isCurrent ? 'current' : 'superseded',
    receipt: { role_id, person_id, composition_ref: `composition-${person_id}`, bindings },
    current_bindings: requirementIds.map((id) => ({
      ...describeBinding(production, id),
      media: production.bindings.get(id)?.media ?? [],
    })),
  } as PersonUse
}
