/*
 * Keeps beside a typed message what it was for: an answer to a loop question, or a discussion of a
 * story's stage. Both records are looked up by the message's `clientRequestId`. `keepPurpose`
 * writes them, `purposeOf` checks them against an unsent message, and `dropPurpose` removes those
 * of an attempt that another has replaced. Once a bind function has noted the server's `identity`,
 * `purposeOf` throws for that record and `dropPurpose` leaves it alone.
 */
import {
  findPendingDiscussion,
  removePendingDiscussion,
  savePendingDiscussion,
  type MessageIdentity,
  type PendingDiscussion,
} from '../records/pending-discussions'
import {
  findPendingLoopAnswer,
  removePendingLoopAnswer,
  savePendingLoopAnswer,
  type PendingLoopAnswer,
} from '../records/pending-loop-answers'
import type { PendingTurn } from '../records/pending-turns'

// What a message answers or talks about is written down with it: a restart still knows which question it was for.

type Purpose = Pick<PendingTurn, 'loopAnswer' | 'creationDiscussion'>

/**
 * The id is renamed because `loopAnswer` has a `clientRequestId` of its own. The text is copied in
 * so that later checks can tell whether the words are still the same. A save that fails throws, so
 * the caller doesn't go on without the purpose.
 */
export function keepPurpose(owner: string, { clientRequestId: chatClientRequestId, text, ...turn }: PendingTurn): void {
  const { loopAnswer, creationDiscussion } = turn
  if (loopAnswer && !savePendingLoopAnswer(owner, { ...loopAnswer, answerText: text, chatClientRequestId })) {
    throw new Error('loop_answer_intent_invalid')
  }
  if (creationDiscussion && !savePendingDiscussion(owner, { ...creationDiscussion, text, chatClientRequestId })) {
    throw new Error('creation_intent_invalid')
  }
}

/** Sent again, a message answers the same under a new name. */
export const renamedPurpose = ({ loopAnswer, creationDiscussion }: Purpose, clientRequestId: string): Purpose => ({
  loopAnswer: loopAnswer && { ...loopAnswer, clientRequestId: `${clientRequestId}-answer` },
  creationDiscussion: creationDiscussion && {
    ...creationDiscussion,
    commandRequestId: `${clientRequestId}-discussion`,
  },
})

/** Another attempt says the same for the same reason, or for none when the talk has gone on: the old one's purpose goes. */
export function dropPurpose(owner: string, clientRequestId: string, next: PendingTurn): void {
  const answer = findPendingLoopAnswer(owner, clientRequestId)
  const discussion = findPendingDiscussion(owner, clientRequestId)
  if (answer && isSameAnswer(answer, next)) removePendingLoopAnswer(owner, answer.clientRequestId)
  if (discussion && isSameDiscussion(discussion, next)) removePendingDiscussion(owner, discussion.commandRequestId)
}

/**
 * Request ids aren't compared, since a renamed purpose has a new one, such as 'r2-answer' after
 * 'r1-answer'. A next message without a `loopAnswer` matches by its text alone.
 */
const isSameAnswer = (answer: PendingLoopAnswer, { text, loopAnswer }: PendingTurn): boolean =>
  !answer.identity &&
  answer.answerText === text &&
  (!loopAnswer || (answer.loopId === loopAnswer.loopId && answer.questionId === loopAnswer.questionId))

/**
 * A `resumeCommand` keeps the record from being dropped, just as an identity does.
 */
const isSameDiscussion = (discussion: PendingDiscussion, { text, creationDiscussion }: PendingTurn): boolean =>
  !discussion.identity &&
  !discussion.resumeCommand &&
  discussion.text === text &&
  (!creationDiscussion ||
    (discussion.storyId === creationDiscussion.storyId && discussion.stage === creationDiscussion.stage))

/** What an unsent message answers or discusses. It must still be open, and the same. */
export function purposeOf(owner: string, turn: PendingTurn): Purpose {
  const { clientRequestId, text, chatId, loopAnswer, creationDiscussion } = turn
  const answer = findPendingLoopAnswer(owner, clientRequestId)
  const discussion = findPendingDiscussion(owner, clientRequestId)
  // A record without a `sessionId` fits any chat. One that has it also conflicts with a message
  // whose `chatId` is null.
  const isElsewhere = (sessionId?: string): boolean => sessionId !== undefined && sessionId !== chatId
  if (answer) {
    // A message without a reference of its own can't contradict the record, and takes its
    // reference from there below.
    const isSame =
      !loopAnswer ||
      (loopAnswer.loopId === answer.loopId &&
        loopAnswer.questionId === answer.questionId &&
        loopAnswer.clientRequestId === answer.clientRequestId)
    if (answer.identity || answer.answerText !== text || isElsewhere(answer.sessionId) || !isSame) {
      throw new Error('resend_answer_identity_conflict')
    }
  }
  if (discussion) {
    // The version counts here too: a record for version 3 and a message for version 4 of the same
    // stage conflict.
    const { commandRequestId, storyId, stage, expectedVersion } = discussion
    const isSame =
      !creationDiscussion ||
      (creationDiscussion.commandRequestId === commandRequestId &&
        creationDiscussion.storyId === storyId &&
        creationDiscussion.stage === stage &&
        creationDiscussion.expectedVersion === expectedVersion)
    const isTaken = discussion.identity ?? discussion.resumeCommand
    if (isTaken || discussion.text !== text || isElsewhere(discussion.sessionId) || !isSame) {
      throw new Error('resend_discussion_identity_conflict')
    }
  }
  // The message's own reference comes first. Without one and without a record the field stays
  // undefined, as for plain text.
  return {
    loopAnswer: loopAnswer ?? answerRef(answer),
    creationDiscussion: creationDiscussion ?? subjectOf(discussion),
  }
}

function answerRef(answer: PendingLoopAnswer | null): Purpose['loopAnswer'] {
  if (!answer) return undefined
  // Only what points to the question goes along; the answer's text and identity stay in the
  // record.
  const { loopId, questionId, clientRequestId } = answer
  return { loopId, questionId, clientRequestId }
}

function subjectOf(discussion: PendingDiscussion | null): Purpose['creationDiscussion'] {
  if (!discussion) return undefined
  const { storyId, stage, chapterId, expectedVersion, commandRequestId, sessionId, reviewSnapshot } = discussion
  return { storyId, stage, chapterId, expectedVersion, commandRequestId, sessionId, reviewSnapshot }
}

/** The server has stored an answer to a question of the creation loop. Null when it is another one, or known already. */
export function bindLoopAnswer(owner: string, turn: PendingTurn, identity: MessageIdentity): PendingLoopAnswer | null {
  const answer = findPendingLoopAnswer(owner, turn.clientRequestId)
  const chatId = turn.chatId ?? undefined
  // A chat that is unknown on either side is no conflict.
  if (!answer || (answer.sessionId && chatId && answer.sessionId !== chatId)) return null
  // The same event passes and is saved again; a different one is turned away.
  if (answer.identity && answer.identity.userMessageEventId !== identity.userMessageEventId) return null
  const bound = { ...answer, identity, sessionId: chatId, inputTicket: turn.inputTicket ?? answer.inputTicket }
  return savePendingLoopAnswer(owner, bound) ? bound : null
}

/** The same for a message that talks about a stage of the story's project. Told once. */
export function bindDiscussion(owner: string, turn: PendingTurn, identity: MessageIdentity): PendingDiscussion | null {
  const discussion = findPendingDiscussion(owner, turn.clientRequestId)
  // Here the same event gives null, unlike for an answer, so a caller that acts on the result does
  // so once.
  if (!discussion || discussion.identity?.userMessageEventId === identity.userMessageEventId) return null
  const isOfOther = discussion.sessionId && turn.chatId && discussion.sessionId !== turn.chatId
  // An identity that is still there at this point belongs to another event. A missing `messageSeq`
  // counts as 0 and passes, while -1 doesn't.
  if (discussion.identity || isOfOther || (identity.messageSeq ?? 0) < 0) return null
  // A chat that was noted before stays; the message's own only fills the gap.
  const sessionId = discussion.sessionId ?? turn.chatId ?? undefined
  const bound = { ...discussion, identity, sessionId, inputTicket: turn.inputTicket ?? discussion.inputTicket }
  return savePendingDiscussion(owner, bound) ? bound : null
}
