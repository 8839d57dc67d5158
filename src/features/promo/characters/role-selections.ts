/*
 * Holds one selection per role in shallow Vue state and decides which person uses may enter it. A
 * recompute first drops entries that the given workspace no longer bears out, then lets uses in by
 * their superseded mark, the highest revisions noted so far and the role binding check. Compare
 * takes a second path: when a use carries newer bindings than the workspace, it builds an advanced
 * copy and recomputes with that. The methods share the revision map, the key sets and the
 * confirmed generations, so the outcome depends on what was noted before.
 */
import { shallowReactive, shallowRef } from 'vue'
import { canonicalText, sameCanonical } from '@/lib/canonical'
import {
  decodePromoSelectedAssets,
  type PromoSelectedAsset,
  type PromoWorkspace,
} from '../workbench/records/promo-workspace'
import type { PersonPeriod, PersonRoleReceipt, PersonUse, RoleBinding } from './person-records'
import { findPeriodByLabel, looksOfRole } from './person-periods'
import { requirementAgeStage } from '../workbench/requirement-rules'
import { checkRoleBinding, requirementsOfRole, roleReceiptOf } from './role-binding'

/** Who plays a role, and the production in which that is so. */
export interface RoleSelection {
  use: PersonUse
  receipt: PersonRoleReceipt
  /**
   * An entry that survives a recompute keeps the workspace it entered with, which may be older
   * than the one passed last.
   */
  workspace: PromoWorkspace
}

const MAX_BINDINGS = 129

/**
 * The workspace isn't compared, so an entry rebuilt from a fresh read with the same view and
 * bindings still counts as the same. Two undefined values are the same too.
 */
export const isSameSelection = (one: RoleSelection | undefined, other: RoleSelection | undefined): boolean =>
  one === other ||
  (one !== undefined &&
    other !== undefined &&
    one.use.view_ref === other.use.view_ref &&
    sameCanonical(one.receipt.bindings, other.receipt.bindings))

/** The looks that were chosen for a role, with their pictures. */
export const selectedLooks = ({ receipt, workspace }: RoleSelection): PromoSelectedAsset[] => {
  // An asset must pass both tests: the receipt binds its requirement, and that requirement is a
  // look of this role. Another bound requirement is left out here.
  const looks = new Set(looksOfRole(workspace.requirements, receipt.role_id).map((look) => look.requirement_id))
  return workspace.selected_assets.filter(
    ({ requirement_id: requirementId }) => requirementId in receipt.bindings && looks.has(requirementId),
  )
}

const bindingsOf = ({ bindings }: PersonRoleReceipt): RoleBinding[] => Object.values(bindings)

/** There may be two thousand, and they seldom change. */
const requirementTexts = new WeakMap<object, string>()
/**
 * The text is kept by the identity of the array, so an array changed in place would still give its
 * old text. The weak key lets an entry go once its array is unreachable.
 */
export function requirementsText({ requirements }: PromoWorkspace): string {
  const text = requirementTexts.get(requirements) ?? canonicalText(requirements)
  requirementTexts.set(requirements, text)
  return text
}

export type RoleSelections = ReturnType<typeof createRoleSelections>

/** Keeps who plays which role: what the server has confirmed, and this production shows. */
export function createRoleSelections() {
  const selections = shallowRef<Readonly<Record<string, RoleSelection>>>({})
  /** The highest revision that was seen of each requirement's choice. An older one never counts again. */
  const revisions = new Map<string, number>()
  let knownRequirements = ''
  // These sets are reactive, so computed values that ask about a use run again when its key is
  // added. The revision map is a plain one and triggers nothing.
  const superseded = shallowReactive(new Set<string>())
  const verified = shallowReactive(new Set<string>())
  /** Who was drawn and then confirmed for a role, as role and generation. */
  const confirmedGenerations = shallowReactive(new Map<string, string>())

  // An equal revision passes, and a requirement not noted yet counts as 0. With 4 noted, a receipt
  // at 4 passes, while a single binding at 3 rejects the whole receipt.
  const isNewest = (receipt: PersonRoleReceipt): boolean =>
    bindingsOf(receipt).every((one) => one.binding_revision >= (revisions.get(one.requirement_id) ?? 0))

  // Revisions are compared only within the same requirements, so a changed text clears them first.
  // After that the maximum keeps a late, older workspace from lowering a number: 5 noted and 3
  // read leaves 5.
  function noteRevisions(workspace: PromoWorkspace): void {
    const text = requirementsText(workspace)
    if (text !== knownRequirements) revisions.clear()
    knownRequirements = text
    for (const { requirement_id: requirementId, binding_revision: revision } of workspace.coverage.items) {
      revisions.set(requirementId, Math.max(revision, revisions.get(requirementId) ?? 0))
    }
  }

  // Staying is easier than entering: 'behind' is enough here, while recompute asks for 'current'.
  // The role's requirements must be unchanged, and the same workspace object skips that costly
  // comparison.
  function stillHolds({ use, receipt, workspace: known }: RoleSelection, workspace: PromoWorkspace): boolean {
    const ofRole = ({ requirements }: PromoWorkspace) => requirementsOfRole(requirements, receipt.role_id)
    const isSameRole = known === workspace || sameCanonical(ofRole(known), ofRole(workspace))
    return isSameRole && ['current', 'behind'].includes(checkRoleBinding(use, workspace).state)
  }

  // One lower revision is enough to make a receipt older. A requirement that the known receipt
  // doesn't bind counts as 0 and can't do so.
  const isOlder = (receipt: PersonRoleReceipt, known: RoleSelection | undefined): boolean =>
    known !== undefined &&
    bindingsOf(receipt).some(
      (one) => one.binding_revision < (known.receipt.bindings[one.requirement_id]?.binding_revision ?? 0),
    )

  function recompute(workspace: PromoWorkspace | null, uses: readonly PersonUse[]): void {
    if (!workspace) return
    // This must come before the loop, since isNewest reads the revisions noted here.
    noteRevisions(workspace)
    const next = new Map(Object.entries(selections.value).filter(([, one]) => stillHolds(one, workspace)))
    for (const use of uses) {
      const receipt = roleReceiptOf(use)
      if (!receipt || superseded.has(use.operation_key) || !isNewest(receipt)) continue
      // The map already holds what this loop has set, so uses of the same role compete with one
      // another. Of two with equal revisions, the later in the list wins.
      if (checkRoleBinding(use, workspace).state !== 'current' || isOlder(receipt, next.get(receipt.role_id))) continue
      next.set(receipt.role_id, { use, receipt, workspace })
    }
    selections.value = Object.fromEntries(next)
  }

  // A decoding failure becomes undefined, which makes compare answer false instead of throwing.
  function readCurrentBindings(use: PersonUse): PromoSelectedAsset[] | undefined {
    try {
      return decodePromoSelectedAssets(use.current_bindings, MAX_BINDINGS)
    } catch {
      return undefined
    }
  }

  /** The production as it must look by now, going by what the server says of this choice. */
  function advance(workspace: PromoWorkspace, assets: readonly PromoSelectedAsset[]): PromoWorkspace {
    const chosen = new Map(assets.map((asset) => [asset.requirement_id, asset]))
    // Builds a copy and leaves the given workspace untouched. The requirements array stays the
    // same object, so its cached text is found again and its revisions aren't cleared by a changed
    // text.
    return {
      ...workspace,
      selected_assets: [...workspace.selected_assets.filter((asset) => !chosen.has(asset.requirement_id)), ...assets],
      coverage: {
        ...workspace.coverage,
        items: workspace.coverage.items.map((item) => {
          const asset = chosen.get(item.requirement_id)
          return asset ? { ...item, state: 'registered_bindable', binding_revision: asset.binding_revision } : item
        }),
      },
    }
  }

  return {
    selections,
    confirmGeneration: (roleId: string, generation: string): void =>
      void confirmedGenerations.set(`${roleId}|${generation}`, generation),
    isConfirmedFor: (roleId: string, generation: string): boolean =>
      confirmedGenerations.has(`${roleId}|${generation}`),
    // Searches the values, so it answers for a generation under whatever role it was confirmed,
    // while isConfirmedFor needs the exact pair.
    isConfirmed: (generation: string): boolean => [...confirmedGenerations.values()].includes(generation),
    recompute,
    of: (roleId: string | undefined): RoleSelection | undefined => selections.value[roleId ?? ''],
    isSuperseded: (use: PersonUse): boolean => superseded.has(use.operation_key),
    supersede(use: PersonUse): void {
      superseded.add(use.operation_key)
    },
    /** The choice was seen in the production. */
    verify: (use: PersonUse): void => void verified.add(use.operation_key),
    /** Whether the production must be read again before this choice shows in it. */
    needsRefresh(use: PersonUse, workspace: PromoWorkspace | null): boolean {
      // A use without a role receipt, a superseded one and a verified one need no refresh,
      // whatever the binding check would say.
      const receipt = roleReceiptOf(use)
      if (!receipt || superseded.has(use.operation_key) || verified.has(use.operation_key)) return false
      return isNewest(receipt) && checkRoleBinding(use, workspace).needsRefresh
    },
    /** What the server says of the choice itself may be newer than the production. Then that counts. */
    compare(
      use: PersonUse,
      workspace: PromoWorkspace | null,
      uses: readonly PersonUse[],
    ): false | 'current' | 'advanced' {
      const receipt = roleReceiptOf(use)
      const isTold = use.current_bindings !== undefined && use.binding_state !== 'unknown'
      if (!workspace || !receipt || !isTold || superseded.has(use.operation_key)) return false
      const assets = readCurrentBindings(use)
      // The length test catches a binding that the server no longer names, which comparing the
      // assets one by one would miss. Revision and library version must both agree.
      const isSame =
        assets?.length === bindingsOf(receipt).length &&
        assets.every((asset) => {
          const own = receipt.bindings[asset.requirement_id]
          const isSameRevision = own?.binding_revision === asset.binding_revision
          return isSameRevision && sameCanonical(own?.library_version, asset.library_version)
        })
      if (!assets || !isSame || !isNewest(receipt)) return false
      const { state } = checkRoleBinding(use, workspace)
      // Only 'behind' goes on to the advanced copy. 'current' is passed back as it is, and other
      // states give false.
      if (state !== 'behind') return state === 'current' && 'current'
      const advanced = advance(workspace, assets)
      // The copy has to pass the same check before it may replace anything in the selections.
      if (checkRoleBinding(use, advanced).state !== 'current') return false
      recompute(advanced, uses)
      // Recompute may still refuse this use, for instance when it isn't in the list or a newer one
      // holds the role. The answer is therefore read back from the selections.
      return selections.value[receipt.role_id]?.use.operation_key === use.operation_key && 'advanced'
    },
    // The use isn't marked as superseded, so a later recompute that is handed it can let it in
    // again.
    remove(use: PersonUse): void {
      const others = Object.entries(selections.value).filter(([, one]) => one.use.operation_key !== use.operation_key)
      selections.value = Object.fromEntries(others)
    },
    /** Whether the library still holds exactly what was chosen. */
    holdsPeriods(personId: string, periods: readonly PersonPeriod[], roleId: string): boolean {
      const selection = selections.value[roleId]
      if (selection?.receipt.person_id !== personId) return false
      const { receipt, workspace } = selection
      const looks = looksOfRole(workspace.requirements, roleId).filter(
        (look) => look.requirement_id in receipt.bindings,
      )
      // Without the length test a role with no bound looks would count as held, because every is
      // true for an empty list.
      return (
        looks.length > 0 &&
        looks.every((look) => {
          const period = findPeriodByLabel(periods, requirementAgeStage(look) ?? '')
          return sameCanonical(period?.library_version, receipt.bindings[look.requirement_id]?.library_version)
        })
      )
    },
    reset(): void {
      selections.value = {}
      revisions.clear()
      knownRequirements = ''
      superseded.clear()
      verified.clear()
      confirmedGenerations.clear()
    },
  }
}
