/*
 * Runs one recovery round: it asks the server about the pending operation and other uses, merges
 * the answer into the known uses, resumes the pending operation and then applies the rest. The
 * journal holds what is pending, and the known uses decide whether the next round can ask by name
 * or needs the list. Captured scopes are checked again after waiting, so a stale round stops
 * instead of writing. Failures are sorted in one place, which decides whether the pending
 * operation is dropped or kept for another attempt.
 */
import { isAccessDenied } from '../workbench/workbench-error'
import { isPaused } from './generated-persons'
import type { PersonActivity } from './person-activity'
import type { PersonWorkbenchClient } from './person-client'
import type { IsCurrent, PersonCurrency } from './person-currency'
import type { PersonEntry } from './person-entry'
import { isChoiceRefused, isRefused, isReuseRefused, isUseMissing, unlessMissing } from './person-failures'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonPreview, RecoveryRound } from './person-library-types'
import { drawnKeyOf, isPreparatory, isSent, operationKeyOf, type PendingPersonOperation } from './person-operations'
import type { PersonPreviews } from './person-preview'
import type { PersonUse } from './person-records'
import type { PersonUses } from './person-uses'
import { roleReceiptOf, withoutBindingState } from './role-binding'

interface RecoveryOptions {
  context: Pick<PersonLibraryContext, 'role' | 'entryPresented'>
  currency: PersonCurrency
  entry: PersonEntry
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  previews: PersonPreviews
  isPending(): boolean
  apply(use: PersonUse): Promise<void>
  belongsToPreview(use: PersonUse): boolean
  needsRefresh(use: PersonUse): boolean
  /** Goes on with what was cut off. False when the round must end there. */
  resume(
    client: PersonWorkbenchClient,
    pending: PendingPersonOperation,
    round: RecoveryRound,
    known: { items: readonly PersonUse[]; wasListed: boolean },
  ): boolean | Promise<boolean>
  /**
   * True means the failure has been dealt with: nothing more is reported, and only the preview's
   * loading mark is taken off.
   */
  handleRoleChange(failure: unknown): boolean
  schedulePoll(): void
}

/**
 * With `key` set, the items may be only part of the uses, so merging keeps known ones that aren't
 * among them. Without it they count as the whole list.
 */
interface Answer {
  items: PersonUse[]
  /** Of the list that was read, if there was one. */
  sequence?: readonly string[]
  /** The operation that was asked for by name. */
  key?: string
}

/** Finds out what became of everything that is under way, and goes on with it when the creator asks for that. */
export function createPersonRecovery(options: RecoveryOptions) {
  const { context, currency, entry, activity, journal, uses, previews } = options
  /** Since the wizard is on the screen, the server has told of everything: another phone may have ordered something, too. */
  let isListed: IsCurrent = () => false

  /** The operation that matters, once all others are known. */
  function wantedKey(isRetry: boolean, isNewEntry: boolean): string | undefined {
    // A pending operation that was sent comes first, then a running confirmation. Before the uses
    // are restored, an ordinary round gets no key and therefore reads the list; a retry or a new
    // entry may ask by name even then.
    const pending = journal.pending.value
    const action = activity.action.value
    const key =
      pending && isSent(pending) ? operationKeyOf(pending) : action?.kind === 'confirm' ? action.operation : ''
    return key && (uses.restored.value || isRetry || isNewEntry) ? key : undefined
  }

  async function readAnswer(client: PersonWorkbenchClient, { isRetry = false }: RecoveryRound): Promise<Answer> {
    // The summary is taken on a retry too, but its contents are used only otherwise.
    const seeded = entry.takeSummary()
    if (seeded && !isRetry) return { items: seeded.items, sequence: seeded.sequence }
    const isNewEntry = context.entryPresented() && entry.hasNewForm()
    const key = wantedKey(isRetry, isNewEntry)
    if (!key) {
      const { items, sequence } = await client.api.uses({ activeOnly: isNewEntry })
      return { items, sequence }
    }
    const isDrawing = journal.pending.value?.kind === 'generate'
    // The list is left out once it was read in this scope and the uses are restored; then the
    // named use is enough.
    const [use, others] = await Promise.all([
      unlessMissing(client.api.use(key), isDrawing ? isUseMissing : undefined),
      isListed() && uses.restored.value ? undefined : client.api.uses({ activeOnly: isNewEntry }),
    ])
    // The use asked for by name replaces its entry in the list and goes last: a list of `a` and
    // `b` with key `a` gives `b`, `a`. If it is missing, its list entry goes as well.
    const items = others?.items.filter((one) => one.operation_key !== key) ?? []
    return { items: use ? [...items, use] : items, sequence: others?.sequence, key }
  }

  /** What was left behind is followed by name. Where the server never heard of it, it is over. */
  async function readLeftBehind(client: PersonWorkbenchClient, items: readonly PersonUse[]): Promise<PersonUse[]> {
    const isAnswered = (key: string): boolean => items.some((use) => use.operation_key === key)
    // Operations already answered in this round or settled earlier aren't asked for again.
    const open = journal.openArchives((key) => isAnswered(key) || uses.isSettled(key))
    const found = await Promise.all(
      open.map(async (operation) => {
        const key = operationKeyOf(operation)
        try {
          const isMissing = operation.kind === 'generate' ? isUseMissing : undefined
          const use = await unlessMissing(client.api.use(key), isMissing)
          if (!use) journal.markLost(key)
          return use ? [use] : []
        } catch (failure) {
          // Denied access ends the whole round. Any other failure skips just this operation
          // without marking it lost, since nothing is known about it.
          if (isAccessDenied(failure)) throw failure
          return []
        }
      }),
    )
    return found.flat()
  }

  /** Who was confirmed stays so, even when an older answer says less. */
  function merge({ items, sequence, key }: Answer): void {
    const isConfirmed = (use: PersonUse | undefined): use is PersonUse =>
      use !== undefined && roleReceiptOf(use) !== undefined
    const next = items.map((use) => {
      const known = uses.find(use.operation_key)
      // A known use with a role receipt wins over an answer that isn't completed, such as a late
      // `pending`. Otherwise a generation already held is kept, and only then is the answer taken,
      // without its binding state.
      if (use.state !== 'completed' && isConfirmed(known)) return known
      return uses.findGeneration(use.operation_key) ?? withoutBindingState(use)
    })
    const others = uses.uses.value.filter((use) => !next.some((one) => one.operation_key === use.operation_key))
    // Say `a` is being drawn, `b` is confirmed and the answer holds only `c`. Asked by name, the
    // result is `c`, `a`, `b`; from a list it is `c`, `b`, because an unconfirmed use the list
    // doesn't have is dropped.
    uses.set([...next, ...(key ? others : others.filter(isConfirmed))], sequence)
    uses.restored.value = true
  }

  /** A person who is about to be shown as they will be confirmed needs nothing else first. */
  function waitsForView(): boolean {
    const pending = journal.pending.value
    return pending !== null && isPreparatory(pending) && previews.preview.value?.sourceGeneration !== undefined
  }

  async function applyOther(
    client: PersonWorkbenchClient,
    use: PersonUse,
    round: RecoveryRound,
    isNews: boolean,
  ): Promise<void> {
    // Only a blocked use of the current role can be recovered, and a drawing only if it is paused.
    // This needs a forced round that isn't a retry; in other cases the use is at most applied as
    // it was read.
    const isOfRole = use.state === 'blocked' && use.role_id === context.role()?.entityRef
    const mayGoOn = isOfRole && (use.kind === 'person-role' || isPaused(use))
    if (round.isForced && !round.isRetry && !waitsForView() && mayGoOn) {
      return options.apply(await client.api.recover(use.operation_key))
    }
    // Drawings are applied regardless. A role use must touch the preview, need a refresh or be
    // news.
    const matters =
      use.kind === 'person-generation' || options.belongsToPreview(use) || options.needsRefresh(use) || isNews
    if (matters) await options.apply(use)
  }

  function tellFailure(failure: unknown, round: RecoveryRound, shown: PersonPreview | null): void {
    const pending = journal.pending.value
    // The order counts: a changed role and revoked access are settled before the journal is
    // touched.
    if (options.handleRoleChange(failure)) return previews.update({ loading: false })
    if (activity.revoke(failure)) return
    // A plain refusal drops the pending operation, but only in a forced round. In a background
    // round it stays in the journal and is marked recoverable.
    if (round.isForced && isRefused(failure) && pending) {
      journal.write(null)
      activity.report(failure)
      return
    }
    // As long as a choice is pending, nobody who was drawn can be looked at.
    const isUnknownChoice = pending?.kind === 'confirm' && !uses.find(operationKeyOf(pending))
    // A refused choice counts here only while the uses don't know the confirmation; a refused
    // reuse counts for any pending operation. The view is removed too, so it has to be made again
    // before confirming.
    if (round.isForced && pending && (isReuseRefused(failure) || (isUnknownChoice && isChoiceRefused(failure)))) {
      journal.write(null)
      previews.update({ view: undefined })
      activity.say('人物资料已变化，请重新确认')
      return
    }
    if (pending) activity.markRecoverable(true)
    // Background rounds fail without a message.
    if (!round.isForced) return
    // The person shown at the start must still be the one in the preview, or the read failure
    // would be marked on somebody else.
    const isDrawnPerson = shown?.sourceGeneration !== undefined && shown.personId === previews.preview.value?.personId
    if (isDrawnPerson) previews.markReadFailed()
    activity.say(isDrawnPerson ? '人物图片未能完整读取，请重试' : '操作未完成，请重试')
  }

  return {
    /** True when it ran to its end. */
    async run(round: RecoveryRound): Promise<boolean> {
      const client = currency.client()
      if (!client) return false
      const isActive = currency.capture('active')
      // Also lapses when another operation begins. It guards the answer until it is merged; after
      // that only the active scope and the round itself are checked.
      const isUndisturbed = currency.capture('active', 'operation')
      const shown = previews.preview.value
      try {
        const answer = await readAnswer(client, round)
        if (!round.onlyKey && isUndisturbed()) answer.items.push(...(await readLeftBehind(client, answer.items)))
        if (!isUndisturbed() || !round.isCurrent()) return false
        // The list counts as read for as long as this active scope lasts; once it lapses, the list
        // is requested again.
        if (answer.sequence) isListed = isActive
        const wasRestored = uses.restored.value
        // Taken before merging, which would otherwise make new receipts look known already.
        const before = new Set(uses.uses.value.filter(roleReceiptOf).map((use) => use.operation_key))
        const pending = journal.pending.value
        const wasListed = pending !== null && uses.find(operationKeyOf(pending)) !== undefined
        merge(answer)
        // The merge stands even if the round ends here because the pending operation isn't the one
        // it was meant for.
        if (round.onlyKey && (!pending || drawnKeyOf(pending) !== round.onlyKey)) return false
        if (pending && !(await options.resume(client, pending, round, { items: answer.items, wasListed }))) return false
        for (const use of answer.items) {
          // The pending operation was already handled by `resume`.
          const isOther = !pending || use.operation_key !== operationKeyOf(pending)
          if (!isOther || (round.onlyKey && use.operation_key !== round.onlyKey)) continue
          if (!isActive() || !round.isCurrent()) return false
          // With only `a` confirmed before, an answer confirming `a` and `b` makes `b` news. On
          // the first restore nothing is news, since there was nothing to compare with.
          const isNews = wasRestored && roleReceiptOf(use) !== undefined && !before.has(use.operation_key)
          await applyOther(client, use, round, isNews)
        }
        if (isActive() && !options.isPending()) activity.clearError()
        return true
      } catch (failure) {
        if (isActive()) tellFailure(failure, round, shown)
        return false
      } finally {
        // Runs after the early returns above as well, so a round cut short still leads to the next
        // poll while the scope is active.
        if (isActive()) options.schedulePoll()
      }
    },
  }
}
