/*
 * Runs one look for the outcome of an entry as a keyed request with a time limit. An entry that
 * isn't yet awaiting the history is first asked about on the server; unless that answer is
 * negative, the chat history is read, and entries it has shown are settled and pruned. After each
 * wait the code checks that the page and user are still the same, because a late answer must not
 * write into another user's outbox or view.
 */
import { RequestOperationError, type OperationContext, type RequestRunner } from '../../../requests/request-runner'
import type { VoiceOutboxEntry } from '../../outbox/voice-outbox-entry'
import { getVoiceOutboxEntry, pruneDeliveredVoiceEntries } from '../../outbox/voice-outbox-records'
import type { PendingVoiceRecoveryOptions, VoiceSendResult, VoiceSent } from '../voice-send-types'
import type { OutboxView, RecoveryScope } from './outbox-view'

export const VOICE_READS = 'voice-reads'
/**
 * Travels as the message of the timeout error, and is how the cancel handler tells a timeout from
 * other cancellations.
 */
const TIMED_OUT = 'voice_recovery_timeout'

interface ReadParts {
  options: PendingVoiceRecoveryOptions
  requests: RequestRunner
  view: OutboxView
  observeOutcome(result: VoiceSendResult): void
  settle(options: { preserveClientRequestIds: readonly string[] }): void
  noteObserved(readKey: string): void
}

/** Looks for the outcome of an entry: first what became of it on the server, then whether the chat shows it. */
export function createOutcomeReads({ options, requests, view, observeOutcome, settle, noteObserved }: ReadParts) {
  const { recoveryTimeoutMs = 60_000 } = options

  async function read(own: RecoveryScope, entry: VoiceOutboxEntry, isInteractive: boolean): Promise<void> {
    const key = view.readKey(own, entry)
    const look = (operation: OperationContext): Promise<void> => {
      if (isInteractive) noteObserved(key)
      // Only a timeout counts as a failed look. A look cancelled for another reason says nothing
      // about the message, so the bubble isn't marked.
      operation.onCancel(({ message }) => {
        if (message !== TIMED_OUT || !view.isCurrent(own)) return
        view.noteFailedRead(own, entry.clientRequestId)
        view.show(own)
      })
      return findOutcome(own, entry, operation)
    }
    const looking = requests.run(key, look, {
      scope: VOICE_READS,
      background: true,
      interactive: isInteractive,
      timeoutMs: recoveryTimeoutMs,
      timeoutError: new Error(TIMED_OUT),
      isCurrent: () => view.isCurrent(own),
    })
    // This has to follow requests.run, since show asks the runner whether the key is interactive
    // and draws the busy mark from that.
    view.show(own)
    try {
      await looking
    } catch (error) {
      // A look that was dropped ends quietly, while timeouts and real errors go on to the caller.
      const isDropped = error instanceof RequestOperationError && error.code !== 'request_operation_timeout'
      if (!isDropped) throw error
    } finally {
      if (view.isCurrent(own)) view.show(own)
    }
  }

  async function findOutcome(own: RecoveryScope, entry: VoiceOutboxEntry, operation: OperationContext): Promise<void> {
    try {
      const result = entry.stage === 'awaiting-history' ? undefined : await askServer(own, entry, operation)
      // An undefined result, from an entry already awaiting the history, passes this test just
      // like a success. A pending or failed one has ok false and stops here.
      if (operation.isCurrent() && result?.ok !== false) await askHistory(own, entry, operation, result)
    } catch (error) {
      if (operation.isCurrent()) view.noteFailedRead(own, entry.clientRequestId)
      throw error
    }
  }

  async function askServer(
    own: RecoveryScope,
    entry: VoiceOutboxEntry,
    { signal, isCurrent }: OperationContext,
  ): Promise<VoiceSendResult> {
    const result = await options.recover(own.userId, entry, { signal, isCurrent })
    if (!isCurrent()) return result
    observeOutcome(result)
    // A pending outcome isn't announced, because a later look can still settle it.
    if (!result.ok && !result.pending) options.notify(result.message)
    return result
  }

  async function askHistory(
    own: RecoveryScope,
    { clientRequestId }: VoiceOutboxEntry,
    { signal, isCurrent }: OperationContext,
    result?: VoiceSent,
  ): Promise<void> {
    const readEntry = (): VoiceOutboxEntry | undefined => getVoiceOutboxEntry(own.userId, clientRequestId)
    // Read anew, because asking the server may just have written the event id that the history is
    // searched for.
    const arrived = readEntry()
    const presentedIds: string[] = []

    // Called back once the history shows the message. It accepts only the same event id and retry
    // attempt as at the start: if a new attempt began meanwhile, it returns false and the entry
    // stays.
    function acknowledgePresented(userMessageEventId: string): boolean {
      const latest = readEntry()
      const isSame =
        latest?.stage === 'awaiting-history' &&
        latest.userMessageEventId === userMessageEventId &&
        latest.retryAttemptId === arrived?.retryAttemptId
      if (!isCurrent() || !isSame) return false
      view.notePresented(own, latest)
      presentedIds.push(userMessageEventId)
      view.show(own)
      return true
    }

    const userMessageEventId = arrived?.userMessageEventId
    const context = { signal, isCurrent, userMessageEventId, acknowledgePresented }
    const history = (await options.onRecovered?.(result, context)) ?? {}
    if (!isCurrent()) return
    // Only an explicit false is a failed read; a callback that returns nothing goes on to
    // settling. The failure is noted only while a reply is still being waited for.
    if (history.historyReadSucceeded === false) {
      if (readEntry()?.replyPresentation) view.noteFailedRead(own, clientRequestId)
      return
    }
    const preservedIds = [...(history.preserveClientRequestIds ?? []), ...othersPending(own, clientRequestId)]
    settle({ preserveClientRequestIds: preservedIds })
    // The two lists hold different ids: presentedIds are event ids of messages, preservedIds are
    // client request ids.
    pruneDeliveredVoiceEntries(own.userId, presentedIds, preservedIds)
  }

  /** What this read has just decided isn't undecided any more. */
  const othersPending = (own: RecoveryScope, clientRequestId: string): string[] =>
    view
      .read(own)
      .entries.filter((entry) => view.memoOf(own, entry).businessPending === true)
      .map((entry) => entry.clientRequestId)
      .filter((id) => !options.onRecovered || id !== clientRequestId)

  return { read }
}
