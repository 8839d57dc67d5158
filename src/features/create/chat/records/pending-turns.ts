import * as v from 'valibot'
import { filled, nonEmpty } from '@/lib/decode'
import { storage } from '@/platform/storage'
import { deliveryReceiptSchema } from '../creation-delivery-decode'
import { createNamespacedStore } from '../record-store/namespaced-store'
import { isChatLocalId } from './chat-local-id'
import { discussionSubjectFields } from './pending-discussions'
import { isChatStreamPath } from './stream-path'

const finite = v.pipe(v.number(), v.finite())
const flag = v.optional(v.boolean())
const shortText = v.optional(v.pipe(filled, v.maxLength(160)))
const targetId = v.custom<string>((value) => isChatLocalId(value) && value === value.trim())
const count = (least: number) => v.nullable(v.pipe(v.number(), v.safeInteger(), v.minValue(least)))

const turnSchema = v.object({
  /** Null while the conversation has no chat yet. */
  chatId: v.nullable(nonEmpty),
  /** Names this attempt to send the message. */
  clientRequestId: nonEmpty,
  /** Names the message over all attempts; without it the first attempt does. */
  logicalMessageId: v.optional(v.string()),
  text: v.string(),
  /** The reply follows this message. */
  afterSeq: finite,
  createdAt: finite,
  windowId: v.optional(nonEmpty),
  /** What the window showed when a turn without a chat was written. */
  inputTarget: v.optional(
    v.variant('kind', [
      v.strictObject({ kind: v.literal('chat'), chatId: targetId }),
      v.strictObject({ kind: v.literal('new'), conversationId: targetId }),
    ]),
  ),
  inputScopeChanged: flag,
  loopAnswer: v.optional(v.strictObject({ loopId: filled, questionId: filled, clientRequestId: filled })),
  creationDiscussion: v.optional(v.strictObject(discussionSubjectFields)),
  retryBlockedReason: shortText,
  serverUnexecuted: flag,
  state: v.optional(v.picklist(['awaiting_rendered', 'ready', 'not_sent'])),
  /** The text was never sent and is in the composer again. */
  isReturned: flag,
  architectInvitationId: v.optional(v.pipe(v.string(), v.regex(/^[\w.:-]{1,160}$/))),
  nativeWritingRetryOf: shortText,
  creationDeliveryRef: v.optional(deliveryReceiptSchema),
  streamAutoRead: flag,
  streamRequestSnapshot: v.optional(
    v.strictObject({
      billingPolicyVersion: count(1),
      maximumPoints: count(0),
      idempotencyKey: v.pipe(filled, v.maxLength(256)),
    }),
  ),
  streamPath: v.optional(v.string()),
  streamPostAttempted: flag,
  streamPostAccepted: flag,
  backgroundGenerationStartedAt: v.optional(v.pipe(v.number(), v.safeInteger())),
  observationPreset: v.optional(v.literal('novel-architect')),
  streamReplayAttempted: flag,
  /** The reserved input. It isn't checked: a faulty one must not cost the turn. */
  inputTicket: v.optional(v.custom<{ attemptId: string }>(() => true)),
})

/** A message somebody has written, from the moment it is sent until its outcome is known. */
export type PendingTurn = v.InferOutput<typeof turnSchema>

export const isPendingTurn = (value: unknown): value is PendingTurn => v.is(turnSchema, value) && isConsistent(value)

/** What may not stand beside each other in one turn. */
function isConsistent(turn: PendingTurn): boolean {
  const wasNeverPosted = turn.streamPostAttempted === false
  const isUnsent = turn.state === 'not_sent'
  if (isUnsent && !wasNeverPosted && turn.serverUnexecuted !== true) return false
  if (turn.chatId === null && !(isUnsent && wasNeverPosted)) return false
  if (turn.nativeWritingRetryOf !== undefined && turn.creationDeliveryRef) return false
  if ((turn.streamPostAccepted || turn.streamReplayAttempted) && !turn.streamPostAttempted) return false
  if ((turn.backgroundGenerationStartedAt ?? turn.createdAt) < turn.createdAt) return false
  if (turn.streamPath === undefined) return true
  return turn.chatId !== null && isChatStreamPath(turn.streamPath, turn.chatId, turn.clientRequestId)
}

const store = createNamespacedStore<PendingTurn>({
  namespace: 'lumo.createChat.pendingTurns.v2',
  identity: ({ clientRequestId }) => clientRequestId,
  valid: isPendingTurn,
  legacy(owner) {
    const stored = storage.get(`lumo.createChat.pendingTurn.v1:${owner}`) ?? ''
    if (stored === '') return []
    if (!isPendingTurn(stored)) throw new Error('chat_legacy_journal_unreadable')
    return [stored]
  },
})

/** Earlier versions of the app let people throw such a message away. */
export function isDraftDiscarded(owner: string, chatId: string | null, logicalMessageId: string): boolean {
  const parts = [owner, chatId ?? '', logicalMessageId].map(encodeURIComponent)
  try {
    return storage.get(`lumo.createChat.discardedDraft.v1:${parts.join(':')}`) === true
  } catch {
    return false
  }
}

const isDiscarded = (owner: string, turn: PendingTurn): boolean =>
  isDraftDiscarded(owner, turn.chatId, turn.logicalMessageId ?? turn.clientRequestId)

/** The newest first. */
export function listPendingTurns(owner: string): PendingTurn[] {
  const turns = store.read(owner).records.filter((turn) => !isDiscarded(owner, turn))
  return turns.sort((first, second) => second.createdAt - first.createdAt)
}

/** Without an id, the newest turn. */
export function findPendingTurn(owner: string, clientRequestId?: string): PendingTurn | null {
  const turns = listPendingTurns(owner)
  return (clientRequestId ? turns.find((turn) => turn.clientRequestId === clientRequestId) : turns[0]) ?? null
}

/**
 * A request id stands for one message for ever: who wrote what to whom never changes, how far it has come does. True also
 * when the phone is full: then the turn stays in memory and is written later.
 */
export function savePendingTurn(owner: string, turn: PendingTurn): boolean {
  if (!owner || !isPendingTurn(turn) || isDiscarded(owner, turn)) return false
  const known = findPendingTurn(owner, turn.clientRequestId)
  return (!known || messageOf(known) === messageOf(turn)) && store.put(owner, turn)
}

function messageOf(turn: PendingTurn): string {
  const { chatId, text, afterSeq, windowId, inputTarget, loopAnswer, creationDiscussion } = turn
  return JSON.stringify([
    turn.nativeWritingRetryOf,
    turn.architectInvitationId,
    chatId,
    text,
    afterSeq,
    windowId,
    inputTarget && [inputTarget.kind, 'chatId' in inputTarget ? inputTarget.chatId : inputTarget.conversationId],
    loopAnswer && [loopAnswer.loopId, loopAnswer.questionId, loopAnswer.clientRequestId],
    creationDiscussion,
    turn.creationDeliveryRef?.deliveryId,
  ])
}

export const removePendingTurn = (owner: string, clientRequestId: string): void => store.remove(owner, clientRequestId)
