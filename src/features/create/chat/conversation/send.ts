/*
 * Takes a text from the tap to the start of its reply. Each send works on one errand, whose turn
 * is replaced as the text moves from unsent to posted to accepted, and the message ledger is
 * written along with it. That standing later decides how an error is read: before the post the
 * text is kept or failed, after it the text is looked for unless the refusal is certain. Because
 * the user can type, leave or change the account during each wait, the steps ask again whether the
 * input is still current. A text can also be prepared and held back first, and sent later by
 * handing its turn in as the admission.
 */
import { showScopedToast } from '@/components/toast/scoped-toast'
import { randomBase36 } from '@/platform/random'
import { decodePointsShortfall } from '../../billing/points-shortfall'
import type { TurnRequest } from '../api/creation-chat-api'
import { findMessage, moveMessage, replaceMessage, writeMessage } from '../ledger/message-ledger'
import { dropPurpose, keepPurpose, renamedPurpose } from '../ledger/message-purposes'
import { isPlainText } from '../ledger/message-rows'
import { freshTurn, heldBackTurn, isRetryBlocked, isHeldBack, messageIdOf, standingOf } from '../ledger/standing'
import type { PendingTurn } from '../records/pending-turns'
import { isChatStreamPath } from '../records/stream-path'
import { runDetached, tryOrDefault } from '../requests/detached'
import type { createAdmissionReading } from './admission-read'
import { chatErrorCode, chatErrorStatus, finalSendCode, isServiceUnavailable, turnFailureCode } from './chat-errors'
import { applyChatState, mayBeInterview } from './chat-state'
import type { ChatTarget } from './chat-target'
import type { AutoReadRequest, ConversationApi, ConversationOperations, SendOptions } from './conversation-types'
import type { ConversationTask } from './conversation-task'
import type { Errand, Errands } from './errands'
import type { ConversationInput } from './input'
import type { ObserveMessage } from './observe'
import type { MessageOutcomes } from './outcomes'
import type { MessageRecovery } from './message-recovery'
import type { createReplyReading } from './reply-stream'
import { isPreparingForeground, type ConversationCore } from './state'

interface SendParts {
  errands: Errands
  outcomes: MessageOutcomes
  target: ChatTarget
  input: ConversationInput
  task: ConversationTask
  recovery: MessageRecovery
  observe: ObserveMessage
  readAdmission: ReturnType<typeof createAdmissionReading>
  readReply: ReturnType<typeof createReplyReading>
  refreshLatest: ConversationOperations['refreshLatest']
}

type IsCurrent = () => boolean

/**
 * Stands in when no auto-read request can be captured, so that trouble with the audio doesn't stop
 * the text.
 */
const SILENT: AutoReadRequest = { autoRead: false, generation: 0 }

/**
 * The straight road of a text: written down, shown, reserved, posted, answered. A failure on it leaves the text either unsent or
 * with the observation, never with both and never with neither.
 */
export function createTurnSending(
  core: ConversationCore,
  parts: SendParts,
): Pick<ConversationOperations, 'send' | 'preparePendingTurn'> {
  const { state, options } = core
  const { delivery } = options
  const { errands, outcomes, target, input, task } = parts
  // The last send and the input token it ran under. It stays after the send has ended, so a late
  // second tap with the same token still gets the first result.
  let latest: { token: number; signature: string; result: Promise<boolean> } | undefined

  const isLeaving = (): boolean => state.isDisposed || state.foregroundAdopting || isPreparingForeground(core)

  // Finds the errand of a text that was held back. One that is closed, or no longer held back,
  // isn't returned, so the same admission can't be sent twice.
  function admittedErrand({ clientRequestId }: PendingTurn): Errand | undefined {
    const errand = errands.find(clientRequestId)
    return errand && errands.isOpen(errand) && isHeldBack(errand.turn) ? errand : undefined
  }

  function send(text: string, sent: SendOptions = {}): Promise<boolean> {
    const admitted = sent.admission && admittedErrand(sent.admission)
    if (isLeaving() || (sent.admission && !admitted)) return Promise.resolve(false)
    // A token that is handed in or belongs to the admitted errand is used again. Only without
    // either does a new input begin.
    const token = sent.foregroundToken ?? admitted?.inputToken ?? input.begin()
    if (!input.isCurrent(token)) return Promise.resolve(false)
    // `onSettled`, `wasQuestionSeen` and the foreground token aren't part of the signature. A
    // repeated tap joins the first send, and its own callbacks are dropped.
    const signature = signatureOf(text, sent)
    // With token 7, "hi" tapped twice shares one promise, while "hi" followed by "ho" gives false
    // for the second. This check has to come before `submit`, which would write the text down
    // again.
    if (latest?.token === token) return latest.signature === signature ? latest.result : Promise.resolve(false)
    const result = input.withDeadline(token, () => submit(text, sent, token), false)
    latest = { token, signature, result }
    return result
  }

  async function submit(text: string, sent: SendOptions, token: number): Promise<boolean> {
    if (!text.trim()) return false
    // A lookup that fails counts as having no owner, and the send ends before anything is written.
    // Messages are kept by owner, so none can be written without one.
    if (!state.owner) state.owner = await core.resolveOwner().catch(() => '')
    if (!state.owner || isLeaving() || !input.isCurrent(token)) return false
    // Captured only after the owner is known. Taken earlier, the lookup above would itself look
    // like a change of owner and make the send outdated.
    const isSameOwner = core.capture('owner')
    const isCurrent = (): boolean => input.isCurrent(token) && isSameOwner()
    const errand = sent.admission ? readmit(sent.admission, text, sent) : enter(text, sent, token)
    if (!errand) return false
    try {
      const request = await prepare(errand, sent, isCurrent)
      // The post is awaited inside the `try`, so that its rejection reaches `takeFailure`. A send
      // that was overtaken reports false even when its post went through; the errand keeps its own
      // outcome.
      return request !== null && (await post(errand, request)) && isCurrent()
    } catch (error) {
      return takeFailure(errand, error, isCurrent) && isCurrent()
    }
  }

  function readmit(admission: PendingTurn, text: string, sent: SendOptions): Errand | undefined {
    const { creationDeliveryRef, onSettled } = sent
    const errand = admittedErrand(admission)
    // The admission must still match: the same text and the same open chat. An edited text has to
    // be sent as a new message.
    if (!errand || admission.text !== text || admission.chatId !== core.chatId()) return undefined
    // The question is over that it was written down for.
    if (errand.turn.creationDeliveryRef && !creationDeliveryRef) {
      errand.turn = replaceMessage(errand.owner, errand.turn, { ...errand.turn, creationDeliveryRef })
    }
    errand.onSettled = onSettled
    return errand
  }

  /** Writes the text down before anything else can go wrong, and shows it. Null when it can't be sent like this. */
  function enter(text: string, sent: SendOptions, inputToken: number): Errand | null {
    const { nativeWritingRetryOf: retryOf, retiredRequestId } = sent
    // The id of a writing to retry can't be combined with a delivery reference, mustn't be blank
    // and may have up to 160 characters: 160 pass, 161 don't.
    if (retryOf !== undefined && (sent.creationDeliveryRef || !retryOf.trim() || retryOf.length > 160)) return null
    const before = retiredRequestId === undefined ? undefined : findMessage(state.owner, retiredRequestId)
    // Undefined means that nothing is being resent; null means that the message to resend wasn't
    // found. A message that may have been posted, or whose retry is blocked, can't be replaced
    // either, as the text could then arrive twice.
    if (before === null || (before && (standingOf(before) !== 'unsent' || isRetryBlocked(before)))) return null
    const autoRead = tryOrDefault(() => options.autoRead?.captureRequest(), SILENT)
    const turn = newTurn(text, sent, autoRead)
    // As long as it hasn't been posted, a restart finds it as a text that was never sent.
    if (before) replaceMessage(state.owner, before, turn)
    else writeMessage(state.owner, turn)
    const { onSettled } = sent
    // The input and the observation begin with the same token. The record has been written by now,
    // so the errand doesn't exist without its text in the ledger.
    const errand = errands.begin(turn, {
      step: 'sending',
      inputToken,
      observationToken: inputToken,
      autoRead,
      onSettled,
    })
    state.sendRevision += 1
    outcomes.begin(errand)
    return errand
  }

  function newTurn(text: string, sent: SendOptions, autoRead: AutoReadRequest): PendingTurn {
    // The time in base 36 and eight random characters: a clock of 1700000000000 gives an id that
    // begins with create-loyw3v28-. Every attempt gets a new one, while a logical id that is
    // handed in stays the same across attempts.
    const clientRequestId = `create-${Date.now().toString(36)}-${randomBase36(8)}`
    return freshTurn({
      chatId: core.chatId(),
      clientRequestId,
      logicalMessageId: sent.logicalMessageId ?? clientRequestId,
      text,
      afterSeq: state.pointer?.lastSeq ?? 0,
      createdAt: Date.now(),
      windowId: options.windowScope?.windowId,
      inputTarget: state.pointer ? undefined : target.inputTarget(),
      ...(sent.retiredRequestId === undefined ? sentPurpose(sent) : renamedPurpose(sent, clientRequestId)),
      creationDeliveryRef: sent.creationDeliveryRef,
      architectInvitationId: sent.architectInvitationId,
      nativeWritingRetryOf: sent.nativeWritingRetryOf,
      streamAutoRead: autoRead.autoRead,
    })
  }

  /** Null when the send has been overtaken: then nothing may be posted any more. */
  async function prepare(errand: Errand, sent: SendOptions, isCurrent: IsCurrent): Promise<TurnRequest | null> {
    await bindToChat(errand, isCurrent)
    // Each wait in here is followed by such a check, because a newer input or another owner may
    // have come in the meantime.
    if (!isCurrent()) return null
    const { owner } = errand
    keepPurpose(owner, errand.turn)
    // The new purpose is kept before the old one is dropped, so there is no moment at which
    // neither is stored.
    if (sent.retiredRequestId) dropPurpose(owner, sent.retiredRequestId, errand.turn)
    // The text is on its way by now, so this goes on when its writer leaves the page.
    if (sent.wasQuestionSeen && !(await sent.wasQuestionSeen())) throw new Error('resend_delivery_unconfirmed')
    if (!isCurrent()) return null
    const request = requestOf(errand)
    // The snapshot and the reservation don't depend on each other and run side by side. If either
    // fails, the text is still unsent, as only `post` changes its standing.
    const [requestSnapshot, inputTicket] = await Promise.all([
      delivery.prepareStream?.(request),
      reserve(delivery, request, messageIdOf(errand.turn)),
    ])
    // Another phone that sends the same message has reserved it by now, or finds this reservation.
    const isOnlyOne = !sent.retiredRequestId || !isCurrent() || (await parts.recovery.maySendAgain(errand, isCurrent))
    return isOnlyOne && isCurrent() ? { ...request, requestSnapshot, inputTicket } : null
  }

  async function bindToChat(errand: Errand, isCurrent: IsCurrent): Promise<void> {
    const { chatId, lastSeq } = await target.ensureOpenChat(isCurrent)
    const { turn, owner } = errand
    // A held-back text and one that already has this chat's id are left as they are.
    if (!isCurrent() || isHeldBack(turn) || turn.chatId === chatId) return
    // The window has got another chat than the one that the text waits for.
    if (turn.chatId === null) throw new Error('chat_scope_changed')
    errand.turn = replaceMessage(owner, turn, { ...turn, chatId, afterSeq: lastSeq })
  }

  async function post(errand: Errand, request: TurnRequest): Promise<boolean> {
    const { chatId, clientRequestId: requestId, requestSnapshot: streamRequestSnapshot, inputTicket } = request
    // Marked as posted before the request leaves. If the connection breaks or the page is closed
    // during the call, the record tells that the server may have the text.
    errand.turn = moveMessage(errand.owner, errand.turn, 'posted', { streamRequestSnapshot, inputTicket })
    if (errand.inputToken !== null) {
      input.noteDispatch({ ownerId: errand.owner, chatId, requestId, inputToken: errand.inputToken })
    }
    // Only a plain text on its first attempt counts here: a resend keeps an older logical id,
    // which differs from its request id.
    const isInterview = isPlainText(errand.turn) && messageIdOf(errand.turn) === requestId && mayBeInterview(state)
    const close = isInterview ? parts.readAdmission(errand) : () => undefined
    // As long as the answer is on its way, nobody needs to look for the message.
    errands.hold(errand, { close })
    // `close` runs on success and on failure alike, so the admission reading doesn't outlive the
    // request.
    const started = await delivery.startStream(request).finally(close)
    const { streamPath, activePreset } = started
    // The path must belong to this chat and this request, or the reply of another message would be
    // read. The error comes while the text stands as posted, so `takeFailure` has it looked for
    // unless its code is final.
    if (!isChatStreamPath(streamPath, chatId, requestId)) throw new Error('chat_stream_identity_conflict')
    if (!errands.isLive(errand)) return false
    // The errand can reach its end while the request is still on its way. Its outcome stands, and
    // the message has been sent.
    if (errand.step === 'over') return true
    const { createdAt, backgroundGenerationStartedAt = createdAt } = errand.turn
    const isArchitect = activePreset === 'novel-architect'
    // False spreads to nothing, so these two fields are added only for this preset. The start
    // falls back to the turn's creation time.
    const observed = isArchitect && ({ observationPreset: activePreset, backgroundGenerationStartedAt } as const)
    errand.turn = moveMessage(errand.owner, errand.turn, 'accepted', { streamPath, ...observed })
    // The answer describes one chat. If another is open by now, its state and task must not be
    // overwritten.
    if (errands.isInOpenChat(errand)) {
      applyChatState(state, started)
      task.apply(started, { chatId, requestId, live: errands.isForeground(errand) })
    }
    // An observation is already looking after this message, so the reply isn't read a second time
    // here.
    if (errand.observation) {
      errands.take(errand, 'asking')
      return true
    }
    // The errand is set to await its reply before the reading starts.
    outcomes.awaitReply(errand, { forMaterials: started.status === 'waiting_materials' })
    parts.readReply(errand, { streamPath, autoRead: request.autoRead })
    return true
  }

  /** True when the server may have the message all the same, and it is looked for. */
  function takeFailure(errand: Errand, error: unknown, isCurrent: IsCurrent): boolean {
    if (!errands.isOpen(errand)) return false
    const code = chatErrorCode(error)
    // What the user sees depends on the input still being current; the bookkeeping below is done
    // for an overtaken send too.
    if (isCurrent() && isServiceUnavailable(error)) runDetached(() => options.onUnavailable?.())
    if (isCurrent() && code === 'creation_input_ticket_required') showScopedToast('请更新 App 后继续', isCurrent)
    const isOutdated = code === 'creation_input_scope_changed'
    if (isOutdated) errand.turn = writeMessage(errand.owner, { ...errand.turn, inputScopeChanged: true })
    const isFinal = isOutdated || Boolean(finalSendCode(error))
    const isRefused = code === 'creation_points_required' ? notePoints(errand, error) : isFinal
    // An unsent text can't be with the server, whatever the error was. Once posted, only a certain
    // refusal keeps it from being looked for: a lost connection leads to the observation.
    if (standingOf(errand.turn) !== 'unsent' && !isRefused) {
      void parts.observe(errand)
      return true
    }
    if (turnFailureCode(error)) outcomes.fail(errand, code)
    else outcomes.keepUnsent(errand, finalSendCode(error))
    // Another phone has answered what stands there. The question that is open now isn't on the screen yet.
    if (isOutdated && errands.isInOpenChat(errand)) void parts.refreshLatest()
    return false
  }

  /** True when the server has certainly not taken the message, because points are missing. */
  function notePoints({ turn }: Errand, error: unknown): boolean {
    const requirement = decodePointsShortfall(error, { requireExplicitMode: true })
    const standing = standingOf(turn)
    // Status 422 proves a refusal only while the text stands as posted. An accepted one is never
    // taken as refused, and the shortfall isn't shown for it.
    const isRefused = standing === 'unsent' || (standing === 'posted' && chatErrorStatus(error) === 422)
    if (!requirement || !isRefused) return false
    state.pointsRequirement = { requirement, requestId: turn.clientRequestId }
    return true
  }

  return {
    send,
    // Writes the text down and holds it back without posting. The turn it returns is what `send`
    // later expects as its admission.
    async preparePendingTurn(text, creationDeliveryRef) {
      if (isLeaving() || !state.owner) return null
      // Uses the current token instead of beginning an input, so preparing doesn't overtake what
      // is already running.
      const token = state.inputToken
      input.startDeadline(token)
      const errand = enter(text, { creationDeliveryRef }, token)
      if (!errand) return null
      const isSameInput = core.capture('owner', 'inputToken')
      try {
        await bindToChat(errand, isSameInput)
        if (!isSameInput()) throw new Error('chat_scope_changed')
        // Held back only after the second check, so a changed owner or input leaves no text
        // waiting for an admission. The errors in this block end as null, not as a rejection.
        errand.turn = writeMessage(errand.owner, heldBackTurn(errand.turn))
        return errand.turn
      } catch {
        outcomes.keepIfUnsent(errand)
        return null
      }
    },
  }
}

const sentPurpose = ({ loopAnswer, creationDiscussion }: SendOptions) => ({ loopAnswer, creationDiscussion })

/**
 * Built from the errand's present turn, so a change to the turn after this call doesn't reach the
 * request. Audio is asked for only when auto-read is on and not deferred.
 */
const requestOf = ({ turn, autoRead }: Errand): TurnRequest => ({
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
  logicalMessageId: string,
): Promise<{ attemptId: string } | undefined> {
  // Without this method there is no ticket, and the text is posted all the same.
  if (!delivery.reserveInputIntent) return undefined
  const intent = { chatId, attemptId, logicalMessageId, medium: 'text', draftText } as const
  const reserved = await delivery.reserveInputIntent(intent)
  // All three ids must come back unchanged. A ticket for another attempt, chat or message stops
  // the send before it is posted.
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
