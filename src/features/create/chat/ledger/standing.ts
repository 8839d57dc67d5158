import type { PendingTurn } from '../records/pending-turns'
import type { VoiceOutboxEntry } from '../voice/outbox/voice-outbox-entry'

/** Names the message over all attempts to send it. */
export const messageIdOf = ({ logicalMessageId, clientRequestId }: PendingTurn): string =>
  logicalMessageId ?? clientRequestId
/** Names the attempt, as the server does. */
export const attemptIdOf = ({ inputTicket, clientRequestId }: PendingTurn): string =>
  inputTicket?.attemptId ?? clientRequestId

/** How far a message has come, typed or spoken. */
export type Standing =
  /** Only this phone has it; nothing that was posted can still arrive. */
  | 'unsent'
  /** It may have left; nobody knows. */
  | 'posted'
  /** The server has only its reservation. That isn't stored: it is asked again. */
  | 'announced'
  /** The server has it, and the reply is awaited. */
  | 'accepted'
  /** Answered, or failed at the server. The record of a typed message is gone then. */
  | 'over'

/** What a record says. Nobody else looks at its flags. */
export const standingOf = (record: PendingTurn | VoiceOutboxEntry): Standing =>
  'voiceMessageId' in record ? standingOfVoice(record) : standingOfText(record)

function standingOfText({ state, streamPostAccepted, streamPostAttempted }: PendingTurn): Standing {
  if (state === 'not_sent' || state === 'awaiting_rendered') return 'unsent'
  if (streamPostAccepted) return 'accepted'
  return streamPostAttempted ? 'posted' : 'unsent'
}

function standingOfVoice({ stage, deliveryProgress, userMessageEventId }: VoiceOutboxEntry): Standing {
  if (stage === 'awaiting-history') return 'over'
  if (stage === 'failed') return userMessageEventId ? 'over' : 'unsent'
  if (stage !== 'delivering') return 'unsent'
  return deliveryProgress === 'agent-processing' ? 'accepted' : 'posted'
}

/** Where a message can get to from where it stands. */
const WAYS: Readonly<Record<Standing, readonly Standing[]>> = {
  unsent: ['unsent', 'posted', 'accepted'],
  posted: ['unsent', 'accepted'],
  announced: ['unsent', 'accepted'],
  accepted: ['unsent', 'accepted'],
  over: [],
}

/** The record of a typed message that has got on. It stays as it is when there is no such way. */
export function turnAt(turn: PendingTurn, to: 'unsent' | 'posted' | 'accepted'): PendingTurn {
  if (!WAYS[standingOf(turn)].includes(to)) return turn
  const wasPosted = turn.streamPostAttempted !== false
  if (to === 'unsent') {
    return { ...turn, state: 'not_sent', streamPostAccepted: undefined, serverUnexecuted: wasPosted || undefined }
  }
  const isAccepted = to === 'accepted' || undefined
  const posted = { state: 'ready', serverUnexecuted: undefined, streamPostAttempted: true } as const
  return { ...turn, ...posted, streamPostAccepted: isAccepted }
}

/** A text that was just written. Until it has been posted, a restart finds it as one that was never sent. */
export const freshTurn = (turn: Omit<PendingTurn, 'state' | 'streamPostAttempted'>): PendingTurn => ({
  ...turn,
  state: 'not_sent',
  streamPostAttempted: false,
})

/** An answer that may leave only once its question has been on the screen. */
export const heldBackTurn = (turn: PendingTurn): PendingTurn => ({ ...turn, state: 'awaiting_rendered' })
export const isHeldBack = ({ state }: PendingTurn): boolean => state === 'awaiting_rendered'

/** The server has had it, and has taken nothing of it. */
export const isReturnedByServer = ({ serverUnexecuted }: PendingTurn): boolean => serverUnexecuted === true

/** Sending it once more can't help: what it answers has changed, or the server takes it no more. */
export const isRetryBlocked = ({ retryBlockedReason, inputScopeChanged }: PendingTurn): boolean =>
  Boolean(retryBlockedReason || inputScopeChanged)
