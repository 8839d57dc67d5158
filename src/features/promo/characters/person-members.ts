/*
 * Derives what the wizard displays from the journal, the sheet action, the known uses, the
 * selections and the preview. It keeps no state of its own and changes none, so the values follow
 * their sources. The central question is whether something pending blocks the creator: the list of
 * people being drawn feeds that answer, because a drawing the server is known to be working on
 * need not hold up other assets.
 */
import { computed } from 'vue'
import { isPaused, personGenerationOutcome } from './generated-persons'
import type { GeneratingPerson } from './library-items'
import { operationKeyOf, type PersonGenerationRequest } from './person-operations'
import type { PersonParts } from './person-parts'
import { isRoleSeen } from './person-periods'
import { characterName } from './person-strip'
import { isUseSettled } from './role-binding'

/** What the wizard shows of persons, as it follows from everything else. */
export function createPersonMembers(parts: PersonParts) {
  const { context, activity, journal, uses, selections, previews, roleThumbnails, generation } = parts

  // The action of the sheet comes first. Without one, a pending confirmation counts only if both
  // its person and its role match the preview, so one for the same person in another role gives
  // undefined.
  const action = computed((): 'confirm' | 'complete' | undefined => {
    if (activity.action.value) return activity.action.value.kind
    const pending = journal.pending.value
    const shown = previews.preview.value
    const isOfShown = pending?.kind === 'confirm' && pending.person === shown?.personId && pending.role === shown.roleId
    return isOfShown ? 'confirm' : undefined
  })
  const generationInput = computed((): PersonGenerationRequest | null => generation.input())
  // A pending drawing alone isn't enough: there must also be a request to go with it.
  const isReadback = computed(() => journal.pending.value?.kind === 'generate' && generationInput.value !== null)

  /** The server has stopped, and goes on once somebody asks for it. */
  function isHeldUp(): boolean {
    const key = journal.pending.value && operationKeyOf(journal.pending.value)
    // A use that is blocked but already counts as failed is left out, as it has nothing to
    // continue.
    return key !== null && uses.find(key)?.state === 'blocked' && !uses.hasFailed(key)
  }

  const generatingPeople = computed((): GeneratingPerson[] => {
    const workspace = context.workspace()
    // A use can still be marked pending when its outcome is known, so both are checked.
    const running = uses.uses.value.filter(
      (use) =>
        use.kind === 'person-generation' &&
        use.state === 'pending' &&
        personGenerationOutcome(use) === null &&
        isRoleSeen(workspace?.requirements ?? [], use.role_id),
    )
    // A display name of nothing but spaces is trimmed to empty and falls through to the general
    // word.
    return uses.newestFirst(running).map((use) => ({
      key: use.operation_key,
      name: characterName(use, workspace) ?? (use.display_name.trim() || '人物'),
    }))
  })

  /** The server is at work on all that is pending, and tells when it has ended. */
  function isOnlyDrawing(): boolean {
    const pending = journal.pending.value
    if (pending?.kind !== 'generate' || activity.action.value) return false
    // The key must be in the list above. Until the server's use for a new drawing is known there,
    // the drawing holds up everything else, and so does any action in the sheet.
    return generatingPeople.value.some((person) => person.key === operationKeyOf(pending))
  }

  return {
    action,
    generatingPeople,
    generationInput,
    generationReadback: isReadback,
    generationRecoveryLabel: computed(() => {
      const use = uses.find(generationInput.value?.operation_key ?? '')
      // Continuing is offered only for a paused drawing that is still pending here; otherwise the
      // label says retry.
      return isReadback.value && use && isPaused(use) ? '继续生成' : '重试'
    }),
    pending: computed(parts.isPending),
    /** Other assets have to wait for it, too. */
    isHoldingUp: computed(() => parts.isPending() && !isOnlyDrawing()),
    /** The person on the screen has to wait for something. */
    previewPending: computed(() => parts.isPending() && !parts.isOtherDrawn()),
    recoverable: computed(
      () => activity.recoverable.value || isHeldUp() || previews.preview.value?.operation?.state === 'blocked',
    ),
    confirmedPreview: computed(parts.isConfirmed),
    confirmationPending: computed((): boolean => {
      // Three sources are asked in turn, since a confirmation can outlast its journal entry: the
      // journal, then the sheet's own action while it is busy or its use needs a refresh, then the
      // use shown in the preview until it is settled.
      if (journal.pending.value?.kind === 'confirm') return true
      const own = activity.action.value
      const isConfirming =
        own?.kind === 'confirm' && (activity.busy.value || parts.needsRefresh(uses.find(own.operation)))
      const operation = previews.preview.value?.operation
      return isConfirming || (operation?.kind === 'person-role' && !isUseSettled(operation))
    }),
    selected: computed(parts.selectedPerson),
    selectedPersons: computed((): Readonly<Record<string, string>> =>
      Object.fromEntries(
        Object.entries(selections.selections.value).map(([roleId, { receipt }]) => [roleId, receipt.person_id]),
      ),
    ),
    selectedTiles: computed(roleThumbnails.tiles),
    /** The requirements that have somebody. */
    coverage: computed((): Readonly<Record<string, 'registered_bindable'>> =>
      Object.fromEntries(
        Object.values(selections.selections.value)
          .flatMap(({ receipt }) => Object.keys(receipt.bindings))
          .map((requirementId) => [requirementId, 'registered_bindable'] as const),
      ),
    ),
  }
}
