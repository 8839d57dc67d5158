import { watch } from 'vue'
import { isObjectRecord } from '@/lib/object-record'
import type { CreateChatConversation, IdentifiedDiscussion } from '../../chat/conversation/conversation-types'
import type { PendingCreationCommand } from '../../chat/records/pending-creation-commands'
import type { PendingDiscussion } from '../../chat/records/pending-discussions'
import { isNativeDirectionProject } from '../../project/asset-reading'
import type { CreationProject } from '../../project/creation-project'
import type { ConversationListeners } from '../conversation/conversation-room'
import type { createLoopAnswers } from './loop-answers'
import type { StoryCore } from './story-core'

interface ReadingParts {
  loopAnswers: ReturnType<typeof createLoopAnswers>
  /** A command that was left open has turned out to be done. */
  onFoundDone(record: PendingCreationCommand): Promise<void>
  /** A story that is led by the talk has been changed by it. */
  onNativeChange?(project: CreationProject): void
}
type Listeners = Required<
  Pick<
    ConversationListeners,
    'onAssessment' | 'onCreationMessageIdentity' | 'onLoopAnswerIdentity' | 'onRecoverySettled' | 'onTurnEnd'
  >
>

/** Follows what the chat tells of its stories, and takes up what an earlier visit has left open. */
export function createStoryReading(core: StoryCore, conversation: CreateChatConversation, parts: ReadingParts) {
  const { talk, focus, mayRun, state, direction, commands, queue } = core
  const { loopAnswers, onFoundDone } = parts

  async function resume(isCurrent: () => boolean): Promise<void> {
    if (mayRun(focus.focusedStoryId.value)) {
      void loopAnswers.settleKept()
      queue.requeueStored()
      const done = await commands.resume()
      if (done && isCurrent()) await onFoundDone(done)
    }
    if (isCurrent()) await queue.drain()
  }

  function hearDiscussion({ intent, inputTicket, writeLease }: IdentifiedDiscussion): void {
    const discussion: PendingDiscussion = { ...intent, ...(inputTicket && { inputTicket: { ...inputTicket } }) }
    if (intent.reviewSnapshot && mayRun(intent.storyId)) {
      const lease = writeLease && talk.bindToVisit(writeLease)
      if (!inputTicket || !lease?.isCurrent()) return
      queue.setLease(intent.commandRequestId, lease)
    }
    queue.enqueue(discussion)
    void queue.drain()
  }

  /** A story that is led by the talk may have grown by the reply. */
  async function readNative(before: CreationProject, isCurrent: () => boolean): Promise<void> {
    const { storyId, ownerUserId, sessionId } = before
    const isSame = (next: CreationProject | null): boolean =>
      isNativeDirectionProject(next) && next?.ownerUserId === ownerUserId && next.sessionId === sessionId
    const isRead = await state.refresh(storyId, { isCurrent, accepts: isSame })
    if (isRead && state.project.value) parts.onNativeChange?.(state.project.value)
  }

  /** What a chat tells that is being read may have been said at any time, and the rest is read with it. */
  const isBeingRead = (): boolean => !['ready', 'failed'].includes(conversation.restoreState.value)

  /** The chat was read again. Another phone may have moved its story on. */
  async function readProgress(): Promise<void> {
    const chatId = talk.chatId()
    const isSameVisit = talk.captureVisit()
    const isCurrent = (): boolean => isSameVisit() && talk.chatId() === chatId
    // A chat that is being left tells nothing, either.
    await Promise.resolve()
    if (isCurrent() && !isBeingRead()) await read(isCurrent)
  }

  const listeners: Listeners = {
    onAssessment(assessment) {
      if (assessment) {
        void (isEnough(assessment) ? direction.readNews({ wasSaidHere: !isBeingRead() }) : direction.read())
        void state.refresh()
      } else if (!isBeingRead()) void readProgress()
    },
    onRecoverySettled({ creationStoryId, isCurrent }) {
      if (creationStoryId) void state.refresh(creationStoryId, { keepsError: true, isCurrent })
    },
    onTurnEnd({ outcome, result, isCurrent }) {
      if (outcome === 'failed') return
      const { value: project } = state.project
      const isOwn = project?.ownerUserId === talk.ownerId() && talk.isInTalk(project.sessionId)
      if (isOwn && isNativeDirectionProject(project)) return void readNative(project, isCurrent)
      // A remark changes the text of an asset, and the reply's receipt says nothing of it. Nor does it answer what was refused.
      void state.refresh(undefined, { keepsError: true })
      if (!result) void direction.readNews()
      // The server gives the direction of the talk that somebody is in, which is this one again.
      else if (focus.toldStoryId.value && !project && !direction.loop.value) void direction.read()
    },
    onCreationMessageIdentity: hearDiscussion,
    onLoopAnswerIdentity: (answer) => void loopAnswers.bring(answer),
  }

  // The server has turned the chat to another story.
  watch(focus.toldStoryId, (storyId) => {
    if (storyId === undefined) return
    focus.turnTo(null)
    if (isBeingRead()) return
    if (focus.focusedStoryId.value) void state.refresh()
    else state.forget()
  })

  async function read(isCurrent: () => boolean): Promise<boolean> {
    await direction.read()
    if (!isCurrent()) return false
    if (focus.focusedStoryId.value) return state.refresh(undefined, { isCurrent })
    const lastStoryId = focus.lastStoryId()
    // A chat that the server names no story for may still have begun the last one.
    if (lastStoryId) await state.refresh(lastStoryId, { isCurrent, accepts: (next) => talk.isInTalk(next?.sessionId) })
    return isCurrent()
  }

  return {
    listeners,
    /** The chat has been read. What was left open goes on when the story has been read, too. */
    async restore(isCurrent: () => boolean): Promise<void> {
      const mayBegin = !talk.isOnlyReading()
      const isRead = await read(isCurrent)
      if (isRead && isCurrent() && mayBegin && !talk.isOnlyReading()) void resume(isCurrent)
    },
    /** Somebody asks how things stand. */
    async readAgain(): Promise<void> {
      const isCurrent = talk.captureVisit()
      queue.requeueStored()
      const isRead = await state.refresh()
      if (isRead && isCurrent()) await resume(isCurrent)
    },
  }
}

/** The server then looks for the direction of a story by itself. */
const isEnough = (assessment: unknown): boolean =>
  isObjectRecord(assessment) &&
  isObjectRecord(assessment.cardEligibility) &&
  assessment.cardEligibility.eligible === true
