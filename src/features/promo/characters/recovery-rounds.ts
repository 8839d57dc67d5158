/*
 * Drives the rounds that bring pending operations and uses up to date, either plain from a timer
 * or forced on request. `schedulePoll` arms one timer while something is still open, and the timer
 * calls `recover`, which picks the plain or the forced task and hands the work to `options.run`. A
 * forced round first waits for a running plain one, then checks that the screen and the pending
 * operation are still those it began with. The two shared tasks and the timer are the only state
 * held here, and `stop` lets go of all three.
 */
import { STILL_BUSY, type PersonActivity } from './person-activity'
import type { PersonCurrency } from './person-currency'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonSheetAction, RecoveryRound } from './person-library-types'
import { isPreparatory, operationKeyOf, operationRoleOf, type PendingPersonOperation } from './person-operations'
import type { PersonPreviews } from './person-preview'
import type { PersonUse } from './person-records'
import type { PersonUses } from './person-uses'
import { isUseSettled } from './role-binding'
import { createSharedTask } from './shared-task'

interface RoundOptions {
  context: Pick<PersonLibraryContext, 'role' | 'entryPresented' | 'formOpen' | 'previewHidden'>
  currency: PersonCurrency
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  previews: PersonPreviews
  isPending(): boolean
  needsRefresh(use: PersonUse): boolean
  run(round: RecoveryRound): Promise<boolean>
}

const POLL_MS = 3000
/** Nothing happens to these until somebody asks for it. */
const WAITING_CODES = ['q4_staging_rejected', 'promo_q4_execution_paused', 'promo_q4_session_changed']

/** One round at a time: by itself while anything is under way, and at once when the creator asks for it. */
export function createRecoveryRounds(options: RoundOptions) {
  const { context, currency, activity, journal, uses, previews } = options
  const plain = createSharedTask<boolean>()
  const forced = createSharedTask<boolean>()
  let timer: ReturnType<typeof setTimeout> | undefined

  const isUnderWay = (operation: PendingPersonOperation): boolean =>
    operation.kind === 'confirm' ||
    operation.kind === 'generate' ||
    (operation.kind === 'prepare' && Boolean(operation.next))

  // An unsettled use with a waiting code doesn't keep the poll alive by itself, but `needsRefresh`
  // can still do so, even for a settled use.
  const mayChange = (use: PersonUse): boolean =>
    (!isUseSettled(use) && !WAITING_CODES.includes(use.issue_code ?? '')) || options.needsRefresh(use)

  function stopPoll(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function schedulePoll(): void {
    // Clearing first keeps it at one timer however often this is called, and also ends the poll
    // when a check below returns early.
    stopPoll()
    if (!currency.client() || !context.entryPresented()) return
    const pending = journal.pending.value
    const isAnyOpen =
      !uses.restored.value ||
      (pending !== null && isUnderWay(pending)) ||
      uses.uses.value.some(mayChange) ||
      journal.openArchives(uses.isSettled).length > 0
    // `recover` doesn't arm the next timer itself, so polling goes on only if this is called again
    // after a round.
    if (isAnyOpen) timer = setTimeout(() => void recover(), POLL_MS)
  }

  /** The sheet tells that the choice is still being made. */
  function showConfirmation(): void {
    const shown = previews.preview.value
    const pending = journal.pending.value
    const role = context.role()
    if (!shown || !role || activity.action.value || context.formOpen() || context.previewHidden()) return
    const isOfShown = pending?.kind === 'confirm' && pending.person === shown.personId && pending.role === shown.roleId
    const { operation } = shown
    const isOpen = !pending && operation?.kind === 'person-role' && !isUseSettled(operation)
    // A pending confirmation of the shown person and role comes first. The operation on the
    // preview counts only when nothing is pending; with neither, the sheet is left alone.
    const key = isOfShown ? operationKeyOf(pending) : isOpen ? operation.operation_key : undefined
    if (!key) return
    const action: PersonSheetAction = {
      kind: 'confirm',
      token: currency.previewToken(),
      role: role.entityRef,
      person: shown.personId,
      operation: key,
    }
    activity.takeAction(action)
  }

  async function runForced(isRetry: boolean): Promise<boolean> {
    const pending = journal.pending.value
    // An operation of another role isn't resumed from here; the creator is told, and the round
    // ends as unsuccessful.
    if (pending && operationRoleOf(pending) !== context.role()?.entityRef) {
      activity.say(STILL_BUSY)
      return false
    }
    // Captured before the first await, so that the checks compare with the moment of the request.
    // The second one is narrower on purpose: a change of preview or role stops the round but must
    // still let the flag be cleared at the end.
    const isCurrent = currency.capture('active', 'preview', 'role')
    const isActive = currency.capture('active')
    activity.resuming.value = true
    try {
      await plain.running()
      // The plain round may have settled or replaced the pending operation meanwhile, in which
      // case there is nothing left to force.
      if (!isCurrent() || journal.pending.value !== pending || !options.isPending()) return false
      showConfirmation()
      const waitsForView = pending !== null && isPreparatory(pending)
      if (waitsForView && previews.preview.value?.sourceGeneration) {
        previews.update({ loading: true, readFailed: false })
        activity.clearError()
      }
      return await options.run({ isForced: true, isCurrent, isRetry })
    } finally {
      if (isActive()) activity.resuming.value = false
    }
  }

  async function recover(isForced = false, { generationRetry = false } = {}): Promise<boolean> {
    if (!currency.client() || activity.busy.value || activity.restarting.value) return false
    // Even an unforced call joins a forced round that is running, so a poll can't start a plain
    // one beside it.
    const running = forced.running()
    if (running) return running
    if (isForced) return forced.run(() => runForced(generationRetry))
    return plain.run(() => options.run({ isForced: false, isCurrent: () => true }))
  }

  return {
    recover,
    schedulePoll,
    /** Roles were given elsewhere. A round that is under way may tell how it was before that. */
    async readUsesAgain(): Promise<void> {
      await (forced.running() ?? plain.running())
      // Reset only after the running round has ended, which might otherwise set it again from
      // older data. If `recover` declines because something is busy, the flag stays false and
      // `schedulePoll` still sees something open.
      uses.restored.value = false
      await recover()
    },
    /** What is on its way is no longer waited for. */
    stop(): void {
      stopPoll()
      plain.forget()
      forced.forget()
    },
  }
}
