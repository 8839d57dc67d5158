/*
 * Has the open chat re-read its writing actions when the message for a handoff's approval is not
 * among them yet. A call does one read at most, and the counts kept between calls stop the repeats
 * for the same visit, handoff, job and billing sequence.
 */
import type { NativeHandoff } from '../../../chat/support/writing-contract-calls'
import { decodeAttempt } from '../../../chat/writing/generation-attempt'
import type { ConversationRoom } from '../../conversation/conversation-room'

const MOST_READS = 2

/** Lets the chat show that somebody has said yes, as soon as the server has written it down. */
export function createApprovalMessages({ conversation }: Pick<ConversationRoom, 'conversation'>) {
  const reads = new Map<string, number>()
  let running: string | undefined

  return async function show(handoff: NativeHandoff, visitKey: string): Promise<void> {
    const { dshTaskId, jobId, billingSequence } = decodeAttempt(handoff.attempt) ?? {}
    const isShown = conversation.messages.value.some(
      ({ writingApprovalAction: shown }) =>
        shown?.nativeHandoffId === handoff.nativeHandoffId &&
        shown.jobId === jobId &&
        shown.billingSequence === billingSequence,
    )
    const key = JSON.stringify([visitKey, handoff.nativeHandoffId, jobId, billingSequence])
    const count = reads.get(key) ?? 0
    // Without a decoded task id there is no approval to look for.
    if (!dshTaskId || isShown || running === key || count >= MOST_READS) return
    // Counted before the read, so a failed read uses up one of the two as well.
    reads.set(key, count + 1)
    running = key
    await conversation.refreshLatest({ writingActionsOnly: true }).catch(() => undefined)
    running = undefined
  }
}
