/*
 * Brings a recording to the server: the entry goes into the outbox, then the sound is brought,
 * then the message is delivered with the sound's media id. Hand-overs of the same recording share
 * one send, first by the segment object and then by the ids of its capture. Entries that are
 * resumed or retried skip this sharing and go straight to runVoiceSend, so their callers must keep
 * them from running twice.
 */
import { isDiscardableVoiceFailure, voiceFailureMessage } from '../outbox/voice-failures'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { readVoiceOutbox } from '../outbox/voice-outbox-records'
import { bringSound } from './bring-sound'
import { deliverVoice } from './deliver-voice'
import { reportProgress } from './entry-changes'
import { resumeVoiceSend } from './resume-voice-send'
import { NOT_STORED, notSent, stillSending } from './send-outcomes'
import { createVoiceCheckpoint, followVoiceAttempt } from './voice-checkpoint'
import { followRun, type VoiceRun } from './voice-run'
import type {
  RecordedVoiceSegment,
  VoiceCaptureIdentity,
  VoiceNotSent,
  VoiceSendContext,
  VoiceSendOrder,
  VoiceSendResult,
} from './voice-send-types'

type Sending = Promise<VoiceSendResult>

/**
 * Results stay here as long as the segment object lives, failed ones included. Handing over the
 * same object for the same user and chat again gives the first result and starts nothing.
 */
const sendings = new WeakMap<RecordedVoiceSegment, Map<string, Sending>>()
/**
 * Holds only sends that are still running; a finished one is found through its outbox entry.
 */
const captures = new Map<string, Sending>()

/** Sends a recording into a chat. The same recording is sent once, however often it is handed over. */
export function sendVoiceSegment(context: VoiceSendContext, order: VoiceSendOrder): Sending {
  if (order.resume) return runVoiceSend(context, order)
  const { userId, chatId, segment } = order
  const ofSegment = sendings.get(segment) ?? new Map<string, Sending>()
  sendings.set(segment, ofSegment)
  const target = JSON.stringify([userId, chatId])
  const sending = ofSegment.get(target) ?? sendCapture(context, order)
  ofSegment.set(target, sending)
  return sending
}

function sendCapture(context: VoiceSendContext, order: VoiceSendOrder): Sending {
  const { capture } = order.segment
  // Without a capture there are no ids to know a copy by, so only the same object is recognised.
  if (!capture) return runVoiceSend(context, order)
  const { clientRequestId, voiceMessageId, streamSessionId } = capture
  const key = JSON.stringify([order.userId, order.chatId, clientRequestId, voiceMessageId, streamSessionId])
  const running = captures.get(key)
  if (running) return running
  // An entry left by an earlier hand-over is resumed, so the recording gets no second entry. The
  // key is deleted even when the send rejects, and never before it is set below, since finally
  // runs its callback later.
  const sending = runVoiceSend(context, { ...order, resume: findEntry(order, capture) }).finally(() => {
    captures.delete(key)
  })
  captures.set(key, sending)
  return sending
}

const findEntry = (
  { userId, chatId }: VoiceSendOrder,
  { clientRequestId, voiceMessageId }: VoiceCaptureIdentity,
): VoiceOutboxEntry | undefined =>
  readVoiceOutbox(userId).find(
    (entry) =>
      entry.chatId === chatId && entry.clientRequestId === clientRequestId && entry.voiceMessageId === voiceMessageId,
  )

export interface VoiceRunOrder extends VoiceSendOrder {
  /** An entry that is sent again, with the attempt written into it. */
  retry?: VoiceOutboxEntry
}

export async function runVoiceSend(context: VoiceSendContext, order: VoiceRunOrder): Promise<VoiceSendResult> {
  const { userId, resume, retry } = order
  const refusal = refuse(context, order)
  if (refusal) return refusal
  if (resume) return resumeVoiceSend(context, userId, resume)
  // A retry is in the outbox already and is only followed. A fresh recording is written here, and
  // if that fails, nothing is sent.
  const started = retry
    ? { entry: retry, checkpoint: followVoiceAttempt(context, userId, retry) }
    : createVoiceCheckpoint(context, order)
  if (!started) return notSent('not-persisted', NOT_STORED)
  const run = { context, userId, ...started }
  return followRun(run, send(run))
}

async function send(run: VoiceRun): Promise<VoiceSendResult> {
  const sound = await bringSound(run)
  // A failed sound is returned as the result of the whole send, and no delivery is tried.
  return sound.ok ? deliverVoice(run, sound.mediaId) : sound
}

function refuse(context: VoiceSendContext, order: VoiceRunOrder): VoiceNotSent | undefined {
  const { userId, chatId, segment, resume } = order
  const { capture } = segment
  if (!userId.trim() || !chatId.trim()) return notSent('not-authenticated', '请先登录', resume)
  // A recording belongs to the user and chat it was started in. If user a recorded it and b is
  // signed in when it is sent, it is refused.
  if (capture && (capture.ownerId !== userId || capture.chatId !== chatId)) {
    return notSent('not-authenticated', '请重新开始录音')
  }
  if (!resume) return undefined
  // An entry of another chat is left untouched and reported as pending.
  if (resume.chatId !== chatId) return stillSending(resume)
  return isDiscardableVoiceFailure(resume) ? refuseLost(context, userId, resume) : undefined
}

/** Nothing but a new recording helps. */
export function refuseLost(context: VoiceSendContext, userId: string, entry: VoiceOutboxEntry): VoiceNotSent {
  reportProgress(context, userId, entry)
  return notSent('voice-message-failed', voiceFailureMessage(entry.failureCode) ?? '', entry)
}
