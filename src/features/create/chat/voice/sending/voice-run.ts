import { ageMs } from '@/platform/clock'
import { createRequestRunner, type RequestRunner } from '../../requests/request-runner'
import { currentAttemptId, isCurrentVoiceAttempt, voiceCommandKey } from '../delivery/voice-delivery-state'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { getVoiceOutboxEntry } from '../outbox/voice-outbox-records'
import { moveToNotSent } from './entry-changes'
import { notStored, stillSending } from './send-outcomes'
import type { VoiceCheckpoint } from './voice-checkpoint'
import type { VoiceNotSent, VoiceSendContext } from './voice-send-types'

/** One attempt on its way to the server. */
export interface VoiceRun {
  context: VoiceSendContext
  userId: string
  /** As the attempt has found it. */
  entry: VoiceOutboxEntry
  checkpoint: VoiceCheckpoint
}

/** For callers without a runner of their own. */
const ownRequests = createRequestRunner()
export const requestsOf = (context: VoiceSendContext): RequestRunner => context.requests ?? ownRequests

const runs = new Set<VoiceRun>()

/** Notes that an attempt is under way for as long as the work takes. */
export async function followRun<Result>(run: VoiceRun, work: Promise<Result>): Promise<Result> {
  runs.add(run)
  try {
    return await work
  } finally {
    runs.delete(run)
  }
}

/** Whether this app is at work on an entry, so that what the server says of it may be out of date. */
export function isUnderWay(context: VoiceSendContext, userId: string, entry: VoiceOutboxEntry): boolean {
  const { clientRequestId, chatId } = entry
  const isOfEntry = (run: VoiceRun): boolean =>
    run.userId === userId && run.entry.clientRequestId === clientRequestId && !run.checkpoint.settled
  const command = voiceCommandKey(userId, chatId, currentAttemptId(entry))
  return [...runs].some(isOfEntry) || requestsOf(context).isPending(command)
}

/** Whether page, account and attempt are still the ones that this began with. */
export const isCurrentEntry = (context: VoiceSendContext, userId: string, entry: VoiceOutboxEntry): boolean =>
  context.isActive?.() !== false && isCurrentVoiceAttempt(userId, entry.clientRequestId, currentAttemptId(entry))
export const isCurrentRun = ({ context, userId, entry }: VoiceRun): boolean => isCurrentEntry(context, userId, entry)

/** The same, and nothing was learnt of the entry meanwhile. */
export function isUntouchedEntry(context: VoiceSendContext, userId: string, entry: VoiceOutboxEntry): boolean {
  const latest = getVoiceOutboxEntry(userId, entry.clientRequestId)
  const facts = ['stage', 'dispatchAttempted', 'deliveryRevision', 'userMessageEventId', 'retryAllowed'] as const
  return isCurrentEntry(context, userId, entry) && facts.every((name) => latest?.[name] === entry[name])
}

/** Whether the next step may be taken, too: the user may have said something else meanwhile. */
export const isWantedRun = (run: VoiceRun): boolean => run.context.isForeground?.() !== false && isCurrentRun(run)

/** The server may take this long to hear a message and to answer it. */
export const COMMAND_TIMEOUT_MS = 125_000

/** Asked when the server doesn't know a message: whether it would know it by now. */
export const hasNeverArrived = (entry: VoiceOutboxEntry): boolean => {
  const { dispatchAttempted, dispatchedAt = entry.recordedAt } = entry
  return dispatchAttempted === false || ageMs(dispatchedAt) >= COMMAND_TIMEOUT_MS
}

/** What the server can't have stays here, and the user can send it later. */
export function interruptRun({ context, userId, entry, checkpoint }: VoiceRun): VoiceNotSent {
  checkpoint.detach()
  const latest = getVoiceOutboxEntry(userId, entry.clientRequestId)
  const isOurs = latest !== undefined && currentAttemptId(latest) === currentAttemptId(entry)
  if (isOurs && latest.dispatchAttempted === false) moveToNotSent(context, userId, latest)
  return stillSending(entry)
}

export function endUnstored({ entry, checkpoint }: VoiceRun): VoiceNotSent {
  checkpoint.detach()
  return notStored(entry)
}
