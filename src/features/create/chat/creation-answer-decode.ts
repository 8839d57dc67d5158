/*
 * Turns the server's word on a user's answer into a typed state, and reads from it what there is
 * to say. The parts for confirmation, next delivery and generation feed one schema, which the
 * decoder applies to an untyped value. The two functions at the end take the decoded state, the
 * last one together with the state of the deliveries.
 */
import * as v from 'valibot'
import { decodeOrNull, filled, lenient, textIfGiven } from '@/lib/decode'
import type { CreationDeliveryState } from './creation-delivery-decode'

/**
 * A flag of another type is dropped, and the record around it stays valid.
 */
const flagIfGiven = lenient(v.boolean())
/**
 * The const type parameter keeps the literals, so the field's type is a union of them and not
 * plain string.
 */
const choiceIfGiven = <const Options extends readonly string[]>(options: Options) => lenient(v.picklist(options))

const confirmationSchema = v.object({
  status: v.picklist(['not_attempted', 'accepted', 'rejected', 'unknown']),
  requestId: textIfGiven,
  replayed: flagIfGiven,
  message: textIfGiven,
  provenance: v.optional(v.unknown()),
})

const nextDeliverySchema = v.object({
  status: v.picklist(['accepted', 'absent', 'conflict', 'stale', 'unavailable', 'commit_unknown', 'unknown']),
  deliveryId: textIfGiven,
  requestId: textIfGiven,
  message: textIfGiven,
  replayed: flagIfGiven,
  sent: choiceIfGiven(['accepted', 'unknown', 'unavailable']),
  sourceStatus: choiceIfGiven(['current', 'stale', 'unknown']),
})

/**
 * An odd status here refuses the whole answer, because this part is optional but not lenient. A
 * bad error is merely dropped: { code: 'x' } has no message, so the generation stays failed,
 * without an error.
 */
const generationSchema = v.object({
  status: v.picklist(['not_started', 'pending', 'running', 'completed', 'failed', 'unknown', 'unavailable']),
  stage: choiceIfGiven(['characters', 'method', 'outline']),
  requestId: textIfGiven,
  requestFingerprint: textIfGiven,
  taskId: textIfGiven,
  outputRevisionId: textIfGiven,
  outputHash: textIfGiven,
  outputScriptHash: textIfGiven,
  outputMethodPresentationHash: textIfGiven,
  message: textIfGiven,
  replayed: flagIfGiven,
  error: lenient(v.object({ code: filled, message: filled, recoverable: flagIfGiven })),
})

/** What became of a user's answer, and what comes next. */
export const creationAnswerStateSchema = v.object({
  status: v.picklist([
    'not_applicable',
    'pending',
    'candidate_rejected',
    'invalidated',
    'confirmed',
    'unknown',
    'unavailable',
  ]),
  clientRequestId: textIfGiven,
  sourceRpcId: textIfGiven,
  deliveryId: textIfGiven,
  userMessageEventId: textIfGiven,
  message: textIfGiven,
  messageSeq: lenient(v.pipe(v.number(), v.safeInteger())),
  confirmation: v.optional(confirmationSchema),
  nextDelivery: v.optional(nextDeliverySchema),
  generation: v.optional(generationSchema),
})
export type CreationAnswerState = v.InferOutput<typeof creationAnswerStateSchema>

export const decodeCreationAnswerState = (value: unknown): CreationAnswerState | null =>
  decodeOrNull(creationAnswerStateSchema, value)

/** What the server has to say about an answer that isn't simply taken. */
export function creationAnswerMessage({ status, message }: CreationAnswerState): string | null {
  // With the other statuses a message is held back. A blank one gives null, any other is returned
  // untrimmed.
  const speaks = ['pending', 'unknown', 'unavailable', 'invalidated', 'candidate_rejected'].includes(status)
  return speaks && message?.trim() ? message : null
}

/** Whether there is something to show as the reply to a voice message. */
export function hasVoiceReply(
  delivery: CreationDeliveryState | null | undefined,
  answer: CreationAnswerState | null | undefined,
): boolean {
  // A found state without items decides nothing, and the answer is asked next.
  if (delivery?.status === 'found' && delivery.items.length > 0) return true
  // A confirmed answer counts even without a message, a pending one only with it.
  return answer ? answer.status === 'confirmed' || creationAnswerMessage(answer) !== null : false
}
