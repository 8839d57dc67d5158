import { showToast } from '@/platform/messages'
import type { CreateChatConversation, LoopAnswerRef, SendOptions } from '../../chat/conversation/conversation-types'
import { newClientRequestId } from '../../chat/history/chat-rules'
import { awaitsFreeTextAnswer, type CreationLoop } from '../../chat/loop/creation-loop'
import { listPendingDiscussions } from '../../chat/records/pending-discussions'
import { creationMetrics } from '../../chat/requests/creation-metrics'
import type { CreationProject } from '../../project/creation-project'
import { activeReviewItem, isConfirmItemText, reviewConfirmSnapshot } from '../../project/review-items'
import { isStructuredInterview } from '../interview/structured-interview'
import type { TextTurn } from '../turns/text-turns'
import type { AcceptanceGate } from './acceptance-gate'
import type { DirectionPaths } from './direction-paths'
import { acceptanceKey } from './discussion-queue'
import type { FocusedStory } from './focused-story'
import type { GuardedStep } from './input-guard'
import type { ProjectState } from './project-state'
import type { StoryTalk } from './story-talk'

interface SubjectParts {
  paths: DirectionPaths
  state: ProjectState
  focus: FocusedStory
  gate: AcceptanceGate<GuardedStep>
  loop(): CreationLoop | null
  /** The story whose direction is being found. */
  directedStoryId(): string | null
  /** The step that waits for what is being sent. */
  waitingStep(): GuardedStep | null
  /** What an earlier input was busy with no longer holds anything. */
  releaseStale(): void
}
type ChatStanding = Pick<CreateChatConversation, 'activePreset' | 'interviewPresetVersion' | 'assetCuratorAvailable'>
type Discussion = NonNullable<SendOptions['creationDiscussion']>

/** Adds to a text what it says yes to, or answers, in the story that is being talked about. */
export function createTurnSubjects(talk: StoryTalk, chat: ChatStanding, parts: SubjectParts) {
  const { paths, state, focus, gate } = parts
  /** Confirmations that a step waits for, by the input that gave them. */
  const awaited = new Map<number, string>()

  /** The server finds out by itself what is said in an interview, and to those who arrange a story. */
  const isLedHere = (storyId: string | null, project: CreationProject | null): boolean =>
    !isStructuredInterview(chat) && !chat.assetCuratorAvailable.value && paths.mayRunCommands(storyId, project)

  /** Nothing when the text is only part of the talk; null when it says yes, and there is nothing to say it to. */
  function confirmedBy(text: string, project: CreationProject | null): Discussion | null | undefined {
    const { mode, stage, chapterId } = project?.focus ?? {}
    if (!project?.reviewLedger || mode !== 'creation' || !stage || !isConfirmItemText(text)) return undefined
    if (stage === 'direction' && project.directionDiscussion) return undefined
    const reviewSnapshot = reviewConfirmSnapshot(project, activeReviewItem(project))
    if (!reviewSnapshot) return null
    const { storyId, version: expectedVersion } = project
    const sessionId = talk.chatId()
    return {
      storyId,
      stage,
      expectedVersion,
      commandRequestId: newClientRequestId(),
      reviewSnapshot,
      ...(chapterId && { chapterId }),
      ...(sessionId && { sessionId }),
    }
  }

  function answeredBy(project: CreationProject | null): LoopAnswerRef | undefined {
    const loop = parts.loop()
    if (!loop?.pendingQuestion || !awaitsFreeTextAnswer(loop)) return undefined
    // An earlier story that waits in an interview has nothing to do with the question.
    if (project?.storyId === parts.directedStoryId() && project?.focus.mode !== 'creation') return undefined
    return { loopId: loop.id, questionId: loop.pendingQuestion.id, clientRequestId: newClientRequestId() }
  }

  return {
    /** What the text carries. Null when it can't be sent. A reply to a question of the server carries that instead. */
    subjectOf(turn: TextTurn, isReply = false): SendOptions | null {
      parts.releaseStale()
      const storyId = focus.focusedStoryId.value
      const shown = state.project.value
      const project = shown?.storyId === storyId ? shown : null
      const { mode, stage } = project?.focus ?? {}
      const isFree = !isReply && isLedHere(storyId, project)
      const creationDiscussion = isFree ? confirmedBy(turn.text, project) : undefined
      if (creationDiscussion === null) {
        showToast({ text: '当前没有待确认概括，请先查看或整理' })
        return null
      }
      const loopAnswer = isFree ? answeredBy(project) : undefined
      const waiting = creationDiscussion && parts.waitingStep()
      if (waiting) {
        awaited.set(turn.token, creationDiscussion.commandRequestId)
        gate.register(waiting, acceptanceKey(talk.ownerId(), creationDiscussion.commandRequestId))
      }
      if (project && mode === 'creation') {
        const event = { kind: 'turn', storyId: project.storyId, stage, chatId: talk.chatId() ?? undefined }
        creationMetrics.report(event, { immediate: true })
      }
      return {
        ...(loopAnswer && { loopAnswer }),
        ...(creationDiscussion && { creationDiscussion, creationStage: creationDiscussion.stage }),
      }
    },
    /** A text has found its way, or hasn't. Nobody waits for a confirmation that was never written down. */
    noteEnd({ token }: TextTurn, isSent: boolean): void {
      const requestId = awaited.get(token)
      awaited.delete(token)
      if (!requestId || isSent) return
      const ownerId = talk.ownerId()
      const isKept = listPendingDiscussions(ownerId).some(({ commandRequestId }) => commandRequestId === requestId)
      if (!isKept) gate.remove(acceptanceKey(ownerId, requestId))
    },
  }
}
