/*
 * Takes an answer given in the chat to the loop question it belongs to, and drops the kept record
 * of it once that is settled. Both entry points go through judge, which reads the loop by id,
 * finds the project of its story, asks mayCommit and lets loopWaitDecision choose. A fresh answer
 * is acted on for 'submit' and 'settle', a record kept earlier for 'settle' alone. Judging gives
 * null when the visit ends or the loop can't be read, and null leaves the record in place.
 */
import type { CreationChatApi } from '../../chat/api/creation-chat-api'
import type { IdentifiedLoopAnswer } from '../../chat/conversation/conversation-types'
import { newClientRequestId } from '../../chat/history/chat-rules'
import { loopStoryId } from '../../chat/loop/creation-loop'
import {
  hashNormalizedText,
  loopWaitDecision,
  readLoopById,
  submitLoopAnswer,
} from '../../chat/loop/submit-loop-answer'
import { listPendingLoopAnswers, removePendingLoopAnswer } from '../../chat/records/pending-loop-answers'
import type { CreationProject } from '../../project/creation-project'
import type { DirectionLoop, LoopSubject } from './direction-loop'
import type { ProjectState } from './project-state'
import type { StoryTalk } from './story-talk'

interface AnswerParts {
  direction: DirectionLoop
  state: ProjectState
  mayCommit(subject: LoopSubject): boolean
}
type AnswerApi = Pick<CreationChatApi, 'fetchLoopById' | 'runLoopCommand'>

/** What has to be known of an answer that was written into the chat. */
interface SaidAnswer {
  loopId: string
  questionId: string
  answerText: string
  chatId: string
  userMessageEventId: string
}

/** Brings answers that were given in the chat to the question that they answer. */
export function createLoopAnswers(talk: StoryTalk, api: AnswerApi, { direction, state, mayCommit }: AnswerParts) {
  async function projectFor(
    storyId: string,
    chatId: string,
    isCurrent: () => boolean,
  ): Promise<CreationProject | null> {
    // The project on show spares a read only when story and chat both match; the same story under
    // another chat is read anew.
    const shown = state.project.value
    if (shown?.storyId === storyId && shown.sessionId === chatId) return shown
    // A failed or late read becomes null, so mayCommit decides on a subject without a project and
    // nothing throws.
    return state.read(storyId, chatId, isCurrent).catch(() => null)
  }

  /** Whether the question is still open; nothing when that can't be told, or is no business of this page. */
  async function judge(
    { loopId, questionId, answerText, chatId, userMessageEventId }: SaidAnswer,
    isCurrent: () => boolean,
  ) {
    const read = await readLoopById(api, loopId)
    if (!isCurrent() || read.status === 'unknown') return null
    const storyId = read.status === 'found' ? loopStoryId(read.loop) : null
    // A loop that is absent or names no story is judged with the project on show.
    const project = storyId ? await projectFor(storyId, chatId, isCurrent) : state.project.value
    const subject = { storyId, chatId, project }
    if (!isCurrent() || !mayCommit(subject)) return null
    const credentials = { sessionId: chatId, userMessageEventId, quoteHash: hashNormalizedText(answerText) }
    const decision = loopWaitDecision({ credentials, read, questionId })
    return { decision, subject, credentials, loop: read.status === 'found' ? read.loop : null }
  }

  async function bring({ intent, identity, sessionId, inputTicket, writeLease }: IdentifiedLoopAnswer): Promise<void> {
    if (!inputTicket || !writeLease || !sessionId) return
    // Taken before any wait, so the record removed later belongs to the person who answered, even
    // if the owner changes meanwhile.
    const ownerId = talk.ownerId()
    const lease = talk.bindToVisit(writeLease)
    const { questionId, clientRequestId, answerText: text } = intent
    const { userMessageEventId } = identity
    const judged = await judge({ ...intent, chatId: sessionId, userMessageEventId }, lease.isCurrent)
    if (judged?.decision === 'settle') return removePendingLoopAnswer(ownerId, clientRequestId)
    // Null or any other decision keeps the record, so settleKept can judge it again.
    if (judged?.decision !== 'submit' || !judged.loop) return
    const { loop, subject, credentials } = judged
    const chatAnswer = { text, credentials, inputTicket: { ...inputTicket }, writeLease: lease }
    const outcome = await direction.commit(
      subject,
      () =>
        submitLoopAnswer(
          { delivery: api, nextRequestId: newClientRequestId },
          { loop, questionId, clientRequestId, chatAnswer },
        ),
      lease.isCurrent,
    )
    // Without an outcome, or on 'commit_unknown', the record stays, since the answer can't be
    // taken as settled; any other status removes it.
    if (outcome && outcome.status !== 'commit_unknown') removePendingLoopAnswer(ownerId, clientRequestId)
  }

  return {
    bring,
    /** Forgets kept answers whose question is over. None is ever sent again by itself. */
    async settleKept(): Promise<void> {
      const ownerId = talk.ownerId()
      const isCurrent = talk.captureVisit()
      for (const { identity, sessionId: chatId, clientRequestId, ...answer } of listPendingLoopAnswers(ownerId)) {
        if (!identity || !chatId) continue
        const { userMessageEventId } = identity
        const judged = await judge({ ...answer, chatId, userMessageEventId }, isCurrent)
        // Records are judged one after another, so a visit that ends midway leaves the remaining
        // ones untouched.
        if (!isCurrent()) return
        if (judged?.decision === 'settle') removePendingLoopAnswer(ownerId, clientRequestId)
      }
    },
  }
}
