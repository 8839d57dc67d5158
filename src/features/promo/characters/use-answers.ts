/*
 * Takes in one answer about an operation and brings the known uses, the journal, the preview and
 * the role selections into line with it. The answer is first exchanged for the newest state known,
 * then noted, then told to the preview if it concerns it. For a role choice, the production is
 * read again where its bindings are in doubt, and only then is the sheet closed and the wizard
 * told. The currency is checked after each wait in that path, since the page may have changed
 * meanwhile.
 */
import { personGenerationOutcome } from './generated-persons'
import type { PersonActivity } from './person-activity'
import type { PersonCatalogue } from './person-catalogue'
import type { IsCurrent, PersonCurrency } from './person-currency'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonPreview } from './person-library-types'
import { operationKeyOf, type PendingOf } from './person-operations'
import type { PersonPreviews } from './person-preview'
import type { PersonUse } from './person-records'
import type { PersonUses } from './person-uses'
import { isRoleBindingCurrent, isUseSettled, roleReceiptOf, withoutBindingState } from './role-binding'
import type { RoleSelections } from './role-selections'

interface AnswerOptions {
  context: Pick<
    PersonLibraryContext,
    'workspace' | 'role' | 'refreshBindings' | 'bindingChanged' | 'formOpen' | 'previewHidden'
  >
  currency: PersonCurrency
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  selections: RoleSelections
  catalogue: PersonCatalogue
  previews: PersonPreviews
  close(): void
  /** False when the person who was drawn can't be shown or chosen yet. */
  acceptGeneration(use: PersonUse): Promise<boolean>
  showGeneration(use: PersonUse): Promise<void>
}

export const DRAWING_FAILED = '人物生成失败，请稍后重试'

const needsReview = ({ state, issue_code: issue }: PersonUse): boolean =>
  state === 'unbound' && issue === 'person_review_required'

/** Takes in what the server says of an operation, in answer to any request. */
export function createUseAnswers(options: AnswerOptions) {
  const { context, currency, activity, journal, uses, selections, catalogue, previews } = options
  /** Choices that the wizard must hear of, and whether it has. */
  const notices = new Map<string, 'due' | 'told'>()
  /** Views that the server won't confirm again. */
  const unusableViews = new Set<string>()

  const needsRefresh = (use: PersonUse | undefined): boolean =>
    use !== undefined && selections.needsRefresh(use, context.workspace())

  /** The newest that is known, which isn't always what was answered last. */
  function newest(answer: PersonUse): PersonUse {
    const { operation_key: key, kind, state } = answer
    const known = uses.find(key)
    if (kind === 'person-generation') return uses.findGeneration(key) ?? answer
    // An unfinished answer may arrive late. If the known use has a receipt already, it isn't
    // replaced by the older state.
    return state !== 'completed' && known && roleReceiptOf(known) ? known : answer
  }

  function belongsToPreview(use: PersonUse): boolean {
    const shown = previews.preview.value
    if (!shown) return false
    if (shown.operation?.operation_key === use.operation_key) return true
    if (use.kind === 'person-role') return shown.view?.view_ref === use.view_ref
    // The person on the screen is being drawn once more: an order that seemed lost has arrived after all.
    if (use.state === 'pending' && use.person_id === shown.personId) return !shown.operation && !shown.readOnly
    // Without an operation of its own, the preview is matched through its preparation. A person or
    // role missing from the use doesn't count against it, but a different one does.
    const ref = shown.preparation?.preparation_ref
    return (
      !shown.operation &&
      ref !== undefined &&
      [use.view_ref, use.preparation_ref].includes(ref) &&
      (!use.person_id || use.person_id === shown.personId) &&
      (!use.role_id || use.role_id === shown.roleId)
    )
  }

  function concernsPreview(use: PersonUse): boolean {
    const shown = previews.preview.value
    const action = activity.action.value
    // The action counts only while the person and the role it was begun for are still on the
    // screen.
    const isOfAction =
      action?.operation === use.operation_key && action.person === shown?.personId && action.role === shown.roleId
    return isOfAction || belongsToPreview(use)
  }

  function messageOf(use: PersonUse): string {
    // The order decides. A use with 'person_review_required' is also 'unbound' and must be caught
    // before the general case, and an unknown binding must be told before a settled use yields an
    // empty message.
    if (needsReview(use)) return '人物资料或角色绑定已变化，请重新查看后确认'
    if (selections.isSuperseded(use)) return '角色已有更新的选择，请查看当前绑定'
    if (use.binding_state === 'unknown') return '确认已结算，当前绑定待核实'
    if (use.state === 'unbound') return '未采用该人物，请重新查看后确认'
    if (isUseSettled(use)) return ''
    if (personGenerationOutcome(use) === 'failed') return DRAWING_FAILED
    return use.kind === 'person-role' ? '正在确认人物' : '人物生成中'
  }

  function tellPreview(use: PersonUse): void {
    const changes: Partial<PersonPreview> = { operation: withoutBindingState(use), message: messageOf(use) }
    if (!needsReview(use)) return previews.update(changes)
    const shown = previews.preview.value
    const person = shown?.person ?? catalogue.find(shown?.personId ?? '')
    // The view is dropped and the sheet marked as unread, so that the person must be looked at
    // again, while the person's record is kept.
    previews.update({ ...changes, view: undefined, readFailed: true, person })
  }

  function updateJournal(use: PersonUse): void {
    const pending = journal.pending.value
    if (!pending || operationKeyOf(pending) !== use.operation_key) return
    if (isUseSettled(use)) {
      // A note of another kind, such as 'prepare', is left in the journal even when its key
      // matches.
      if (pending.kind === 'generate' || pending.kind === 'confirm') journal.settle(pending)
    } else if (use.state !== 'blocked') {
      // The server is working on it, so going on by hand is no longer offered. A blocked use
      // leaves error and offer as they are.
      activity.clearError()
      activity.markRecoverable(false)
    }
  }

  /** A newer choice has taken this one's place. */
  function giveUp(use: PersonUse, isCurrent: IsCurrent): void {
    selections.remove(use)
    if (!concernsPreview(use)) return
    // Not awaited: the answer is taken in without it, and a failure matters only if it revokes the
    // access.
    context.refreshBindings().catch((failure: unknown) => void (isCurrent() && activity.revoke(failure)))
  }

  function noteChoice(use: PersonUse, confirmation: PendingOf<'confirm'> | undefined, isAdvanced: boolean): void {
    const receipt = roleReceiptOf(use)
    // An operation enters the map once. When its answer comes again after 'told', it doesn't
    // become due a second time.
    if (!receipt || notices.has(use.operation_key)) return
    const action = activity.action.value
    const isOfAction = action?.kind === 'confirm' && action.operation === use.operation_key
    // The journal's note comes first; the action on the screen serves when there is none. Either
    // must name the role and the person of the receipt.
    const intent = confirmation ?? (isOfAction ? action : undefined)
    const isIntended = intent?.role === receipt.role_id && intent.person === receipt.person_id
    if (isAdvanced || isIntended) notices.set(use.operation_key, 'due')
  }

  /** Whether the production shows this choice. Asks for it where that isn't known. */
  async function isShownInProduction(use: PersonUse): Promise<boolean> {
    const isUncertain = use.binding_state === 'unknown' && !selections.isSuperseded(use)
    const isWaitedFor = concernsPreview(use) || notices.get(use.operation_key) === 'due'
    // An uncertain choice that nobody waits for gives false without a request. One that needs no
    // refresh and isn't uncertain gives true at once.
    if (!needsRefresh(use) && !(isUncertain && isWaitedFor)) return !isUncertain
    await context.refreshBindings()
    const workspace = context.workspace()
    if (!workspace || !isRoleBindingCurrent(use, workspace)) return false
    selections.verify(use)
    return true
  }

  function finishChoice(use: PersonUse): void {
    const receipt = roleReceiptOf(use)
    const key = use.operation_key
    // Only the choice that the role holds now may close the sheet or be told to the wizard.
    if (!receipt || selections.isSuperseded(use) || selections.of(receipt.role_id)?.use.operation_key !== key) return
    const action = activity.action.value
    const shown = previews.preview.value
    const isLookedAt =
      action?.kind === 'confirm' &&
      action.operation === key &&
      action.token === currency.previewToken() &&
      context.role()?.entityRef === action.role &&
      shown?.personId === action.person &&
      receipt.person_id === action.person
    // The sheet closes only over the very preview that was confirmed, and not while a form is open
    // or the preview is hidden.
    if (isLookedAt && !context.formOpen() && !context.previewHidden()) options.close()
    if (notices.get(key) !== 'due') return
    // Marked before the call, so that an answer taken in during bindingChanged doesn't tell it
    // again.
    notices.set(key, 'told')
    context.bindingChanged()
  }

  async function applyChoice(use: PersonUse, confirmation: PendingOf<'confirm'> | undefined, isCurrent: IsCurrent) {
    if (selections.isSuperseded(use) && roleReceiptOf(use)) giveUp(use, isCurrent)
    const comparison = selections.compare(use, context.workspace(), uses.uses.value)
    if (comparison) selections.verify(use)
    noteChoice(use, confirmation, comparison === 'advanced')
    try {
      const isShown = await isShownInProduction(use)
      // If the production doesn't show the choice, its notice stays 'due' and a later answer can
      // still finish it.
      if (isCurrent() && isShown) finishChoice(use)
    } catch (failure) {
      if (isCurrent()) activity.revoke(failure)
    }
  }

  async function apply(answer: PersonUse): Promise<void> {
    const isCurrent = currency.capture('active')
    if (!isCurrent()) return
    // Comes first, because the message, the comparison and the finish below all depend on what is
    // superseded.
    if (answer.binding_state === 'superseded') selections.supersede(answer)
    const use = newest(answer)
    uses.put(use)
    const confirmation = journal.findConfirmation(use.operation_key)
    if (confirmation?.generation && roleReceiptOf(use)) {
      selections.confirmGeneration(confirmation.role, confirmation.generation)
    }
    // A drawing that can't be accepted yet ends here: the use is known, but journal, preview and
    // action stay untouched.
    if (use.kind === 'person-generation' && !(await options.acceptGeneration(use))) return
    if (!isCurrent()) return
    updateJournal(use)
    if (needsReview(use) && confirmation && 'source_view_ref' in confirmation.body) {
      unusableViews.add(confirmation.body.source_view_ref)
    }
    // Kept from before the preview is updated, since tellPreview changes the operation that this
    // is decided by.
    const isOfPreview = concernsPreview(use)
    if (isOfPreview) tellPreview(use)
    if (use.kind === 'person-role') await applyChoice(use, confirmation, isCurrent)
    if (!isCurrent()) return
    const action = activity.action.value
    // While the production must still be read again, the action stays, so that a later answer is
    // still recognised as its own.
    if (isUseSettled(use) && action?.operation === use.operation_key && !needsRefresh(use)) activity.dropAction(action)
    if (use.kind === 'person-generation' && use.state === 'completed' && isOfPreview) await options.showGeneration(use)
  }

  return {
    apply,
    belongsToPreview,
    needsRefresh,
    isViewUsable: (viewRef: string): boolean => !unusableViews.has(viewRef),
    reset(): void {
      notices.clear()
      unusableViews.clear()
    },
  }
}
