import { computed, shallowRef } from 'vue'
import { isRefusal } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'
import type { CreationChatApi, CreationCommandOutcome } from '../../chat/api/creation-chat-api'
import {
  readPendingCreationCommands,
  removePendingCreationCommand,
  savePendingCreationCommand,
  type PendingCreationCommand,
} from '../../chat/records/pending-creation-commands'
import type { CreationProject } from '../../project/creation-project'
import { generationFailureText } from '../../project/writing-availability'
import { creationErrorText, isConflict } from './creation-error-text'
import type { FocusedStory } from './focused-story'
import type { OneAtATime } from './one-at-a-time'
import type { ProjectState } from './project-state'
import { BEGUN, DONE, GONE, refused, type StepResult } from './step-result'
import type { StoryTalk } from './story-talk'

export const MAKING = '正在生成，状态会自动更新。'
export const BUSY = '上一步还在进行，请稍后再试。'
const NOT_KEPT = '暂时无法保存这次创作操作，请重试。'
const UNKNOWN = '操作结果暂不确定，请重读状态后再试。'
const CHANGED = '当前内容已有变化，请重新查看最新内容后再确认。'
const LEFT_OPEN = '上次创作操作尚未确认，请重读状态后重试。'
const CONFIRMATIONS = ['confirm_asset', 'confirm_chapter', 'confirm_item']

interface CommandParts {
  state: ProjectState
  focus: FocusedStory
  work: OneAtATime
  mayRun(storyId: string): boolean
}
type CommandApi = Pick<Required<CreationChatApi>, 'runCreationCommand' | 'fetchCreationReceipt'>

export type CreationCommands = ReturnType<typeof createCreationCommands>

/** How far the making is that a command has begun; nothing when it has begun none. */
export function makingStandingOf(project: CreationProject | null, requestId: string): string | undefined {
  const { generation } = project ?? {}
  return generation?.requestId === requestId ? generation.status : undefined
}

export const isMaking = (standing: string | undefined): boolean => standing === 'pending' || standing === 'running'

/**
 * Changes a story, one command at a time. A command is written down before it is sent, and stays with its own id until its outcome
 * is known: it takes effect once, also when its answer is lost.
 */
export function createCreationCommands(talk: StoryTalk, api: CommandApi, { state, focus, work, mayRun }: CommandParts) {
  const pending = shallowRef<PendingCreationCommand | null>(null)

  function forget({ command }: PendingCreationCommand): void {
    removePendingCreationCommand(talk.ownerId(), command.requestId)
    if (pending.value?.command.requestId === command.requestId) pending.value = null
  }

  function finish(record: PendingCreationCommand): StepResult {
    forget(record)
    state.showError(null)
    return DONE
  }

  function refuse(text: string): StepResult {
    state.showError(text)
    return refused(text)
  }

  /** What is being made, or may have been carried out, is told by the story. Only what is over can be asked for anew. */
  const leaveOpen = ({ command }: PendingCreationCommand, text: string): StepResult =>
    pending.value?.command.requestId === command.requestId ? BEGUN : refused(text)

  /** Whether what has been read of the story shows that the command was carried out. */
  function isShownApplied({ storyId, visibleAction, command }: PendingCreationCommand): boolean {
    const project = state.project.value
    if (command.action === 'confirm_item') {
      const items = project?.storyId === storyId ? project.reviewLedger?.items : undefined
      const item = items?.find(({ id }) => id === command.itemId)
      const isSame = item?.assetRevisionId === command.assetRevisionId && item?.scriptHash === command.reviewedHash
      return item?.status === 'confirmed' && isSame
    }
    return (
      (visibleAction === 'confirm_chapter' || visibleAction === 'confirm_asset') &&
      state.notices.value.some(
        (notice) =>
          notice.storyId === storyId &&
          notice.operationId === command.requestId &&
          (notice.kind === 'chapter_confirmed' || notice.kind === 'asset_confirmed'),
      )
    )
  }

  /** Asks the server whether it has carried the command out. What is being made isn't done yet. */
  async function isApplied(record: PendingCreationCommand): Promise<boolean> {
    const { storyId, command } = record
    const standing = makingStandingOf(state.project.value, command.requestId)
    if (standing) return standing === 'completed'
    if (isShownApplied(record)) return true
    const receipt = await api.fetchCreationReceipt(storyId, command.requestId)
    return receipt.status === 'found' && receipt.original.requestId === command.requestId
  }

  /** Nobody has heard how the command ended: reads the story again, which may tell. Until then it just takes longer. */
  async function findOut(record: PendingCreationCommand, text: string, isCurrent: () => boolean): Promise<StepResult> {
    await state.refresh(record.storyId, { keepsError: true })
    if (!isCurrent()) return GONE
    const isDone = await isApplied(record).catch(() => false)
    if (!isCurrent()) return GONE
    if (isDone) return finish(record)
    // What is being made, or couldn't be, is told by the project.
    if (!makingStandingOf(state.project.value, record.command.requestId)) state.showError(text)
    return leaveOpen(record, state.error.value ?? text)
  }

  async function takeProject(
    record: PendingCreationCommand,
    { project, notices }: Extract<CreationCommandOutcome, { project: unknown }>,
    isCurrent: () => boolean,
  ): Promise<StepResult> {
    state.show(project, notices)
    const standing = makingStandingOf(project, record.command.requestId)
    if (isMaking(standing)) {
      state.showError(MAKING)
      // Nobody has to wait for what that tells: the step has begun.
      void state.refresh(record.storyId, { keepsError: true })
      return BEGUN
    }
    forget(record)
    const failed = standing === 'failed' && project.generation
    const result = failed ? refuse(generationFailureText(failed)) : DONE
    await state.refresh(record.storyId, { keepsError: Boolean(failed) })
    return isCurrent() ? result : GONE
  }

  async function send(record: PendingCreationCommand, isCurrent: () => boolean): Promise<StepResult> {
    const { storyId, command, visibleAction } = record
    try {
      const outcome = await api.runCreationCommand({ storyId, command })
      if (!isCurrent()) return GONE
      if ('status' in outcome) return await findOut(record, chineseTextOr(outcome.message, UNKNOWN), isCurrent)
      if (outcome.project.storyId !== storyId) throw new Error('creation_project_story_mismatch')
      return await takeProject(record, outcome, isCurrent)
    } catch (failure) {
      if (!isCurrent()) return GONE
      const isOutdated = CONFIRMATIONS.includes(visibleAction) && isConflict(failure)
      if (isRefusal(failure)) forget(record)
      return findOut(record, isOutdated ? CHANGED : creationErrorText(failure), isCurrent)
    }
  }

  /** What a read of the story tells of the command that waits. */
  function settleBy(project: CreationProject): string | undefined {
    const record = pending.value
    if (record?.storyId !== project.storyId) return undefined
    const standing = makingStandingOf(project, record.command.requestId)
    if (isMaking(standing)) state.showError(MAKING)
    else if (standing) forget(record)
    if (standing === 'failed' && project.generation) state.showError(generationFailureText(project.generation))
    return standing
  }

  return {
    pending: computed(() => pending.value),
    settleBy,
    /** Once the command is done, the story has been read again. */
    async run(record: PendingCreationCommand): Promise<StepResult> {
      if (!talk.isActive() || !mayRun(record.storyId)) return GONE
      if (work.isBusy.value) return refused(BUSY)
      if (!savePendingCreationCommand(talk.ownerId(), record)) return refuse(NOT_KEPT)
      pending.value = record
      state.showError(null)
      const end = work.begin()
      return send(record, focus.captureStory(record.storyId)).finally(end)
    },
    isMakingPending: (): boolean =>
      pending.value !== null && isMaking(makingStandingOf(state.project.value, pending.value.command.requestId)),
    /** Takes up what an earlier visit has left open. Gives the command when it turns out to be done. */
    async resume(): Promise<PendingCreationCommand | null> {
      const record = pending.value ?? readPendingCreationCommands(talk.ownerId())[0]
      if (!record || work.isBusy.value || !mayRun(record.storyId)) return null
      pending.value = record
      const project = state.project.value
      if (project && makingStandingOf(project, record.command.requestId) === 'failed') {
        settleBy(project)
        return null
      }
      const isSameVisit = talk.captureVisit()
      const isDone = await isApplied(record)
      if (!isSameVisit() || pending.value !== record || work.isBusy.value) return null
      if (isDone) {
        finish(record)
        return record
      }
      const isShown = record.storyId === focus.focusedStoryId.value
      if (isShown && !makingStandingOf(state.project.value, record.command.requestId)) state.showError(LEFT_OPEN)
      return null
    },
    /** It stays written down, for its owner's next visit. */
    letGo: (): void => void (pending.value = null),
  }
}
