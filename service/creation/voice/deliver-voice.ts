/*
 * Turns a spoken message into a question and answer in the chat, and keeps the message's delivery
 * status. `deliverVoice` finds the words, stores them, gets the answer, stores that too and marks
 * the message delivered. Nothing is awaited until all of this is done, so no other request sees
 * half of it. Status changes go through `change`, which counts them.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { Refusal } from '../../replies'
import type { Chat, ChatMessage, CreationWorld } from '../creation-world'
import { answerMessage } from '../stories/story-turns'
import type { SpokenMessage, VoiceWorld } from './voice-world'

const THINKING_MS = 600
const SOUND_MISSING_AFTER_MS = 60_000

/** What a chat's history tells of a spoken message. */
const voiceInHistory = ({ status }: SpokenMessage) => ({
  voiceMessageId: status.voiceMessageId,
  mediaId: status.mediaId,
  archiveState: status.archiveState,
  durationMs: status.durationMs,
  waveform: status.waveform,
  waveformState: status.waveformState,
  transcript: status.transcript,
  state: 'delivered',
})

export function change(message: SpokenMessage, changes: Partial<SpokenMessage['status']>): void {
  // The revision is written after the caller's changes, so they can't set it. A missing one counts
  // as 0, and the first change makes it 1.
  const { deliveryRevision = 0 } = message.status
  const updatedAt = new Date().toISOString()
  Object.assign(message.status, changes, { deliveryRevision: deliveryRevision + 1, updatedAt })
}

/** Fails once nothing can be heard of a message for a minute. */
export function noteMissingSound(message: SpokenMessage): void {
  const { status, sound, receivedAtMs } = message
  // No timer runs: the age is looked at only when somebody asks. At 59,999 ms the message still
  // waits, at 60,000 ms it fails.
  if (status.state !== 'received' || sound || Date.now() - receivedAtMs < SOUND_MISSING_AFTER_MS) return
  fail(message, 'creation_voice_input_timeout', true)
}

function fail(message: SpokenMessage, failureCode: string, retryAllowed: boolean): void {
  const outcome = { state: 'failed', deliveryOutcome: 'failed', deliveryAttempted: false } as const
  change(message, { ...outcome, failureCode, failureStage: 'recognize', retryAllowed, discardAllowed: true })
}

/** Puts what was said into the chat, with the answer to it. Both are there before anybody hears of it. */
export async function deliverVoice(
  { creation, chat, voices }: { creation: CreationWorld; chat: Chat; voices: VoiceWorld },
  message: SpokenMessage,
): Promise<ChatMessage> {
  const { status, sound } = message
  // A queued text wins over the sound, and `listen` isn't called then, so its telling doesn't move
  // on.
  const text = voices.nextTexts.shift() ?? (sound ? voices.listen(sound) : '')
  if (!text) {
    // The failure is kept in the status as well as thrown, since a caller may drop the error.
    fail(message, 'creation_voice_transcript_missing', false)
    throw new Refusal(422, 'creation_voice_transcript_missing', '没有听到内容')
  }
  const attemptId = status.deliveryRequestId
  const userMessageEventId = randomUUID()
  const spoken: ChatMessage = {
    seq: chat.messages.length + 1,
    role: 'user',
    kind: 'voice',
    text: '',
    userMessageEventId,
    createdAt: new Date().toISOString(),
    inputAttemptId: attemptId,
    clientRequestId: status.clientRequestId,
  }
  // A story is made of all that was told, also of this.
  chat.messages.push({ ...spoken, voice: { ...voiceInHistory(message), transcript: text } })
  const said = answerMessage(creation, chat, {
    text,
    clientRequestId: attemptId,
    creationDeliveryRef: status.creationDeliveryRef,
  })
  const answer: ChatMessage = {
    seq: spoken.seq + 1,
    role: 'assistant',
    text: said.text,
    createdAt: new Date().toISOString(),
    replyToUserMessageEventId: userMessageEventId,
  }
  chat.messages.push(answer)
  message.outcome = said.receipt(answer)
  chat.title ||= Array.from(text).slice(0, 12).join('')
  for (const intent of chat.intents) if (intent.attemptId === attemptId) intent.state = 'accepted'
  const isDone = { state: 'delivered', deliveryOutcome: 'succeeded', deliveryAttempted: true } as const
  change(message, { ...isDone, transcript: text, userMessageEventId, failureCode: null, failureStage: null })
  // Has to follow `change`, which sets the `userMessageEventId` that the entry is found by.
  showInHistory(chat, message)
  // Everything is stored by now; the pause only holds back the caller's answer.
  await pause(THINKING_MS * creation.pace)
  return answer
}

/** The sound may come after the words. */
export function showInHistory(chat: Chat, message: SpokenMessage): void {
  // The id is null until delivery, so an undelivered message finds no entry and nothing is
  // changed.
  const shown = chat.messages.find(({ userMessageEventId }) => userMessageEventId === message.status.userMessageEventId)
  if (shown) shown.voice = voiceInHistory(message)
}
