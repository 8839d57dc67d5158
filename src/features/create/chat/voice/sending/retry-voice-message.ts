/*
 * Asks the server what became of an outbox entry and lets the answer choose between settling it,
 * waiting, sending the recording again and having the server deliver it once more. Each wait for
 * an answer is followed by a fresh look at the page and the entry, and where either has changed,
 * the result is pending and the newer state is left alone. A new attempt id is stored before the
 * command that carries it goes out, so that an older attempt can find that it has been replaced.
 */
import {
  currentAttemptId,
  deliveryProgressOf,
  probeVoiceMessageState,
  reconcileDeliveryRef,
  voiceRevisionPatch,
  type VoiceStateVerdict,
} from '../delivery/voice-delivery-state'
import { removeVoiceArchive } from '../archive/voice-archives'
import type { VoiceMessageStatus } from '../delivery/voice-message-records'
import { isDiscardableVoiceFailure, voiceFailureCode } from '../outbox/voice-failures'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { moveVoiceEntry } from '../outbox/voice-outbox-records'
import { commandVoice, endFailedDelivery, reserveVoiceInput } from './deliver-voice'
import { changeEntry, NO_FAILURE, settleArrived, settleFailed } from './entry-changes'
import { notSent, stillSending, TRY_LATER } from './send-outcomes'
import { refuseLost, runVoiceSend } from './send-voice-segment'
import { followVoiceAttempt } from './voice-checkpoint'
import { followRun, hasNeverArrived, isCurrentEntry, isUntouchedEntry, requestsOf } from './voice-run'
import type { VoiceSendContext, VoiceSendResult } from './voice-send-types'

export interface VoiceEntryOrder {
  userId: string
  entry: VoiceOutboxEntry
}

/**
 * Sends a message again if the server hasn't got it, and else has the server deliver it again. Rejects after a minute;
 * what is under way then is the recovery's.
 */
export function retryVoiceMessage(context: VoiceSendContext, order: VoiceEntryOrder): Promise<VoiceSendResult> {
  const { userId, entry } = order
  const { chatId, clientRequestId } = entry
  const requests = requestsOf(context)
  // Two taps on the same attempt give the same key. Once a new attempt is stored, currentAttemptId
  // differs, and a later tap gets a run of its own.
  const key = JSON.stringify(['voice-retry', userId, chatId, clientRequestId, currentAttemptId(entry)])
  return requests.run(key, ({ signal, isCurrent }) => {
    // Both the run and the page must still want the answer. A context without isActive counts as
    // active, because undefined is not false.
    const isActive = (): boolean => isCurrent() && context.isActive?.() !== false
    return retry({ ...context, requests, readSignal: signal, isActive }, order)
  })
}

async function retry(context: VoiceSendContext, { userId, entry }: VoiceEntryOrder): Promise<VoiceSendResult> {
  // Comes before the probe, so a recording that is lost for good costs no request.
  if (isDiscardableVoiceFailure(entry)) return refuseLost(context, userId, entry)
  if (!isCurrentEntry(context, userId, entry)) return stillSending(entry)
  const verdict = await probeVoiceMessageState(context.delivery, entry, true, context.readSignal)
  // The verdict describes the entry as it was before the wait. Acting on it after another attempt
  // has written to the entry could send the message twice.
  if (!isInFront(context) || !isUntouchedEntry(context, userId, entry)) return stillSending(entry)
  const status = statusOf(verdict)
  // The patch can carry a newer attempt id into the entry, so latest and entry may name different
  // attempts from here on. The failed case below depends on that difference.
  const patch = status ? voiceRevisionPatch(entry, status) : {}
  const latest = Object.keys(patch).length > 0 ? changeEntry(userId, entry, patch) : entry
  if (!latest) return stillSending(entry)
  const order = { userId, entry: latest }
  switch (verdict.kind) {
    case 'delivered': {
      const receipt = reconcileDeliveryRef(verdict.result, latest.creationDeliveryRef)
      return settleArrived(context, userId, latest, receipt)
    }
    case 'pending':
      return waitForServer(order, verdict.status)
    case 'missing':
      // A message from chat A moves only if there is a talk and it is in another chat, say B. With
      // no talk, or one that is still in A, it is sent again where it is.
      return context.talk && context.talk.chatId !== entry.chatId
        ? sendAlong(context, context.talk, order)
        : sendAgain(context, order)
    case 'failed': {
      // The server's failure may belong to an attempt other than the one that was tapped.
      const isOfNewerAttempt = currentAttemptId(latest) !== currentAttemptId(entry)
      const isLost = voiceFailureCode(verdict.status) !== null
      const { retryAllowed } = verdict.status
      // For the tapped attempt, a retryAllowed that is left out counts as yes: undefined !== false
      // leads to another delivery.
      if (!isOfNewerAttempt && !isLost && retryAllowed !== false) return deliverAgain(context, order)
      // For a newer attempt, it counts as no: only an explicit true offers the retry, and nothing
      // is sent by this tap.
      const mayRetry = isOfNewerAttempt && !isLost && retryAllowed === true
      return settleFailed(context, userId, latest, verdict.status, mayRetry)
    }
    case 'retry':
      return deliverAgain(context, order)
    default:
      return stillSending(entry)
  }
}

const isInFront = (context: VoiceSendContext): boolean => context.isForeground?.() !== false

function statusOf(verdict: VoiceStateVerdict): VoiceMessageStatus | undefined {
  if (verdict.kind === 'delivered') return verdict.result.voiceMessage
  return 'status' in verdict ? verdict.status : undefined
}

/**
 * Writes down what the server said without sending anything. A failed entry whose status is
 * received loses its failure and goes back to delivering. With any other status the stage stays,
 * and the result says unknown.
 */
function waitForServer({ userId, entry }: VoiceEntryOrder, status?: VoiceMessageStatus): VoiceSendResult {
  // Without an answer, a message that has failed stays as it is, and nothing goes on by itself.
  if (!status && entry.stage === 'failed') return notSent('voice-message-failed', TRY_LATER, entry)
  const isUnderWay = status?.state === 'received'
  changeEntry(userId, entry, {
    deliveryProgress: deliveryProgressOf(status),
    ...(status?.transcript && { transcript: status.transcript }),
    // Nobody looks after one that has failed.
    ...(isUnderWay && { ...NO_FAILURE, stage: 'delivering' }),
  })
  return stillSending(entry, { pendingState: isUnderWay ? 'processing' : 'unknown' })
}

/** Null when no new id could be made. */
function newAttempt({ identity, historyAfterSeq }: VoiceSendContext, entry: VoiceOutboxEntry) {
  const retryAttemptId = identity.newClientRequestId()
  // An id that repeats the request's own or the current attempt's would make the new attempt look
  // like the old one.
  if (retryAttemptId === entry.clientRequestId || retryAttemptId === currentAttemptId(entry)) return null
  // The bubble moves to where the user has tapped.
  return { ...entry, retryAttemptId, displayTimestamp: Date.now(), historyAfterSeq, attempts: entry.attempts + 1 }
}

/** The server has never heard of it. */
async function sendAgain(context: VoiceSendContext, { userId, entry }: VoiceEntryOrder): Promise<VoiceSendResult> {
  // That the server doesn't know the message is not enough, since a command may still be on its
  // way. Unless hasNeverArrived agrees, the entry stays as it is and the result is pending.
  const attempt = hasNeverArrived(entry) ? newAttempt(context, entry) : null
  return attempt ? sendAttempt(context, userId, attempt) : stillSending(entry)
}

function sendAttempt(
  context: VoiceSendContext,
  userId: string,
  attempt: VoiceOutboxEntry & { retryAttemptId: string },
): Promise<VoiceSendResult> | VoiceSendResult {
  const inputTicket = { attemptId: attempt.retryAttemptId }
  // No command has gone out for this attempt yet, whatever the one before it did, so
  // dispatchAttempted starts again at false.
  const retry = { ...attempt, inputTicket, dispatchAttempted: false }
  if (!context.store.write(userId, retry)) return stillSending(attempt)
  const { chatId, filePath, filename, mimeType, durationMs } = attempt
  // The chat comes from the attempt, so a moved message goes to its new chat. Passing retry makes
  // runVoiceSend follow the stored entry where it would otherwise create a fresh one.
  return runVoiceSend(context, { userId, chatId, segment: { filePath, filename, mimeType, durationMs }, retry })
}

/** The talk has gone on since, and the message goes along. */
async function sendAlong(
  context: VoiceSendContext,
  { chatId, takeBack }: NonNullable<VoiceSendContext['talk']>,
  { userId, entry }: VoiceEntryOrder,
): Promise<VoiceSendResult> {
  const attempt = hasNeverArrived(entry) ? newAttempt(context, entry) : null
  // From now on, another window that is about to send the entry finds an attempt that isn't its own, and stops.
  const claimed = attempt && { ...attempt, inputTicket: undefined }
  // The claim has to be stored before takeBack is awaited, or another window could send the entry
  // during the wait.
  if (!claimed || !context.store.write(userId, claimed)) return stillSending(entry)
  const refusal = notSent('voice-message-failed', TRY_LATER, entry)
  // There are three outcomes: true lets the message move, false leaves it pending, and a rejection
  // becomes null and ends in a refusal.
  const isFree = await takeBack(entry.voiceMessageId).catch(() => null)
  if (!isInFront(context) || !isCurrentEntry(context, userId, claimed)) return stillSending(entry)
  if (isFree === null) return refusal
  if (!isFree) return stillSending(entry)
  const voiceMessageId = context.identity.newVoiceMessageId()
  // Its sound is waited for under the new name only.
  removeVoiceArchive(userId, entry.voiceMessageId)
  const moved = moveVoiceEntry(userId, claimed, { chatId, voiceMessageId })
  // The claimed id is carried on, so the claim and the send count as one attempt.
  return moved ? sendAttempt(context, userId, { ...moved, retryAttemptId: claimed.retryAttemptId }) : refusal
}

/** The server has the message, and couldn't deliver it. */
async function deliverAgain(context: VoiceSendContext, order: VoiceEntryOrder): Promise<VoiceSendResult> {
  const { userId, entry } = order
  const { delivery, store } = context
  // The method is optional, and bind keeps its this when it is called later without the object.
  const deliver = delivery.retryVoiceMessage?.bind(delivery)
  const refusal = notSent('voice-message-failed', TRY_LATER, entry)
  const attempt = newAttempt(context, entry)
  if (!deliver) return refusal
  if (!attempt) return stillSending(entry)
  const { retryAttemptId: attemptId } = attempt
  // The ticket is reserved for the new id while the outbox still holds the old attempt. That is
  // why the check after it compares with entry and not with attempt.
  const inputTicket = await reserveVoiceInput(context, entry, attemptId).catch(() => null)
  if (!isInFront(context) || !isUntouchedEntry(context, userId, entry)) return stillSending(entry)
  if (inputTicket === null) return refusal
  // Stored as dispatched before the command leaves. If the page goes away in between, the entry
  // already says that a command may have arrived.
  const dispatched: VoiceOutboxEntry = {
    ...attempt,
    ...NO_FAILURE,
    inputTicket,
    dispatchAttempted: true,
    dispatchedAt: Date.now(),
    stage: 'delivering',
    deliveryProgress: 'processing',
    replyPresentation: undefined,
  }
  if (!store.write(userId, dispatched)) return stillSending(entry)

  // The checkpoint takes its attempt id from the entry it is given, so it must get the one that
  // was just stored. With the old entry its writes would be refused.
  const run = { context, userId, entry: dispatched, checkpoint: followVoiceAttempt(context, userId, dispatched) }
  const { chatId, voiceMessageId } = entry
  // The command's clientRequestId is the new attempt's id, not the one the entry was created with.
  // The voiceMessageId stays the same.
  const command = { chatId, voiceMessageId, clientRequestId: attemptId, inputTicket }
  return followRun(
    run,
    commandVoice(run, () => deliver(command)),
  ).catch((error: unknown) => endFailedDelivery(run, error))
}
