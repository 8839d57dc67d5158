/*
 * Judges whether a person's confirmed role still holds in the production, and offers helpers for
 * comparing uses, views and assets. `checkRoleBinding` takes the receipt of a completed role use,
 * makes sure that it covers exactly the requirements the role has now, has `checkBinding` judge
 * each one, and folds the answers into one state. The functions keep no state and don't change
 * their arguments, so the result depends only on the use and the workspace passed in.
 */
import { sameCanonical } from '@/lib/canonical'
import type {
  PromoCoverageItem,
  PromoRequirement,
  PromoSelectedAsset,
  PromoWorkspace,
} from '../workbench/records/promo-workspace'
import { isSeparatelyFulfilled } from '../workbench/requirement-rules'
import { mediaVersionIdentity, sortedMediaIdentities } from './person-media'
import type { PersonRoleReceipt, PersonUse, PersonViewPeriod, RoleBinding } from './person-records'

/**
 * "current": the production shows exactly this choice. "behind": it hasn't seen the choice yet. "superseded": it knows a newer
 * one. "irrelevant": the choice is none of this production's, or the role needs something else by now.
 */
export interface RoleBindingCheck {
  state: 'irrelevant' | 'superseded' | 'unverified' | 'behind' | 'current'
  needsRefresh: boolean
}

/**
 * An unbound use is settled too, though it gives nobody a role: `roleReceiptOf` asks for
 * "completed".
 */
export const isUseSettled = ({ state }: PersonUse): boolean => state === 'completed' || state === 'unbound'

/** Of a person who was given a role for good. */
export const roleReceiptOf = ({ kind, state, receipt }: PersonUse): PersonRoleReceipt | undefined =>
  kind === 'person-role' && state === 'completed' && receipt && 'bindings' in receipt ? receipt : undefined

/** Who a character is and how they look: one person serves them all. */
export const requirementsOfRole = (requirements: readonly PromoRequirement[], roleId: string): PromoRequirement[] =>
  requirements.filter(
    (one) =>
      one.entity_ref === roleId &&
      (one.kind === 'character_identity' || one.kind === 'character_look') &&
      isSeparatelyFulfilled(one),
  )

const IRRELEVANT: RoleBindingCheck = { state: 'irrelevant', needsRefresh: false }
const SUPERSEDED: RoleBindingCheck = { state: 'superseded', needsRefresh: false }

export function checkRoleBinding(use: PersonUse, workspace: PromoWorkspace | null | undefined): RoleBindingCheck {
  const receipt = roleReceiptOf(use)
  if (!receipt || !workspace) return IRRELEVANT
  const ids = requirementsOfRole(workspace.requirements, receipt.role_id).map((one) => one.requirement_id)
  // Both lists are sorted before they are compared, so neither the order of the requirements nor
  // that of the receipt's keys matters. This sorts a fresh array, not the workspace.
  ids.sort()
  // The sets must be equal: one requirement more or less than the receipt binds makes the choice
  // irrelevant, and so does a role with no such requirements left. Past this line each id has a
  // binding.
  if (ids.length === 0 || !sameCanonical(ids, Object.keys(receipt.bindings).sort())) return IRRELEVANT
  const checks = ids.map((requirementId) =>
    checkBinding(
      receipt.bindings[requirementId] as RoleBinding,
      workspace.coverage.items.find((item) => item.requirement_id === requirementId),
      workspace.selected_assets.find((asset) => asset.requirement_id === requirementId),
    ),
  )
  const states = checks.map(({ state }) => state)
  // One superseded requirement decides for the whole role and rules out a refresh, even if another
  // one asks for it.
  if (states.includes('superseded')) return SUPERSEDED
  // Unverified outweighs behind. With one of each the state is "unverified", but the refresh that
  // "behind" asks for is kept below.
  const state = (['unverified', 'behind'] as const).find((one) => states.includes(one)) ?? 'current'
  return { state, needsRefresh: checks.some((check) => check.needsRefresh) }
}

function checkBinding(
  binding: RoleBinding,
  coverage: PromoCoverageItem | undefined,
  selected: PromoSelectedAsset | undefined,
): RoleBindingCheck {
  const { binding_revision: revision, library_version: version } = binding
  if (!coverage) return { state: 'unverified', needsRefresh: revision > 0 }
  // With a receipt at revision 2, coverage at 3 means a newer choice and coverage at 1 means that
  // the production lags behind. Only equal revisions go on to the comparison of the selected
  // asset.
  if (coverage.binding_revision > revision) return SUPERSEDED
  if (coverage.binding_revision < revision) return { state: 'behind', needsRefresh: true }
  // The revision alone doesn't prove the choice: the selected asset must carry the same library
  // version as well.
  const isSelected = selected?.binding_revision === revision && sameCanonical(selected.library_version, version)
  if (coverage.state === 'registered_bindable' && isSelected) return { state: 'current', needsRefresh: false }
  const mayBeSelected = coverage.state === 'registered_bindable' || coverage.state === 'awaiting_selection'
  // A refresh is asked for only where the selection can still appear. If the asset is already
  // selected, or the coverage is in some other state, the result stays unverified without one.
  return { state: 'unverified', needsRefresh: !isSelected && mayBeSelected }
}

export const isRoleBindingCurrent = (use: PersonUse, workspace: PromoWorkspace): boolean =>
  checkRoleBinding(use, workspace).state === 'current'

/** What the server thought of the choice when it was asked doesn't stay true. */
export function withoutBindingState(use: PersonUse): PersonUse {
  // Returns the same object when there is nothing to strip, so comparisons by identity see no
  // change.
  if (use.current_bindings === undefined && use.binding_state === undefined) return use
  const { current_bindings: _bindings, binding_state: _state, ...kept } = use
  return kept
}

/** The view that a confirmation shows: the one that it takes over, or its own. */
export const confirmSourceViewRef = (body: { source_view_ref: string } | { view_ref: string }): string =>
  'source_view_ref' in body ? body.source_view_ref : body.view_ref

export function viewPeriodMatchesAsset(asset: PromoSelectedAsset, period: PersonViewPeriod): boolean {
  // A shot reference replaces the media of the period in the comparison; the two aren't combined.
  const media = period.shot_reference ? [period.shot_reference.media] : period.media
  return (
    period.requirement_ids.includes(asset.requirement_id) &&
    sameCanonical(sortedMediaIdentities(asset.media), sortedMediaIdentities(media))
  )
}

export const viewAssetKey = (viewRef: string, asset: PromoSelectedAsset): string =>
  JSON.stringify([
    viewRef,
    asset.requirement_id,
    asset.binding_revision,
    asset.media.map((medium) => JSON.stringify(mediaVersionIdentity(medium))).sort(),
  ])
