/*
 * Weighs what the server says about a voice message against the entry that waits in the outbox.
 * Ids and the delivery revision decide whether a status speaks of the entry's latest attempt, an
 * earlier one or a newer one. `probeVoiceMessageState` uses that comparison to reach a verdict,
 * `voiceRevisionPatch` to bring the entry up to date. Other functions here sort errors by whether
 * the message may still have arrived, and hold a receipt to the delivery that was expected.
 */
import type { DeliveryReceipt } from '../../creation-delivery-decode'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { getVoiceOutboxEntry } from '../outbox/voice-outbox-records'
import { asRecord, voiceErrorCodeOf } from '../outbox/voice-readers'
import type { VoiceMessageApi } from './voice-message-api'
import type { VoiceDeliveryResult, VoiceMessageStatus } from './voice-message-records'

/** What the server says of an entry that waits here. */
export type VoiceStateVerdict =
  | { kind: 'delivered'; result: VoiceDeliveryResult }
  | { kind: 'failed'; status: VoiceMessageStatus }
  | { kind: 'pending'; status?: VoiceMessageStatus }
  | { kind: 'retry'; status: VoiceMessageStatus }
  /** An answer about an earlier attempt. */
  | { kind: 'stale' }
  /** The server has never heard of the message. */
  | { kind: 'missing' }

type Identified = Pick<VoiceOutboxEntry, 'chatId' | 'voiceMessageId' | 'clientRequestId'>
type Attempted = Identified & Pick<VoiceOutboxEntry, 'retryAttemptId' | 'deliveryRevision' | 'dispatchAttempted'>

/** The latest attempt to send an entry. */
export const currentAttemptId = (entry: Pick<VoiceOutboxEntry, 'retryAttemptId' | 'clientRequestId'>): string =>
  entry.retryAttemptId ?? entry.clientRequestId

/**
 * Falls back like `currentAttemptId`, so a first attempt has the same id on both sides.
 */
const attemptOfStatus = ({ deliveryRequestId, clientRequestId }: VoiceMessageStatus): string =>
  deliveryRequestId ?? clientRequestId

/**
 * A failed request doesn't throw but becomes a verdict. With `allowsRetry` false, a status that
 * would give "retry" gives "pending".
 */
export async function probeVoiceMessageState(
  delivery: Partial<Pick<VoiceMessageApi, 'fetchVoiceMessageState'>>,
  entry: Attempted,
  allowsRetry: boolean,
  signal?: AbortSignal,
): Promise<VoiceStateVerdict> {
  if (!delivery.fetchVoiceMessageState) return { kind: 'pending' }
  try {
    const status = await delivery.fetchVoiceMessageState(entry.chatId, entry.voiceMessageId, signal)
    const comparison = compareDeliveryRevision(entry, status)
    if (comparison === 'stale') return { kind: 'stale' }
    return comparison === 'unknown' ? { kind: 'pending' } : verdictOf(status, allowsRetry)
  } catch (error) {
    const code = voiceErrorCodeOf(error)
    // Any other error says nothing certain about the message, so the entry stays pending.
    const isMissing = code === 'creation_voice_not_found' || code.includes('404')
    return { kind: isMissing ? 'missing' : 'pending' }
  }
}

function verdictOf(status: VoiceMessageStatus, allowsRetry: boolean): VoiceStateVerdict {
  const { state, userMessageEventId, deliveryOutcome, retryAllowed } = status
  // Without the event id, a delivered state isn't enough and falls through to retry or pending.
  if (state === 'delivered' && userMessageEventId) {
    const chat = { reply: '', userMessageEventId, messageSeq: null }
    return { kind: 'delivered', result: { voiceMessage: status, chat, replayed: true } }
  }
  // A failed state counts as final if the outcome says so, or if the outcome is open and a retry
  // is allowed. With no outcome and no retry allowed, the entry stays pending.
  const hasFailed = deliveryOutcome === 'failed' || (retryAllowed && (deliveryOutcome ?? 'unknown') === 'unknown')
  if (state === 'failed' && hasFailed) return { kind: 'failed', status }
  return { kind: retryAllowed && allowsRetry ? 'retry' : 'pending', status }
}

/** "unknown": the status speaks of something else, or of an attempt that can't be placed. */
export function compareDeliveryRevision(
  entry: Attempted,
  status: VoiceMessageStatus,
): 'unknown' | 'stale' | 'current' | 'newer' {
  const names = ['chatId', 'voiceMessageId', 'clientRequestId'] as const
  if (names.some((name) => entry[name] !== status[name])) return 'unknown'
  const { deliveryRevision: known = -1 } = entry
  const { deliveryRevision: told = -1 } = status
  // Comes before the attempt ids: with 3 known, a status of 2 is stale even if it names the same
  // attempt. A missing revision counts as -1, below 0.
  if (told < known) return 'stale'
  if (attemptOfStatus(status) === currentAttemptId(entry)) return 'current'
  // Another attempt at revision 4 after 3 is newer; at an equal revision there is no telling which
  // came later.
  return told > known ? 'newer' : 'unknown'
}

/** What an entry takes over from a status. A newer attempt was made on another phone, or by an earlier run of this one. */
export function voiceRevisionPatch(entry: Attempted, status: VoiceMessageStatus): Partial<VoiceOutboxEntry> {
  const comparison = compareDeliveryRevision(entry, status)
  if (comparison === 'stale' || comparison === 'unknown') return {}
  const { deliveryRevision } = status
  // A newer attempt takes the place of the entry's own, and the input ticket is cleared with it;
  // for the current attempt both stay.
  return {
    ...(deliveryRevision !== undefined && { deliveryRevision }),
    ...(comparison === 'newer' && { retryAttemptId: attemptOfStatus(status), inputTicket: undefined }),
    // It had been taken for one that never left.
    ...(entry.dispatchAttempted === false && { dispatchAttempted: true }),
  }
}

/** A voice answers the question that was asked when it was recorded, also if the receipt names another one. */
export function reconcileDeliveryRef(receipt: VoiceDeliveryResult, expected?: DeliveryReceipt): VoiceDeliveryResult {
  if (!expected) return receipt
  const { creationDeliveryRef: told } = receipt.voiceMessage
  const voiceMessage = { ...receipt.voiceMessage, creationDeliveryRef: expected }
  if (!told || told.deliveryId === expected.deliveryId) return { ...receipt, voiceMessage }
  // The receipt names another delivery, so its chat states can't stand for the expected one and
  // become unknown.
  const unknown = { status: 'unknown', message: '语音回执的交付引用与录音开始时不一致' } as const
  const creationAnswerState = { ...unknown, deliveryId: expected.deliveryId }
  return { ...receipt, voiceMessage, chat: { ...receipt.chat, creationDeliveryState: unknown, creationAnswerState } }
}

export function deliveryProgressOf(
  status: VoiceMessageStatus | undefined,
): NonNullable<VoiceOutboxEntry['deliveryProgress']> {
  // Without a status all of these are undefined and the result is "unknown". A received message
  // counts as under way unless its outcome is unknown or failed, or a retry is allowed.
  const { state, deliveryOutcome, retryAllowed, deliveryAttempted } = status ?? {}
  const isOpen = deliveryOutcome === 'unknown' || deliveryOutcome === 'failed' || retryAllowed === true
  const isUnderWay = state === 'received' && !isOpen
  if (!isUnderWay) return 'unknown'
  return deliveryAttempted ? 'agent-processing' : 'processing'
}

/** After these, the message may have arrived all the same. */
export const UNCERTAIN_VOICE_CODES: ReadonlySet<string> = new Set([
  '',
  'creation_input_scope_changed',
  'unknown_error',
  'aborted',
  'voice_message_response_invalid',
  'network_error',
  'timeout',
  'voice_send_interrupted',
  'creation_voice_receipt_missing',
  'creation_chat_upstream_timeout',
  'creation_chat_unavailable',
  'creation_chat_upstream_error',
  'creation_voice_delivery_timeout',
  'creation_voice_delivery_unavailable',
  'creation_voice_delivery_failed',
  'creation_voice_delivery_unknown',
  'creation_voice_delivery_pending',
  'creation_voice_processing',
])

/**
 * Server errors count whatever their code: a 503 is uncertain, while a 400 depends on its code.
 */
export function isUncertainVoiceError(error: unknown): boolean {
  const status = asRecord(error)?.status
  return (typeof status === 'number' && status >= 500) || UNCERTAIN_VOICE_CODES.has(voiceErrorCodeOf(error))
}

/**
 * Reads the entry afresh. False once it is gone or a retry has given it another attempt id, so
 * work for the old attempt can tell that it is outdated.
 */
export function isCurrentVoiceAttempt(userId: string, clientRequestId: string, attemptId: string): boolean {
  const entry = getVoiceOutboxEntry(userId, clientRequestId)
  return entry !== undefined && currentAttemptId(entry) === attemptId
}

/** Under which the request runner knows the sending of an attempt. */
export const voiceCommandKey = (userId: string, chatId: string, attemptId: string): string =>
  JSON.stringify(['voice-command', userId, chatId, attemptId])
