/*
 * Takes a pending journal entry and carries it on by its kind, within a recovery round that may be
 * forced or not. An unforced round repeats no request: it applies a use that is already known, or
 * marks the entry as recoverable. A forced round sends the stored body again; a preparation then
 * leads on to a drawing or to the view in the sheet. After each wait the round may be out of date,
 * so it is checked before the sheet is touched. The journal entry is replaced or settled along the
 * way, which decides what a later round finds.
 */
import type { DrawnPersons } from './drawn-persons'
import type { EarlierDrawings } from './earlier-drawings'
import { isPaused } from './generated-persons'
import { missingPeriod } from './library-periods'
import { PERSON_CHANGED, type PersonActivity } from './person-activity'
import type { PersonWorkbenchClient } from './person-client'
import type { IsCurrent, PersonCurrency } from './person-currency'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonPreview, RecoveryRound } from './person-library-types'
import {
  operationKeyOf,
  type PendingOf,
  type PendingPersonOperation,
  type PersonGenerationRequest,
  type PersonUseViewRequest,
} from './person-operations'
import type { PersonPreviews } from './person-preview'
import type { PersonPreparation, PersonUse, PersonUseView } from './person-records'
import type { PersonUses } from './person-uses'
import { withoutBindingState } from './role-binding'

interface InterruptedOptions {
  context: Pick<PersonLibraryContext, 'role'>
  currency: PersonCurrency
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  previews: PersonPreviews
  drawn: DrawnPersons
  earlierDrawings: EarlierDrawings
  /** The server is known to have begun with it. */
  isAccepted(operationKey: string): boolean
  apply(use: PersonUse): Promise<void>
  prepareUseView(
    client: PersonWorkbenchClient,
    body: PersonUseViewRequest,
    base: PersonPreview,
    isCurrent: IsCurrent,
  ): Promise<PersonUseView>
}

/** What the server has told of all operations, and whether this one was known before. */
interface Known {
  items: readonly PersonUse[]
  wasListed: boolean
}

/** Goes on where something was cut off, under the key that it began with. */
export function createInterruptedOperations(options: InterruptedOptions) {
  const { context, currency, activity, journal, uses, previews } = options

  /** The sheet shows again what is being made. */
  function showWaiting(
    round: RecoveryRound,
    roleId: string,
    name: string,
    preparation?: PersonPreparation,
    use?: PersonUse,
  ) {
    const personId = preparation?.person_id ?? use?.person_id
    // Only a forced, current round whose role is still the chosen one may fill the sheet, and it
    // never replaces a preview that is already there.
    const isWanted = round.isForced && round.isCurrent() && context.role()?.entityRef === roleId
    if (!isWanted || previews.preview.value || !personId) return
    const periods = previews.labelsOf(roleId).map((label) => missingPeriod(label, 'loading'))
    const operation = use && withoutBindingState(use)
    previews.set({ personId, name, roleId, periods, preparation, operation, loading: false, message: '' })
  }

  /** Ages that were missing then may have been drawn since. */
  async function isStillWanted(
    client: PersonWorkbenchClient,
    pending: PendingOf<'prepare'> | PendingOf<'generate'>,
    { period_id: periodId }: PersonGenerationRequest,
    personId: string | undefined,
  ): Promise<boolean> {
    // A preparation is about a known person when it names one or builds on an earlier preparation;
    // a drawing is when it wasn't sent by the direct start.
    const isOfKnown =
      pending.kind === 'prepare' ? pending.body.person_id || pending.body.source_preparation_ref : !pending.start
    // A request that names a period asks for that very age, so it stays wanted even if the age has
    // a picture.
    if (periodId || !isOfKnown || !personId) return true
    if (await options.earlierDrawings.isStillMissing(client, personId, pending)) return true
    // Settled here because the ages exist by now, and a later round must not order them again.
    journal.settle(pending)
    return false
  }

  async function goOnToDraw(
    client: PersonWorkbenchClient,
    pending: PendingOf<'prepare'>,
    preparation: PersonPreparation,
    round: RecoveryRound,
  ): Promise<boolean> {
    // What is left in mark goes over unchanged into the drawing's entry below.
    const { kind: _kind, next, body, ...mark } = pending
    const { role_id: role, display_name: name } = body
    if (!next) return true
    if (next.period_id && !(await options.drawn.mayDrawAgain(preparation, role, next.period_id))) {
      // A stale round leaves the journal alone; only a current one drops the entry and says why.
      if (!round.isCurrent()) return false
      journal.write(null)
      activity.say(PERSON_CHANGED)
      return false
    }
    const { preparation_ref, person_id: person } = preparation
    if (!(await isStillWanted(client, pending, next, person))) return false
    // Written before the request goes out. If that is cut off, the next round finds a drawing with
    // its preparation and body, and doesn't prepare again.
    journal.write({ kind: 'generate', body: next, preparation: preparation_ref, role, person, ...mark })
    currency.end('operation')
    const use = await client.api.generate(preparation_ref, next)
    showWaiting(round, role, name, preparation)
    await options.apply(use)
    return true
  }

  /** The person in the sheet was being made ready to be confirmed. */
  async function goOnToView(
    client: PersonWorkbenchClient,
    preparation: PersonPreparation,
    round: RecoveryRound,
  ): Promise<boolean> {
    const shown = previews.preview.value
    // The preparation has been answered, so its entry goes first, even when there is no sheet left
    // to go on with.
    journal.write(null)
    if (!shown?.sourceGeneration || !round.isCurrent()) return true
    const generation = uses.findGeneration(shown.sourceGeneration)
    // The sheet's drawing and the new preparation must be of the same person, or pictures of one
    // would be confirmed for another.
    if (generation?.person_id !== preparation.person_id) throw new Error('prepared person has changed')
    const base = { ...shown, preparation }
    if (preparation.missing_periods.length > 0) {
      await previews.showPreparedPeriods(preparation, generation, base, round.isCurrent)
    } else {
      // The view is an operation of its own, so it gets a new key instead of the preparation's.
      const body = { operation_key: client.key(), preparation_ref: preparation.preparation_ref }
      await options.prepareUseView(client, body, base, round.isCurrent)
    }
    return round.isCurrent()
  }

  async function resumePreparation(
    client: PersonWorkbenchClient,
    pending: PendingOf<'prepare'>,
    round: RecoveryRound,
  ): Promise<boolean> {
    const preparation = await client.api.prepare(pending.body)
    // Nothing is written here, so the entry stays for a later round.
    if (!round.isCurrent() || !preparation.preparation_ref) return false
    return pending.next ? goOnToDraw(client, pending, preparation, round) : goOnToView(client, preparation, round)
  }

  async function resumeView(
    client: PersonWorkbenchClient,
    pending: PendingOf<'view'>,
    round: RecoveryRound,
  ): Promise<boolean> {
    const { body, role: roleId, person: personId, name } = pending
    const view = await client.api.prepareView(body)
    const shown = previews.preview.value
    // Both must match: the same person opened for another role is a different sheet.
    const isShown = shown?.personId === personId && shown.roleId === roleId
    const fresh: PersonPreview = { personId, name, roleId, periods: [], loading: true, message: '' }
    if (round.isCurrent() && (isShown || context.role()?.entityRef === roleId)) {
      await previews.showUseView(view, isShown ? shown : fresh, round.isCurrent)
    }
    // Settled even if nothing was shown, since the server has answered. When prepareView fails,
    // this isn't reached and the entry remains.
    journal.settle(pending)
    return true
  }

  // Repeats the stored request by the road it first took: confirmation, direct start, or drawing
  // from a preparation.
  const sendAgain = (
    client: PersonWorkbenchClient,
    pending: PendingOf<'generate'> | PendingOf<'confirm'>,
  ): Promise<PersonUse> => {
    if (pending.kind === 'confirm') return client.api.confirm(pending.body)
    const { start, preparation = '', body } = pending
    return start ? client.api.startGeneration(start) : client.api.generate(preparation, body)
  }

  /** The server may have it, or may never have heard of it. */
  async function resumeSent(
    client: PersonWorkbenchClient,
    pending: PendingOf<'generate'> | PendingOf<'confirm'>,
    round: RecoveryRound,
    { items, wasListed }: Known,
  ): Promise<boolean> {
    const key = operationKeyOf(pending)
    const { isForced, isRetry = false, onlyKey, mayResend = false } = round
    const isDrawing = pending.kind === 'generate'
    // Drawings are looked up among the known uses first; a confirmation is found only in the list
    // from the server.
    const use = (isDrawing && uses.findGeneration(key)) || items.find((one) => one.operation_key === key)
    if (use) {
      if (isDrawing && !pending.start && !isRetry) showWaiting(round, pending.role, use.display_name, undefined, use)
      // A paused drawing is recovered in a forced round, but if the round is for one key, only
      // with mayResend. With onlyKey set and mayResend left out, the use is applied as it stands.
      // A confirmation needs to be blocked, and a retry doesn't recover it.
      const mayGoOn = isDrawing ? isPaused(use) && (!onlyKey || mayResend) : use.state === 'blocked' && !isRetry
      const next = isForced && mayGoOn ? await client.api.recover(key) : use
      // Checked before apply, so an answer about another operation never reaches the state.
      if (isDrawing && (next.kind !== 'person-generation' || next.operation_key !== key)) {
        throw new Error('answer of another generation')
      }
      await options.apply(next)
      return true
    }
    // A drawing that was accepted or listed before isn't sent twice, even in a forced round; it is
    // only marked. A confirmation has no such bar and is sent again when forced.
    if (!isForced || (isDrawing && (options.isAccepted(key) || wasListed))) {
      activity.markRecoverable(true)
      return !isRetry
    }
    // Asked right before sending, because somebody else may have had the ages drawn in the
    // meantime.
    if (isDrawing && !(await isStillWanted(client, pending, pending.body, pending.person))) return false
    const sent = await sendAgain(client, pending)
    if (isDrawing) showWaiting(round, pending.role, sent.display_name, undefined, sent)
    await options.apply(sent)
    return true
  }

  /** False when the round must end here. */
  return function resume(
    client: PersonWorkbenchClient,
    pending: PendingPersonOperation,
    round: RecoveryRound,
    known: Known,
  ): boolean | Promise<boolean> {
    if (pending.kind === 'generate' || pending.kind === 'confirm') return resumeSent(client, pending, round, known)
    // Preparations and views have no use to look up, so without force they can only be marked.
    if (round.isForced) {
      return pending.kind === 'prepare' ? resumePreparation(client, pending, round) : resumeView(client, pending, round)
    }
    activity.markRecoverable(true)
    return true
  }
}
