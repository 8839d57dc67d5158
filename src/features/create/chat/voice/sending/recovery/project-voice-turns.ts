/*
 * Turns outbox entries into the turns that the chat draws, and picks the entry to look after
 * first. A projection starts from the entry each time, then takes over from the turn already on
 * screen what the outbox doesn't hold, such as its audio address and replies. The read marks are
 * laid on last, from the caller's view of running requests.
 */
import { hasVoiceReply } from '../../../creation-answer-decode'
import { buildAssistantReplies } from '../../../messages/assistant-replies'
import type { PendingVoiceTurn } from '../../../messages/pending-voice-turns'
import { voiceBubbleFromPendingVoice } from '../../../messages/voice-bubble'
import { currentAttemptId } from '../../delivery/voice-delivery-state'
import type { VoiceOutboxEntry } from '../../outbox/voice-outbox-entry'

/** How looking for the outcome of an entry goes. */
export interface ReadMarks {
  readState: NonNullable<PendingVoiceTurn['readState']>
  /** The user waits for it. */
  recoveryBusy: boolean
}

/** The outbox as the chat shows it. What a turn has been given since it is shown, it keeps. */
export const projectPendingVoiceTurns = (
  entries: readonly VoiceOutboxEntry[],
  shown: readonly PendingVoiceTurn[],
  marksOf: (entry: VoiceOutboxEntry) => ReadMarks,
): PendingVoiceTurn[] =>
  entries.map((entry) => {
    const turn = projectTurn(
      entry,
      shown.find(({ clientRequestId }) => clientRequestId === entry.clientRequestId),
    )
    const { readState, recoveryBusy } = marksOf(entry)
    return { ...turn, readState, bubble: { ...turn.bubble, recoveryBusy } }
  })

function projectTurn(entry: VoiceOutboxEntry, shown?: PendingVoiceTurn): PendingVoiceTurn {
  const { chatId, clientRequestId, stage, recordedAt, displayTimestamp = recordedAt, historyAfterSeq } = entry
  const { failureConfirmed, userMessageEventId, creationDeliveryRef } = entry
  const audioUrl = shown?.bubble.audioUrl
  // A sequence number belongs to one message in the history. It is kept only while the event id,
  // chat and voice message all match, so an entry without an event id gets none.
  const seq = shown && isSameMessage(shown, entry) ? shown.seq : undefined
  // A reply already shown wins over the one built from the entry's states, which has an empty text
  // and would wipe out what the user reads.
  const reply = shown?.reply ?? replyOf(entry)
  return {
    chatId,
    clientRequestId,
    inputAttemptId: currentAttemptId(entry),
    stage,
    failureConfirmed,
    historyAfterSeq,
    timestamp: Number.isFinite(displayTimestamp) ? displayTimestamp : recordedAt,
    bubble: { ...voiceBubbleFromPendingVoice(entry), ...(audioUrl && { audioUrl }) },
    ...(userMessageEventId && { userMessageEventId }),
    ...(creationDeliveryRef && { creationDeliveryRef }),
    ...(seq !== undefined && Number.isSafeInteger(seq) && seq >= 0 && { seq }),
    ...(reply && { reply }),
    ...(shown?.replies && { replies: shown.replies }),
  }
}

/**
 * Without the first check, two missing event ids would count as equal.
 */
const isSameMessage = (shown: PendingVoiceTurn, entry: VoiceOutboxEntry): boolean =>
  Boolean(entry.userMessageEventId) &&
  shown.userMessageEventId === entry.userMessageEventId &&
  shown.chatId === entry.chatId &&
  shown.bubble.voiceMessageId === entry.voiceMessageId

/** What the server has said to the answer, before the history tells it. */
function replyOf(entry: VoiceOutboxEntry): PendingVoiceTurn['reply'] {
  const { clientRequestId, userMessageEventId, updatedAt, creationDeliveryState, creationAnswerState } = entry
  if (!hasVoiceReply(creationDeliveryState, creationAnswerState)) return undefined
  const states = { creationDeliveryState, creationAnswerState }
  return buildAssistantReplies({ clientRequestId, userMessageEventId, reply: '', timestamp: updatedAt, ...states })
    .reply
}

/** The entry to look after first: what is under way, then what the server may not have, then the oldest. */
export function pickPrimaryPendingVoice(
  entries: readonly VoiceOutboxEntry[],
  filter: (entry: VoiceOutboxEntry) => boolean = () => true,
): VoiceOutboxEntry | undefined {
  // An awaiting entry is under way only while its replyPresentation is set, and 'failed' counts as
  // well as 'pending'.
  const isUnderWay = ({ stage, replyPresentation }: VoiceOutboxEntry): boolean =>
    stage === 'delivering' || (stage === 'awaiting-history' && replyPresentation !== undefined)
  // Lower goes first: delivering gives 0, awaiting with a reply mark 0 + 1 = 1, another stage 2,
  // awaiting without a mark 2 + 1 = 3. Equal ranks fall back to the earlier recordedAt.
  const rank = (entry: VoiceOutboxEntry): number =>
    (isUnderWay(entry) ? 0 : 2) + (entry.stage === 'awaiting-history' ? 1 : 0)
  // The filter makes a new array, so the sort leaves the caller's list in its order. With nothing
  // left the result is undefined.
  return entries
    .filter((entry) => entry.stage !== 'failed' && filter(entry))
    .sort((first, second) => rank(first) - rank(second) || first.recordedAt - second.recordedAt)[0]
}
