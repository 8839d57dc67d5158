/*
 * Turns the rows of a page into the buttons that somebody could tap on them. Each listing builds
 * the rows anew from the rooms, and three helpers then look at each row: for its text, its voice
 * bubble and what stands below it, so one row may give several offers. An offer pairs a label with
 * the call that a tap makes, and the label is how callers find the same button again in a later
 * listing.
 */
import { createChatRowBuilder } from '@/features/create/tab/screen/chat-rows'
import { bubbleStandingOf } from '@/features/create/tab/screen/voice/bubble-standing'
import type { WalkRooms } from './walk-page'

type Row = ReturnType<ReturnType<typeof createChatRowBuilder>>[number]

export interface Offer {
  /** Says what the button does and with which message. */
  label: string
  tap(): unknown
}

/** Every button that the rows of the chat show. */
export function listOffers(rooms: WalkRooms): Offer[] {
  const rows = createChatRowBuilder()(rooms.rows.value, false, Date.now())
  return rows.flatMap((row) => [...offersOfText(row, rooms), ...offersOfVoice(row, rooms), ...offersBelow(row, rooms)])
}

function offersOfText({ message, indicator }: Row, { turns, conversation }: WalkRooms): Offer[] {
  const { status, content } = message
  if (!status) return []
  const { requestId } = status
  if (indicator === 'resend') return [{ label: `resend ${content}`, tap: () => turns.resend(requestId) }]
  if (indicator === 'reload') {
    return [{ label: `reload ${content}`, tap: () => conversation.retryPendingTurn(requestId) }]
  }
  if (indicator !== 'check') return []
  return [{ label: `check ${content}`, tap: () => conversation.checkOutgoingText(requestId, turns.resend) }]
}

function offersOfVoice({ message, isFeedbackMoved }: Row, { voice }: WalkRooms): Offer[] {
  if (!message.voice) return []
  const { voiceMessageId, durationMs } = message.voice
  // Both flags may hold at once, and then the bubble gives two offers. A recording has no words,
  // so its length ends the label: `retry 4100` is found by looking for ` 4100`.
  const { canRetry, needsUpdate } = bubbleStandingOf(message.voice, { isReadOnly: false, isFeedbackMoved })
  const { retryVoice, recoverVoice } = voice.sending
  return [
    ...(canRetry ? [{ label: `retry ${durationMs}`, tap: () => retryVoice(voiceMessageId) }] : []),
    ...(needsUpdate ? [{ label: `look ${durationMs}`, tap: () => recoverVoice(voiceMessageId) }] : []),
  ]
}

/** What stands under a message. */
function offersBelow({ feedback }: Row, { voice, conversation }: WalkRooms): Offer[] {
  if (!feedback) return []
  if ('voice' in feedback) {
    const { state, voiceMessageId, durationMs } = feedback.voice
    if (state === 'failed') return []
    return [{ label: `look ${durationMs}`, tap: () => voice.sending.recoverVoice(voiceMessageId) }]
  }
  const { action, busy, requestId } = feedback.text
  if (action !== 'reload' || busy) return []
  // This label ends in the request and not in the words, so a search by what was said doesn't find
  // it.
  return [{ label: `update ${requestId}`, tap: () => conversation.retryPendingTurn(requestId) }]
}
