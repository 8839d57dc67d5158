import type { TurnRequest } from '../api/creation-chat-api'
import type { PendingTurn } from '../records/pending-turns'
import { isChatStreamPath } from '../records/stream-path'
import type { createAdmissionReading } from './admission-read'
import { applyChatState, mayBeInterview } from './chat-state'
import type { ChatTarget } from './chat-target'
import type { ConversationApi, ConversationOperations, SendOptions } from './conversation-types'
import type { ConversationTask } from './creation-task'
import { isPlainText, type createTurnEntry } from './enter-turn'
import type { ConversationInput } from './input'
import type { createReplyReading } from './reply-stream'
import type { TakeSendFailure } from './send-failure'
import { isPreparingForeground, type ConversationCore } from './state'
import type { TurnEntries, TurnEntry } from './turn-entries'
import type { TurnIntents } from './turn-intents'
import type { TurnRows } from './turn-rows'
import type { ConversationTurns } from './turns'

interface SendParts {
  entries: TurnEntries
  rows: TurnRows
  turns: ConversationTurns
  target: ChatTarget
  input: ConversationInput
  task: ConversationTask
  intents: TurnIntents
  enterTurn: ReturnType<typeof createTurnEntry>
  readAdmission: ReturnType<typeof createAdmissionReading>
  readReply: ReturnType<typeof createReplyReading>
  /** True when the server may have the message all the same. */
  takeFailure: TakeSendFailure
}

type IsCurrent = () => boolean

/**
 * The straight road of a text: shown, written down, reserved, posted, answered. Whatever breaks on it leaves the text
 * either unsent or with the observation, never with both and never with neither.
 */
export function createTurnSending(
  core: ConversationCore,
  parts: SendParts,
): Pick<ConversationOperations, 'send' | 'preparePendingTurn'> {
  const { state, options } = core
  const { delivery } = options
  const { entries, turns, target, input, task } = parts
  let latest: { token: number; signature: string; result: Promise<boolean> } | undefined

  const isLeaving = (): boolean => state.isDisposed || state.foregroundAdopting || isPreparingForeground(core)

  function admittedEntry({ clientRequestId }: PendingTurn): TurnEntry | undefined {
    const entry = entries.get(clientRequestId)
    return entry && entries.isOpen(entry) && entry.turn.state === 'awaiting_rendered' ? entry : undefined
  }

  function send(text: string, sent: SendOptions = {}): Promise<boolean> {
    const admitted = sent.admission && admittedEntry(sent.admission)
    if (isLeaving() || (sent.admission && !admitted)) return Promise.resolve(false)
    const token = sent.foregroundToken ?? admitted?.inputToken ?? input.begin()
    if (!input.isCurrent(token)) return Promise.resolve(false)
    const signature = signatureOf(text, sent)
    if (latest?.token === token) return latest.signature === signature ? latest.result : Promise.resolve(false)
    const result = input.withDeadline(token, () => submit(text, sent, token), false)
    latest = { token, signature, result }
    return result
  }

  async function submit(text: string, sent: SendOptions, token: number): Promise<boolean> {
    if (!text.trim()) return false
    if (!state.owner) state.owner = await core.resolveOwner().catch(() => '')
    if (!state.owner || isLeaving() || !input.isCurrent(token)) return false
    const isSameOwner = core.capture('owner')
    const isCurrent = (): boolean => input.isCurrent(token) && isSameOwner()
    const entry = sent.admission ? readmit(sent.admission, text, sent) : parts.enterTurn(text, sent, token)
    if (!entry) return false
    try {
      const request = await prepare(entry, sent, isCurrent)
      return request !== null && (await post(entry, request)) && isCurrent()
    } catch (error) {
      return parts.takeFailure(entry, error, isCurrent) && isCurrent()
    }
  }

  function readmit(admission: PendingTurn, text: string, { onSettled }: SendOptions): TurnEntry | undefined {
    const entry = admittedEntry(admission)
    if (!entry || admission.text !== text || admission.chatId !== core.chatId()) return undefined
    entry.onSettled = onSettled
    return entry
  }

  /** Null when the send has been overtaken: then nothing may be posted any more. */
  async function prepare(entry: TurnEntry, sent: SendOptions, isCurrent: IsCurrent): Promise<TurnRequest | null> {
    await bindToChat(entry, isCurrent)
    if (!isCurrent()) return null
    const { retiredRequestId } = sent
    if (retiredRequestId && !parts.intents.mayRetire(retiredRequestId)) {
      turns.forget(entry.owner, entry.turn.clientRequestId)
      parts.rows.removeUser(entry)
      return null
    }
    entries.keep(entry, { state: 'ready' })
    parts.intents.keep(entry)
    if (retiredRequestId) parts.intents.retire(entry)
    const request = requestOf(entry)
    const [requestSnapshot, inputTicket] = await Promise.all([
      delivery.prepareStream?.(request),
      reserve(delivery, request, entry),
    ])
    return isCurrent() ? { ...request, requestSnapshot, inputTicket } : null
  }

  async function bindToChat(entry: TurnEntry, isCurrent: IsCurrent): Promise<void> {
    const { chatId, lastSeq } = await target.ensureOpenChat(isCurrent)
    const { turn } = entry
    if (!isCurrent() || turn.state === 'awaiting_rendered') return
    if (turn.chatId === null && turn.inputTarget && !target.belongsToWindow(turn)) throw new Error('chat_scope_changed')
    entries.bind(entry, chatId, turn.chatId === chatId ? turn.afterSeq : lastSeq)
  }

  async function post(entry: TurnEntry, request: TurnRequest): Promise<boolean> {
    const { chatId, clientRequestId: requestId } = request
    const { requestSnapshot: streamRequestSnapshot, inputTicket } = request
    entry.postAttempted = true
    entries.change(entry, { streamPostAttempted: true, streamRequestSnapshot, inputTicket })
    if (entry.inputToken !== null) {
      input.noteDispatch({ ownerId: entry.owner, chatId, requestId, inputToken: entry.inputToken })
    }
    const isInterview = isPlainText(entry.turn) && mayBeInterview(state)
    const close = isInterview ? parts.readAdmission(entry) : () => undefined
    // As long as the answer is on its way, nobody needs to look for the turn.
    entries.hold(entry, { close })
    const started = await delivery.startStream(request).finally(close)
    const { streamPath, activePreset } = started
    if (!isChatStreamPath(streamPath, chatId, requestId)) throw new Error('chat_stream_identity_conflict')
    if (!entries.isLive(entry)) return false
    if (entry.isSettled) return true
    const isArchitect = activePreset === 'novel-architect'
    entries.change(entry, {
      streamPath,
      streamPostAccepted: true,
      ...(isArchitect && {
        observationPreset: 'novel-architect',
        backgroundGenerationStartedAt: entry.turn.backgroundGenerationStartedAt ?? entry.turn.createdAt,
      }),
    })
    if (entries.isInOpenChat(entry)) {
      applyChatState(state, started)
      task.apply(started, { chatId, requestId, live: entries.isForeground(entry) })
    }
    if (entry.observation) {
      turns.acceptObserved(entry)
      return true
    }
    turns.showWaiting(entry, { forMaterials: started.status === 'waiting_materials' })
    parts.readReply(entry, { streamPath, autoRead: request.autoRead })
    return true
  }

  return {
    send,
    async preparePendingTurn(text, creationDeliveryRef) {
      if (isLeaving() || !state.owner) return null
      const token = state.inputToken
      input.startDeadline(token)
      const entry = parts.enterTurn(text, { creationDeliveryRef }, token)
      if (!entry) return null
      const isSameOwner = core.capture('owner', 'inputToken')
      try {
        await bindToChat(entry, isSameOwner)
        if (!isSameOwner()) throw new Error('chat_scope_changed')
        entries.keep(entry, { state: 'awaiting_rendered' })
        return entry.turn
      } catch {
        turns.settleNotSent(entry)
        return null
      }
    },
  }
}

const requestOf = ({ turn, autoRead }: TurnEntry): TurnRequest => ({
  chatId: turn.chatId ?? '',
  clientRequestId: turn.clientRequestId,
  text: turn.text,
  autoRead: autoRead.autoRead && !autoRead.deferAudio,
  architectInvitationId: turn.architectInvitationId,
  creationDeliveryRef: turn.creationDeliveryRef,
  nativeWritingRetryOf: turn.nativeWritingRetryOf,
})

/** Announces the text, so that the server can tell a lost message from one that never was. */
async function reserve(
  delivery: ConversationApi,
  { chatId, clientRequestId: attemptId, text: draftText }: TurnRequest,
  { turn }: TurnEntry,
): Promise<{ attemptId: string } | undefined> {
  if (!delivery.reserveInputIntent) return undefined
  const logicalMessageId = turn.logicalMessageId ?? attemptId
  const intent = { chatId, attemptId, logicalMessageId, medium: 'text', draftText } as const
  const reserved = await delivery.reserveInputIntent(intent)
  const isSame =
    reserved.attemptId === attemptId && reserved.chatId === chatId && reserved.logicalMessageId === logicalMessageId
  if (!isSame) throw new Error('creation_input_identity_conflict')
  return { attemptId }
}

/** The same text with the same purpose is the same message, however often it is tapped. */
const signatureOf = (text: string, sent: SendOptions): string =>
  JSON.stringify([
    text,
    sent.admission?.clientRequestId ?? null,
    sent.logicalMessageId ?? null,
    sent.retiredRequestId ?? null,
    sent.creationDeliveryRef ?? null,
    sent.nativeWritingRetryOf ?? null,
    sent.architectInvitationId ?? null,
    sent.loopAnswer ?? null,
    sent.creationStage ?? null,
    sent.creationDiscussion ?? null,
  ])
