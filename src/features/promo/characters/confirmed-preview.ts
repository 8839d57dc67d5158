import type { PersonPreview, StagedPersonConfirmation } from './person-library-types'
import type { RoleSelections } from './role-selections'
import { previewFingerprint } from './staged-person'

/** Whether the person in the sheet, exactly as shown there, is the one who was chosen for the role. */
export function isConfirmedPreview(
  shown: PersonPreview | null,
  roleId: string | undefined,
  staged: StagedPersonConfirmation | null | undefined,
  selections: RoleSelections,
): boolean {
  if (!shown || shown.roleId !== roleId) return false
  const { personId, person, view } = shown
  if (staged) return staged.personId === personId && staged.imageFingerprint === previewFingerprint(shown)
  if (person) return selections.holdsPeriods(personId, person.periods, roleId)
  const selection = selections.of(roleId)
  return view !== undefined && selection?.use.view_ref === view.view_ref && selection.receipt.person_id === personId
}
