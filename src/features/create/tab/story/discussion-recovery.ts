import { isRefusal } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'
import type { CreateChatConversation } from '../../chat/conversation/conversation-types'
import { newClientRequestId } from '../../chat/history/chat-rules'
import type { CreationCommand } from '../../chat/records/pending-creation-commands'
import {
  removePendingDiscussion,
  savePendingDiscussion,
  type PendingDiscussion,
} from '../../chat/records/pending-discussions'
import { buildResumeCommand } from '../../project/creation-command-rules'
import type { CreationProject } from '../../project/creation-project'
import { creationErrorText } from './creation-error-text'
import type { DiscussionQueue } from './discussion-queue'
import type { OneAtATime } from './one-at-a-time'
import type { ProjectState } from './project-state'
import type { Lease, StoryTalk } from './story-talk'

const UNKNOWN_RESUME = '恢复讨论结果暂不确定，请重读状态。'
const OTHER_STORY = '创作项目与当前故事不一致，请重读状态。'
const NOT_BACK = '讨论焦点还没恢复，请重读状态后再试。'
const NOT_KEPT = '暂时无法保存讨论恢复状态，请重读后再试。'
const NOT_REISSUED = '暂时无法保存新的修改请求，请重试。'

interface RecoveryParts {
  queue: DiscussionQueue
  state: ProjectState
  work: OneAtATime
  mayRun(storyId: string, project: CreationProject): boolean
  /** The confirmation goes on under another id. */
  onReissued(oldRequestId: string, newRequestId: string): void
}
type InputSource = Pick<CreateChatConversation, 'beginInputIntent' | 'createWriteLease'>

/** The ways on for a spoken confirmation that is stuck. Each is an input of its own. */
export function createDiscussionRecovery(talk: StoryTalk, conversation: InputSource, parts: RecoveryParts) {
  const { queue, state, work, mayRun } = parts

  const save = (discussion: PendingDiscussion): boolean => savePendingDiscussion(talk.ownerId(), discussion)

  /** Runs a recovery as a new input, unless something else is under way. True lets the queue go on. */
  async function underNewInput(run: (head: PendingDiscussion, lease: Lease) => Promise<boolean>): Promise<void> {
    const head = queue.head()
    if (work.isBusy.value || !head?.inputTicket || head.sessionId !== talk.chatId()) return
    const token = conversation.beginInputIntent()
    const lease = talk.bindToVisit(conversation.createWriteLease(token))
    queue.setLease(head.commandRequestId, lease)
    const end = work.begin(lease.isCurrent)
    const goesOn = await run(head, lease).finally(end)
    if (goesOn) await queue.drain()
  }

  /** The story as it is now; nothing when the confirmation can't go on. */
  async function readFor(head: PendingDiscussion, lease: Lease): Promise<CreationProject | null> {
    try {
      const project = await state.read(head.storyId, head.sessionId ?? null, lease.isCurrent)
      if (project && mayRun(head.storyId, project)) return project
      queue.drop(head)
    } catch (failure) {
      if (lease.isCurrent()) state.showError(creationErrorText(failure))
    }
    return null
  }

  const isFocused = ({ focus, sessionId }: CreationProject, head: PendingDiscussion): boolean =>
    focus.mode === 'creation' &&
    focus.stage === head.stage &&
    (focus.chapterId ?? '') === (head.chapterId ?? '') &&
    sessionId === (head.resumeCommand?.sessionId ?? talk.chatId())

  /** Lets the talk be about the same thing again. Gives the story in which it is. */
  async function bringBack(
    head: PendingDiscussion,
    project: CreationProject,
    lease: Lease,
  ): Promise<CreationProject | null> {
    if (isFocused(project, head)) return project
    const command: CreationCommand =
      head.resumeCommand ??
      buildResumeCommand(project, {
        stage: head.stage,
        chapterId: head.chapterId,
        sessionId: talk.chatId() ?? undefined,
        createRequestId: newClientRequestId,
      })
    const resuming = { ...head, resumeCommand: command }
    const tell = (text: string): null => {
      state.showError(text)
      return null
    }
    const wait = (text: string): null => {
      queue.pause('reconcile', text)
      return null
    }
    if (!save(resuming)) return tell(NOT_KEPT)
    try {
      const outcome = await queue.sendUnder(lease, head, command)
      const unknown = 'status' in outcome ? chineseTextOr(outcome.message, UNKNOWN_RESUME) : undefined
      const next = 'status' in outcome ? await readFor(head, lease) : outcome.project
      if (!next) return null
      if (next.storyId !== head.storyId) return tell(OTHER_STORY)
      return isFocused(next, resuming) ? next : wait(unknown ?? NOT_BACK)
    } catch (failure) {
      if (!lease.isCurrent()) return null
      if (!isRefusal(failure)) return wait(creationErrorText(failure))
      return tell(save({ ...head, resumeCommand: undefined }) ? creationErrorText(failure) : NOT_KEPT)
    }
  }

  /** Nobody knows what became of it: reads the story, and sends the same once more when that tells nothing. */
  const reconcile = (): Promise<void> =>
    underNewInput(async (head, lease) => {
      const project = await readFor(head, lease)
      if (!project) return false
      state.show(project)
      if (queue.settleBy(project)) return false
      queue.resume()
      return true
    })

  /** The story has changed: confirms the same summary on its newest version, as a request of its own. */
  const rebase = (): Promise<void> =>
    underNewInput(async (head, lease) => {
      const read = await readFor(head, lease)
      const project = read && (await bringBack(head, read, lease))
      if (!project || !lease.isCurrent()) return false
      const commandRequestId = newClientRequestId()
      const next = { ...head, commandRequestId, expectedVersion: project.version, resumeCommand: undefined }
      if (!save(next)) {
        state.showError(NOT_REISSUED)
        return false
      }
      removePendingDiscussion(talk.ownerId(), head.commandRequestId)
      parts.onReissued(head.commandRequestId, commandRequestId)
      queue.replaceHead(next, lease)
      queue.resume()
      state.show(project)
      return true
    })

  return {
    /** The way on that the queue waits for. */
    async recover(): Promise<boolean> {
      const standing = queue.standing()
      if (standing) await (standing === 'rebase' ? rebase() : reconcile())
      return standing !== null
    },
  }
}
