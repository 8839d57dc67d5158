/*
 * Records which question a pending text answers, and clears those records when a newer attempt
 * takes over. `keep` stores the loop answer or creation discussion under the turn's client request
 * id, so it can be found again from the turn alone. `retire` looks up older unsent attempts of the
 * same message and drops them together with the records that match the new turn. `mayRetire` tells
 * whether a turn is in a state to be replaced. The new attempt has to be saved before `retire`
 * runs, or the text could be lost with the old ones.
 */
import {
  findPendingDiscussion,
  removePendingDiscussion,
  savePendingDiscussion,
  type PendingDiscussion,
} from '../records/pending-discussions'
import {
  findPendingLoopAnswer,
  removePendingLoopAnswer,
  savePendingLoopAnswer,
  type PendingLoopAnswer,
} from '../records/pending-loop-answers'
import { findPendingTurn, listPendingTurns, type PendingTurn } from '../records/pending-turns'
import type { ChatTarget } from './chat-target'
import { messageIdOf } from './pending-rows'
import type { ConversationCore } from './state'
import type { TurnEntry } from './turn-entries'
import type { ConversationTurns } from './turns'

export type TurnIntents = ReturnType<typeof createTurnIntents>

/** What a text is for, written down with it: a restart still knows which question it answers. */
export function createTurnIntents(core: ConversationCore, target: ChatTarget, turns: ConversationTurns) {
  const { state } = core

  // With no chat id there is nothing to compare with the open chat, so the window decides instead.
  const isHere = (turn: PendingTurn): boolean =>
    turn.chatId === null ? target.belongsToWindow(turn) : turn.chatId === core.chatId()

  return {
    /** Whether an unsent turn may be replaced by a new attempt. */
    mayRetire(clientRequestId: string): boolean {
      const turn = findPendingTurn(state.owner, clientRequestId)
      return turn !== null && turn.state === 'not_sent' && !isBlocked(turn) && isHere(turn)
    },
    isHere,
    keep({ owner, turn }: TurnEntry): void {
      const { clientRequestId: chatClientRequestId, text, loopAnswer, creationDiscussion } = turn
      // A refused save becomes an exception, so the caller can't go on as if the purpose had been
      // kept.
      if (loopAnswer && !savePendingLoopAnswer(owner, { ...loopAnswer, answerText: text, chatClientRequestId })) {
        throw new Error('loop_answer_intent_invalid')
      }
      if (creationDiscussion && !savePendingDiscussion(owner, { ...creationDiscussion, text, chatClientRequestId })) {
        throw new Error('creation_intent_invalid')
      }
    },
    /** The new attempt is written down, so all older ones can go, and what they were for with them. */
    retire({ owner, turn }: TurnEntry): void {
      const isOlder = (one: PendingTurn): boolean =>
        one.state === 'not_sent' &&
        one.clientRequestId !== turn.clientRequestId &&
        messageIdOf(one) === messageIdOf(turn)
      for (const { clientRequestId } of listPendingTurns(owner).filter(isOlder)) {
        // Both records are read before `forget`, so the comparisons below don't depend on what
        // forgetting the turn leaves behind.
        const answer = findPendingLoopAnswer(owner, clientRequestId)
        const discussion = findPendingDiscussion(owner, clientRequestId)
        turns.forget(owner, clientRequestId)
        if (answer && isSameAnswer(answer, turn)) removePendingLoopAnswer(owner, answer.clientRequestId)
        if (discussion && isSameDiscussion(discussion, turn)) {
          removePendingDiscussion(owner, discussion.commandRequestId)
        }
      }
    },
  }
}

export const isBlocked = ({ retryBlockedReason, inputScopeChanged }: PendingTurn): boolean =>
  Boolean(retryBlockedReason || inputScopeChanged)

/**
 * A record that already has an identity is kept. Without a loop answer on the turn, the loop ids
 * can't match, so `questionId` is read only when there is one.
 */
const isSameAnswer = (answer: PendingLoopAnswer, { text, loopAnswer }: PendingTurn): boolean =>
  !answer.identity &&
  answer.answerText === text &&
  answer.loopId === loopAnswer?.loopId &&
  answer.questionId === loopAnswer.questionId

const isSameDiscussion = (discussion: PendingDiscussion, { text, creationDiscussion }: PendingTurn): boolean =>
  !discussion.identity &&
  !discussion.resumeCommand &&
  discussion.text === text &&
  discussion.storyId === creationDiscussion?.storyId &&
  discussion.stage === creationDiscussion.stage
