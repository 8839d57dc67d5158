/*
 * Turns a text that is about to be sent into a pending turn, a user row and a live entry. The
 * returned function builds the turn, saves it under the current owner, puts its row into the
 * shared message list and registers an entry that it hands to the turns to be awaited. It posts
 * nothing itself: the caller gets the entry back, or null when the retry reference is refused.
 */
import { randomBase36 } from '@/platform/random'
import { markdownOf } from '../messages/assistant-replies'
import type { ChatDisplayMessage } from '../messages/display-message'
import { savePendingTurn, type PendingTurn } from '../records/pending-turns'
import { tryOrDefault } from '../requests/detached'
import type { ChatTarget } from './chat-target'
import type { AutoReadRequest, SendOptions } from './conversation-types'
import { userRowId } from './pending-rows'
import { withoutRow } from './rows'
import type { ConversationCore } from './state'
import type { TurnEntries, TurnEntry } from './turn-entries'
import { SENDING_LABEL } from './turn-status'
import type { ConversationTurns } from './turns'

interface EnterParts {
  entries: TurnEntries
  turns: ConversationTurns
  target: ChatTarget
}

/**
 * Stands in when asking for the auto-read request fails, so that trouble with reading aloud can't
 * stop a text from being sent.
 */
const SILENT: AutoReadRequest = { autoRead: false, generation: 0 }

/** A text that carries nothing but itself. */
export const isPlainText = (turn: SendOptions | PendingTurn): boolean =>
  !('retiredRequestId' in turn && turn.retiredRequestId) &&
  !turn.loopAnswer &&
  !turn.creationDiscussion &&
  !turn.creationDeliveryRef &&
  !turn.architectInvitationId &&
  !turn.nativeWritingRetryOf

/** Shows a text that is being sent, and writes it down before anything else can go wrong. */
export function createTurnEntry(core: ConversationCore, { entries, turns, target }: EnterParts) {
  const { state, options } = core

  function newTurn(text: string, sent: SendOptions, autoRead: AutoReadRequest): PendingTurn {
    const clientRequestId = `create-${Date.now().toString(36)}-${randomBase36(8)}`
    // The target is read only while no chat is open. With a pointer, the turn's own `chatId` says
    // where it belongs, and `inputTarget` stays undefined.
    const shown = state.pointer ? null : target.readTarget()
    return {
      chatId: core.chatId(),
      clientRequestId,
      logicalMessageId: sent.logicalMessageId ?? clientRequestId,
      text,
      afterSeq: state.pointer?.lastSeq ?? 0,
      createdAt: Date.now(),
      windowId: options.windowScope?.windowId,
      inputTarget: shown ? inputTargetOf(shown) : undefined,
      ...carriedBy(sent, clientRequestId),
      streamAutoRead: autoRead.autoRead,
      streamPostAttempted: false,
    }
  }

  function showUserRow(turn: PendingTurn, sent: SendOptions): void {
    const id = userRowId(turn)
    // A resend takes out the row that has the same id and appends a new one, so the text moves to
    // the end with its new time and is marked busy. Otherwise a row that is already there stays as
    // it is, and no second one is added.
    const isResent = sent.retiredRequestId !== undefined
    const others = isResent ? withoutRow(state.messages, id) : state.messages
    const row: ChatDisplayMessage = {
      id,
      role: 'user',
      content: turn.text,
      timestamp: turn.createdAt,
      status: { kind: 'sending', label: SENDING_LABEL, requestId: turn.clientRequestId, busy: isResent },
      initialPlainText: isPlainText(sent),
      ...markdownOf(turn.text),
    }
    state.messages = others.some((other) => other.id === id) ? others : [...others, row]
    // Raised even when the list was left unchanged, so it counts sends and not rows.
    state.sendRevision += 1
  }

  return function enterTurn(text: string, sent: SendOptions, inputToken: number): TurnEntry | null {
    const { nativeWritingRetryOf: retryOf } = sent
    // Refused before anything is saved or shown, so null leaves nothing to undo. A retry reference
    // can't go together with a delivery reference, and it must hold more than blanks: 160
    // characters pass, 161 don't.
    if (retryOf !== undefined && (sent.creationDeliveryRef || !retryOf.trim() || retryOf.length > 160)) return null
    const autoRead = tryOrDefault(() => options.autoRead?.captureRequest(), SILENT)
    const turn = newTurn(text, sent, autoRead)
    // As long as it hasn't been posted, a restart finds it as a text that was never sent.
    savePendingTurn(state.owner, { ...turn, state: 'not_sent' })
    showUserRow(turn, sent)
    // The entry holds the turn without the `not_sent` state, which only the saved copy carries.
    // Both tokens start out as the input that sent the text.
    const entry = entries.add({
      owner: state.owner,
      turn,
      inputToken,
      observationToken: inputToken,
      autoRead,
      onSettled: sent.onSettled,
      postAttempted: false,
      isSettled: false,
      isAcknowledged: false,
      isOnlyReserved: false,
      hasFailed: false,
      isReported: false,
    })
    turns.await(entry)
    return entry
  }
}

function inputTargetOf(target: NonNullable<ReturnType<ChatTarget['readTarget']>>): PendingTurn['inputTarget'] {
  return target.kind === 'chat'
    ? { kind: 'chat', chatId: target.chatId }
    : { kind: 'new', conversationId: target.conversationId }
}

/** What the text answers or belongs to. Sent again, it does so under a new name. */
function carriedBy(sent: SendOptions, clientRequestId: string): Partial<PendingTurn> {
  // With a retired request, a new id `create-a-b` gives the answer `create-a-b-answer` and the
  // discussion `create-a-b-discussion`. On a first send both keep the ids they came with.
  const { loopAnswer, creationDiscussion, retiredRequestId } = sent
  return {
    ...(loopAnswer && {
      loopAnswer: { ...loopAnswer, ...(retiredRequestId && { clientRequestId: `${clientRequestId}-answer` }) },
    }),
    ...(creationDiscussion && {
      creationDiscussion: {
        ...creationDiscussion,
        ...(retiredRequestId && { commandRequestId: `${clientRequestId}-discussion` }),
      },
    }),
    creationDeliveryRef: sent.creationDeliveryRef,
    architectInvitationId: sent.architectInvitationId,
    nativeWritingRetryOf: sent.nativeWritingRetryOf,
  }
}
