/*
 * Takes a recording or a failed outbox entry through sending and brings the result into the
 * conversation. New takes and retries share one path: the request is noted, the send starts, and
 * its outcome is handled only while the visit and the input token are still current. A sent
 * message is placed among the spoken turns, whereas one still pending is left to the recovery.
 * Retry, recovery and deletion look the entry up afresh by its voice message id, and act only if
 * its chat belongs to the open talk.
 */
import { showModal, showToast } from '@/platform/messages'
import type { createAutoReadTargetTracker } from '../../chat/speech/auto-read-target'
import { newClientRequestId } from '../../chat/history/chat-rules'
import { readVoiceArchives } from '../../chat/voice/archive/voice-archives'
import type { CapturedVoiceSegment } from '../../chat/voice/capture/voice-capture-types'
import { isDiscardableVoiceFailure } from '../../chat/voice/outbox/voice-failures'
import type { VoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-entry'
import { latestVoiceDelivery, readVoiceOutbox } from '../../chat/voice/outbox/voice-outbox-records'
import { discardVoiceMessage } from '../../chat/voice/sending/discard-voice-message'
import { retryVoiceMessage } from '../../chat/voice/sending/retry-voice-message'
import { sendVoiceSegment } from '../../chat/voice/sending/send-voice-segment'
import type {
  PendingVoiceRecovery,
  VoiceSendOrder,
  VoiceSendResult,
  VoiceSent,
} from '../../chat/voice/sending/voice-send-types'
import { clearUploadRetryCheckpoint } from '../../chat/voice/upload/upload-retry-checkpoint'
import type { ConversationRoom } from '../conversation/conversation-room'
import { NOT_NOW } from '../turns/text-turns'
import type { Visit } from '../visit/visit'
import type { VoiceContexts } from './send-contexts'
import { turnOfSent } from './sent-turn'
import type { SpokenInput } from './spoken-input'
import type { SpokenTurns } from './spoken-turns'
import { segmentOf, type TakeOrigin } from './take-origin'

/** It is the only copy. */
const ASK_TO_DELETE = { title: '删除这段讲述？', content: '删除后无法恢复。', confirmText: '删除' }

interface SendingOptions {
  visit: Visit
  room: ConversationRoom
  input: SpokenInput
  spoken: SpokenTurns
  contexts: VoiceContexts
  recovery: PendingVoiceRecovery
  replyTarget: ReturnType<typeof createAutoReadTargetTracker>
  isSendLocked(): boolean
  onTurn(): void
  /** Reads the history once a message has arrived without its reply. */
  refresh(): Promise<unknown>
  /** Nothing but a new recording helps. */
  recordAgain(): void
}

/** The way of what was told into the conversation, and what can be done where it got stuck. */
export function createVoiceSending(options: SendingOptions) {
  const { visit, room, input, spoken, contexts, recovery, replyTarget } = options
  const { conversation } = room
  const { principalUserId, messages } = conversation

  async function sendTake(taken: CapturedVoiceSegment, origin: TakeOrigin): Promise<boolean> {
    const { ownerId, chatId, token, isHere } = origin
    const order = { userId: ownerId, chatId, segment: segmentOf(taken, origin) }
    try {
      // Both must hold: the user is still on the visit in which the take began, and no newer input
      // has replaced its token.
      if (isHere() && conversation.isInputIntentCurrent(token)) {
        return await input.during(token, () => conversation.withInputDeadline(token, () => send(order, token), false))
      }
      // The user has gone on to something else, or has left. What was told is sent without them, or kept.
      await sendVoiceSegment(contexts({ ownerId, isCurrent: isHere }), order)
      recovery.sync()
      // False even if the message went out, because nobody waits for the result here.
      return false
    } finally {
      // This runs after a throw too. The outbox and the archives are read this late because the
      // send itself may have entered the file path there, and then the recording must stay.
      if (!isKept(ownerId, taken.filePath)) taken.cleanup?.()
    }
  }

  async function send(order: VoiceSendOrder, token: number): Promise<boolean> {
    // The id given at capture is used again, and the context hands the same one to the send.
    // Otherwise the request noted below and the one sent would carry different ids.
    const clientRequestId = order.segment.capture?.clientRequestId ?? newClientRequestId()
    const sending = (): Promise<VoiceSendResult> => sendVoiceSegment(contexts({ clientRequestId, token }), order)
    const outcome = await follow(clientRequestId, token, sending)
    if (!outcome?.ok) return false
    await show(order.userId, outcome)
    return true
  }

  /** Gives what became of a message, as long as the user waits for it. */
  async function follow(
    clientRequestId: string,
    token: number,
    start: () => Promise<VoiceSendResult>,
  ): Promise<VoiceSendResult | undefined> {
    const isSameVisit = visit.captureVisit()
    // The request and the reply target are registered before start is called, so that even a very
    // quick outcome finds them in place.
    input.noteRequest(clientRequestId, token)
    replyTarget.begin(clientRequestId)
    const sending = spoken.followSending(clientRequestId, start())
    // The send is already running here but not yet awaited, so these two steps happen while the
    // message is on its way.
    conversation.noteSent()
    recovery.sync()
    const outcome = await sending
    // Undefined means that the wait is over, not that the send failed. Callers then show nothing.
    if (!isSameVisit() || !conversation.isInputIntentCurrent(token)) return undefined
    recovery.observeOutcome(outcome)
    replyTarget.accept(outcome, messages.value)
    // A pending outcome gets no message, since the recovery may still bring it through. Just a
    // final failure is told.
    if (!outcome.ok && outcome.pending) recovery.watch()
    else if (!outcome.ok) showToast({ text: outcome.message })
    return outcome
  }

  async function show(userId: string, sent: VoiceSent): Promise<void> {
    const turn = turnOfSent(userId, sent)
    spoken.place(turn)
    // The turn is placed before the refresh, so the user's own words don't wait for the history.
    if (!turn.reply) await options.refresh()
  }

  /** The entry of a message in the open talk. */
  function findEntry(voiceMessageId: string): VoiceOutboxEntry | undefined {
    const entry = latestVoiceDelivery(principalUserId.value, voiceMessageId)
    return visit.activity.active && entry && conversation.isInTalk(entry.chatId) ? entry : undefined
  }

  async function recover({ clientRequestId }: VoiceOutboxEntry): Promise<void> {
    await recovery.resume({ clientRequestId }).catch(() => undefined)
  }

  async function retry(entry: VoiceOutboxEntry): Promise<void> {
    const userId = principalUserId.value
    const token = conversation.beginInputIntent()
    options.onTurn()
    // If the checkpoint can't be cleared, nothing is sent. The input intent has begun by then, so
    // an earlier input is no longer current.
    if (!clearUploadRetryCheckpoint(userId, entry.voiceMessageId)) {
      return void showToast({ text: '发送记录暂时无法保存，请稍后重试' })
    }
    const start = (): Promise<VoiceSendResult> => retryVoiceMessage(contexts({ token }), { userId, entry })
    const followed = (): Promise<VoiceSendResult | undefined> => follow(entry.clientRequestId, token, start)
    try {
      const outcome = await input.during(token, () => conversation.withInputDeadline(token, followed, undefined))
      if (!outcome?.ok) return
      // The outbox is read again, as the entry passed in dates from before the send. While its
      // reply is still pending, the recovery takes over and the turn isn't placed here.
      if (latestVoiceDelivery(userId, entry.voiceMessageId)?.replyPresentation === 'pending')
        return await recover(entry)
      await show(userId, outcome)
    } catch {
      // It took too long. The recovery looks after it.
      recovery.watch()
    } finally {
      // Reached on each way out of the try, including the early returns.
      recovery.sync()
    }
  }

  return {
    sendTake,
    async retryVoice(voiceMessageId: string): Promise<void> {
      const entry = findEntry(voiceMessageId)
      if (!entry) return
      // This comes before the lock check: a message under way needs no new send, so it can be
      // followed up even while sending is locked.
      if (entry.stage === 'delivering' || entry.stage === 'awaiting-history') return recover(entry)
      if (options.isSendLocked()) return void showToast({ text: NOT_NOW })
      // For such a failure the same recording isn't sent again; the user is asked for a new one.
      if (isDiscardableVoiceFailure(entry)) options.recordAgain()
      else await retry(entry)
    },
    async recoverVoice(voiceMessageId: string): Promise<void> {
      const entry = findEntry(voiceMessageId)
      if (entry) await recover(entry)
    },
    async discardVoice(voiceMessageId: string): Promise<void> {
      // The first lookup spares the user a question about an entry that can't be found.
      if (!findEntry(voiceMessageId) || (await showModal(ASK_TO_DELETE)) !== 'confirmed') return
      // Whoever has locked the screen before they answer still means it; in another chat it isn't found.
      const entry = findEntry(voiceMessageId)
      if (!entry) return
      // Captured after the question, so leaving and coming back while it is open doesn't silence
      // the result. Leaving during the deletion does.
      const isSameVisit = visit.captureVisit()
      // Without a token the context has no foreground check, so the deletion isn't tied to the
      // current input.
      const discarded = await discardVoiceMessage(contexts(), { userId: principalUserId.value, entry })
      if (!isSameVisit()) return
      if (discarded.ok) recovery.sync()
      else if (discarded.message) showToast({ text: discarded.message })
    },
  }
}

/** Some recordings lie where they are kept from the beginning. */
const isKept = (ownerId: string, filePath: string): boolean =>
  [...readVoiceOutbox(ownerId), ...readVoiceArchives(ownerId)].some((one) => one.filePath === filePath)
