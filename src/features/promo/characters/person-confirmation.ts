/*
 * Carries a confirmation in the sheet to one of two ends. `confirm` first turns away whatever is
 * busy, unfinished or already done, then either stages the choice through the context or sends it
 * directly. The direct way writes each operation to the journal before its request, so that an
 * unanswered one stays pending and can be tried again. Captured currencies guard the steps after
 * each wait, so that an answer for a sheet that has been left changes nothing in the next one.
 */
import { objectAssetProgress } from '../workbench/tiles/object-asset-progress'
import { toPromoWorkbenchError } from '../workbench/workbench-error'
import type { PersonActivity } from './person-activity'
import type { PersonWorkbenchClient } from './person-client'
import type { IsCurrent, PersonCurrency } from './person-currency'
import { isRefused, isReuseRefused, isRoleChanged } from './person-failures'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonPreview, PersonSheetAction } from './person-library-types'
import {
  operationRoleOf,
  type PendingOf,
  type PersonPreparationRequest,
  type PersonUseRequest,
  type PersonUseViewRequest,
} from './person-operations'
import type { PersonPreviews } from './person-preview'
import type { PersonUse, PersonUseView } from './person-records'
import type { PersonUses } from './person-uses'
import { isUseSettled, roleReceiptOf } from './role-binding'
import { choicesOf, showsSamePerson, stagePerson } from './staged-person'

interface ConfirmationOptions {
  context: Pick<PersonLibraryContext, 'workspace' | 'stagedPerson' | 'stageConfirmation'>
  currency: PersonCurrency
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  previews: PersonPreviews
  isPending(): boolean
  /** What is pending draws somebody else. */
  isOtherDrawn(): boolean
  /** The person in the sheet has the role already. */
  isConfirmed(): boolean
  isViewUsable(viewRef: string): boolean
  apply(use: PersonUse): Promise<void>
  close(): void
  schedulePoll(): void
}

const ROLE_CHANGED = '角色资料已变化，请重新打开人物预览后确认'

/** Gives a role to the person in the sheet: kept until all choices are sent together, or told to the server at once. */
export function createPersonConfirmation(options: ConfirmationOptions) {
  const { context, currency, activity, journal, uses, previews } = options

  /** Whether choices are sent together. Where props and scenes are still chosen by themselves, each goes alone. */
  function isStaged(): boolean {
    const workspace = context.workspace()
    const isSnapshot = workspace?.capabilities.asset_confirmation_snapshot === true
    // The second condition covers a workspace without the snapshot capability: if there is no
    // separate progress for objects, choices are staged all the same.
    return isSnapshot || objectAssetProgress(workspace, null) === null
  }

  async function stage(shown: PersonPreview): Promise<void> {
    const client = currency.client()
    if (!client) return
    const generation = shown.sourceGeneration ? uses.findGeneration(shown.sourceGeneration) : undefined
    const confirmation = stagePerson(shown, context.workspace(), client.key(), generation)
    // Throws if the session has ended, before the choice is handed to the context.
    client.check()
    await context.stageConfirmation(confirmation)
  }

  /** The server is still giving the role to the person who was chosen last. */
  const isRoleTaken = (roleId: string): boolean =>
    uses.uses.value.some((use) => use.kind === 'person-role' && use.role_id === roleId && !isUseSettled(use)) ||
    journal.openArchives(uses.isSettled).some((one) => one.kind === 'confirm' && one.role === roleId)

  /** Shows the view before it can be confirmed. */
  async function prepareUseView(
    client: PersonWorkbenchClient,
    body: PersonUseViewRequest,
    base: PersonPreview,
    isCurrent: IsCurrent,
  ): Promise<PersonUseView> {
    const operation: PendingOf<'view'> = {
      kind: 'view',
      body,
      role: base.roleId,
      person: base.personId,
      name: base.name,
    }
    // Written before the request: if the answer is lost, the entry still holds the operation key.
    journal.write(operation)
    const view = await client.api.prepareView(body)
    // Compared by identity, so any newer entry in the journal, even one of the same kind, keeps
    // this view from being shown or settled. The view is returned regardless, and callers must
    // check for themselves whether it is still current.
    const isWanted = (): boolean => isCurrent() && journal.pending.value === operation
    if (isWanted()) await previews.showUseView(view, base, isWanted)
    if (isWanted()) journal.settle(operation)
    return view
  }

  /** What was confirmed before and hasn't changed since. */
  function findEarlier({ person, roleId }: PersonPreview): PersonUse | undefined {
    // Without a composition there is nothing to compare, so an unchanged person can't be proved
    // and no earlier use is offered.
    if (!person?.composition_ref) return undefined
    const isEarlier = (use: PersonUse): boolean => {
      const receipt = roleReceiptOf(use)
      const isSame = receipt?.role_id === roleId && receipt.person_id === person.person_id
      return isSame && receipt.composition_ref === person.composition_ref && options.isViewUsable(use.view_ref)
    }
    return uses.newestFirst(uses.uses.value.filter(isEarlier))[0]
  }

  // Tries the shortest way first: a view with a digest already in the sheet is submitted as it is,
  // then an earlier use of the same composition is reused, and only then is a new view prepared.
  async function confirmAtOnce(shown: PersonPreview, client: PersonWorkbenchClient, action: PersonSheetAction) {
    const isCurrent = currency.capture('active', 'preview')
    const { roleId: role, personId: person } = shown
    const drawn = shown.operation?.kind === 'person-generation' ? shown.operation.operation_key : undefined
    const generation = shown.sourceGeneration ?? drawn

    async function submit(body: PersonUseRequest): Promise<void> {
      // The action gets the key before the request, so that the sheet's step and the journal entry
      // name the same operation.
      action.operation = body.operation_key
      journal.write({ kind: 'confirm', body, role, person, ...(generation && { generation }) })
      currency.end('operation')
      await options.apply(await client.api.confirm(body))
    }
    const submitView = ({ view_ref, view_digest }: PersonUseView): Promise<void> =>
      submit({ operation_key: client.key(), view_ref, view_digest: view_digest ?? '' })

    /** Gives way when the server wants the person to be looked at anew. */
    async function unless(isExpected: (failure: unknown) => boolean, work: () => Promise<void>): Promise<boolean> {
      try {
        await work()
        return true
      } catch (failure) {
        if (!isExpected(failure) || !isCurrent()) throw failure
        journal.write(null)
        return false
      }
    }

    async function readView(): Promise<PersonUseView | undefined> {
      let view: PersonUseView | undefined
      const preparation_ref = shown.preparation?.preparation_ref
      const choices = generation ? choicesOf(shown, uses.findGeneration(generation)) : undefined
      // A drawn person with a preparation and choices can get a view straight from that
      // preparation. If the role has changed meanwhile, `view` stays undefined and a fresh
      // preparation is made below.
      if (preparation_ref && choices) {
        const body = { operation_key: client.key(), preparation_ref, choices }
        await unless(isRoleChanged, async () => {
          view = await prepareUseView(client, body, shown, isCurrent)
        })
      }
      if (view || !isCurrent()) return view
      const body: PersonPreparationRequest = {
        operation_key: client.key(),
        role_id: role,
        display_name: shown.name,
        ...(generation && preparation_ref ? { source_preparation_ref: preparation_ref } : { person_id: person }),
      }
      journal.write({ kind: 'prepare', body })
      const preparation = await client.api.prepare(body)
      // Left before the journal is emptied, since by now its entry may belong to something else.
      if (!isCurrent()) return undefined
      journal.write(null)
      const viewBody = { operation_key: client.key(), preparation_ref: preparation.preparation_ref }
      return prepareUseView(client, viewBody, { ...shown, preparation }, isCurrent)
    }

    if (shown.view?.view_digest) return submitView(shown.view)
    const earlier = findEarlier(shown)
    const { composition_ref = '', composition_revision = 0 } = shown.person ?? {}
    const reuse = (use: PersonUse): Promise<void> =>
      submit({
        operation_key: client.key(),
        source_view_ref: use.view_ref,
        person_id: person,
        role_id: role,
        composition_ref,
        composition_revision,
      })
    if (earlier && (await unless(isReuseRefused, () => reuse(earlier)))) return
    const view = await readView()
    if (!view || !isCurrent()) return
    // The new view is compared with what the creator was looking at. If they differ, nothing is
    // submitted, and it takes a second confirmation to go on.
    if (!showsSamePerson(view, shown)) {
      return previews.update({ message: '人物内容已更新，请查看完整结果后再次确认' })
    }
    previews.update({ periods: shown.periods })
    if (view.view_digest) await submitView(view)
  }

  /** True when the story has changed since the person was looked at, which the creator is told. */
  function handleRoleChange(failure: unknown): boolean {
    // Taken before the journal is emptied, because its kind still decides below what happens to
    // the sheet. A confirmation counts only if it reuses an earlier use; one made from a view and
    // its digest is left to the ordinary failure handling.
    const pending = journal.pending.value
    const isAffected =
      pending?.kind === 'view' ||
      (pending?.kind === 'prepare' && !pending.next) ||
      (pending?.kind === 'confirm' && 'source_view_ref' in pending.body)
    if (!isAffected || !isRoleChanged(failure)) return false
    journal.write(null)
    activity.markRecoverable(false)
    activity.dropAction()
    activity.say(ROLE_CHANGED)
    // A failed preparation has put no view into the sheet, so there is none to remove.
    if (pending.kind !== 'prepare') previews.update({ view: undefined })
    if (pending.kind !== 'prepare') previews.markReadFailed(ROLE_CHANGED)
    return true
  }

  // The order matters. A role change has its own message and ends here. A refusal empties the
  // journal, so the reported message stands. If an operation is still pending after that, its
  // outcome is open, and the general message replaces the reported one and a retry is offered.
  function tellFailure(failure: unknown): void {
    if (handleRoleChange(failure)) return
    if (isRefused(failure)) journal.write(null)
    activity.report(failure)
    if (!journal.pending.value) return
    activity.say('确认未完成，请重试')
    activity.markRecoverable(true)
  }

  async function confirmDirectly(shown: PersonPreview, client: PersonWorkbenchClient): Promise<void> {
    // Bound to `active` alone, unlike the capture in `confirmAtOnce`, so a failure is still told
    // after the preview has changed.
    const isCurrent = currency.capture('active')
    const end = activity.begin()
    const { roleId: role, personId: person } = shown
    const action: PersonSheetAction = { kind: 'confirm', token: currency.previewToken(), role, person, operation: '' }
    activity.takeAction(action)
    try {
      await confirmAtOnce(shown, client, action)
    } catch (failure) {
      if (isCurrent()) tellFailure(failure)
    } finally {
      end()
      // The action stays while an operation is pending, as a retry still concerns it. Passing
      // `action` spares one that has taken its place.
      if (isCurrent() && !journal.pending.value) activity.dropAction(action)
      if (isCurrent()) options.schedulePoll()
    }
  }

  /** A drawing for this role is no longer waited for. One for another role still gets that role. */
  function leaveDrawing(roleId: string): void {
    const pending = journal.pending.value
    // Sending directly writes its own entries to the journal, so whatever is pending there is
    // archived first, whichever role it has. Staging writes none, and a drawing for another role
    // can stay.
    if (pending && (operationRoleOf(pending) === roleId || !isStaged())) journal.archivePending()
  }

  return {
    prepareUseView,
    handleRoleChange,
    stage,
    isStaged,
    async confirm(): Promise<void> {
      const client = currency.client()
      const shown = previews.preview.value
      // A pending operation blocks the confirmation unless it draws somebody else.
      const isHeldUp = activity.busy.value || (options.isPending() && !options.isOtherDrawn())
      if (!client || !shown || isHeldUp || !uses.restored.value || !previews.imageReady.value) return
      const isKnown = options.isConfirmed()
      // A confirmed person with no staged choice for the role needs no request, so the sheet just
      // closes. If a choice is staged, confirming goes on, since that choice would otherwise still
      // be sent. A read-only sheet that isn't confirmed stays open.
      if (shown.readOnly || (isKnown && !context.stagedPerson(shown.roleId))) {
        if (isKnown) options.close()
        return
      }
      if (isRoleTaken(shown.roleId)) {
        activity.say('该角色仍在处理上次选择，请稍后重试')
        return
      }
      const isCurrent = currency.capture('active', 'preview')
      try {
        leaveDrawing(shown.roleId)
        if (!isStaged()) return await confirmDirectly(shown, client)
        await stage(shown)
        // Staging waits, and the creator may have opened another person by then, whose sheet must
        // not be closed.
        if (isCurrent()) options.close()
      } catch (failure) {
        if (isCurrent()) activity.report(toPromoWorkbenchError(failure))
      }
    },
  }
}
