/*
 * Carries out what the buttons of a story's assets ask for, and answers each with a StepResult.
 * perform is the gate: it turns away what cannot go now, sends the writing of the story and the
 * confirming of a whole outline down their own paths, and gives the rest to refocus and then
 * order. order builds the command, runs it and does what follows a success. The summaries'
 * commands go through review, which makes similar checks but answers nothing. Commands are run one
 * by one, and an open one blocks the next.
 */
import { showToast } from '@/platform/messages'
import { creationMetrics } from '../../chat/requests/creation-metrics'
import { newClientRequestId } from '../../chat/history/chat-rules'
import {
  VISIBLE_ACTIONS,
  type CreationCommand,
  type PendingCreationCommand,
} from '../../chat/records/pending-creation-commands'
import { readinessIssueText } from '../../chat/writing/readiness'
import { hasAsset, hasGenerationFailedAt } from '../../project/asset-reading'
import { outlineChapterList } from '../../project/asset-details'
import { buildConfirmItemCommand, buildCreationCommand, buildResumeCommand } from '../../project/creation-command-rules'
import type { AssetStage, CreationProject } from '../../project/creation-project'
import type { ReviewSnapshot } from '../../project/review-items'
import { BUSY, MAKING, type CreationCommands } from './creation-commands'
import type { FocusedStory } from './focused-story'
import type { OneAtATime } from './one-at-a-time'
import type { ProjectState } from './project-state'
import { BEGUN, DONE, GONE, isDone, refused, type StepResult } from './step-result'
import type { StoryTalk } from './story-talk'
import type { AssetActionDetails } from './story-view-types'

export type VisibleAction = PendingCreationCommand['visibleAction']
export const isVisibleAction = (kind: string): kind is VisibleAction => VISIBLE_ACTIONS.some((known) => known === kind)

/** The writing of a whole story. */
export interface StoryWriting {
  isGenerated(storyId: string): boolean
  openGenerated(storyId: string): void
  start(storyId: string): void
}

interface ActionParts {
  state: ProjectState
  commands: CreationCommands
  focus: FocusedStory
  work: OneAtATime
  writing?: StoryWriting
  /**
   * Asked with the story that the command is for, just before it would go out; a no ends the step
   * without a message.
   */
  mayRun(storyId: string): boolean
  /** Names what is being talked about, when it is what the action confirms. */
  discussedContext(action: string, stage: AssetStage, chapterId?: string): string | undefined
  /** Closes what lies over the chat. */
  returnToTalk(): void
  /**
   * Called after a confirmation that matched the talk, unless keepsDiscussion is set.
   */
  onConfirmed(record: PendingCreationCommand): void
}

interface ActionOptions {
  /** The talk about what is confirmed goes on. */
  keepsDiscussion?: boolean
  /**
   * How the confirming was done, for the metrics. Left out, it becomes "chapter" or "card" by the
   * action.
   */
  method?: string
  chapters?: number
}

/**
 * An action that is missing here makes no asset of its own, and refocus lets it pass at once.
 */
const MADE_STAGES: Partial<Record<VisibleAction, AssetStage>> = {
  generate_background: 'background',
  generate_characters: 'characters',
  generate_outline: 'outline',
}
const BACK_TO_TALK: readonly string[] = ['continue_interview', 'resume_creation', 'discuss_method']

const OPEN_HERE = '上次创作操作尚未确认，请先重试或重读状态。'
const OPEN_ELSEWHERE = '还有一项创作操作等待确认，请先切回对应故事处理。'
const ONE_BY_ONE = '请回到对话，查看概括后逐条确认；全文仍可随时查阅。'
const NOT_READ = '还没读到这个故事的最新状态，请重读后再继续。'
const NO_CHAT = '当前采访会话还没准备好，请重读后再继续。'

export type StoryActions = ReturnType<typeof createStoryActions>

/** What the buttons of a story's assets do. */
export function createStoryActions(talk: StoryTalk, parts: ActionParts) {
  const { state, commands, focus, work, writing, mayRun } = parts

  // Shows the reason in the story's error and returns it too. Plain refused, as used for BUSY,
  // leaves the error as it is.
  function refuse(text: string): StepResult {
    state.showError(text)
    return refused(text)
  }

  // The state may still hold the story that was in focus before, and its version and hashes must
  // not go into a command for this one.
  const projectOf = (storyId: string): CreationProject | null =>
    state.project.value?.storyId === storyId ? state.project.value : null

  async function perform(
    action: VisibleAction,
    stage: AssetStage,
    details: AssetActionDetails = {},
    options: ActionOptions = {},
  ): Promise<StepResult> {
    if (!talk.isActive()) return GONE
    if (work.isBusy.value) return refused(BUSY)
    const storyId = focus.focusedStoryId.value
    // A command whose end is unknown blocks all others, also one for another story. With story A
    // pending and B in focus, the text asks to go back to A; with A in focus, it asks to wait,
    // retry or read again.
    const waiting = commands.pending.value
    if (waiting && waiting.storyId !== storyId) return refuse(OPEN_ELSEWHERE)
    if (waiting) return refuse(commands.isMakingPending() ? MAKING : OPEN_HERE)
    if (!storyId) return GONE
    // Stands before mayRun, since opening a finished text sends no command. A story that may no
    // longer be changed can still be read this way.
    if (action === 'generate_novel' && writing?.isGenerated(storyId)) {
      writing.openGenerated(storyId)
      return DONE
    }
    if (!mayRun(storyId)) return GONE
    const project = projectOf(storyId)
    // Going back to the talk needs no project, so an unread story does not hold it up. No command
    // is sent then.
    if (!project && action === 'continue_interview') {
      parts.returnToTalk()
      return DONE
    }
    // Of the actions that get this far without a project, generate_characters alone goes on to
    // order; the others are refused until the story has been read.
    if (project) {
      const isWhole = action === 'confirm_asset'
      if (action === 'generate_novel') return write(project)
      // With a ledger the yes is given item by item, so a yes to the whole asset is refused. This
      // comes before the outline's path, which would otherwise get round it.
      if (isWhole && project.reviewLedger) return refuse(ONE_BY_ONE)
      if (isWhole && stage === 'outline' && details.confirmAllChapters) return confirmOutline(project, details)
      const focused = await refocus(project, action, details)
      // A resume that has merely begun stops here as well: the asset is ordered once the story has
      // really turned to its stage.
      if (!isDone(focused)) return focused
    } else if (action !== 'generate_characters') return refuse(NOT_READ)
    return order(storyId, action, stage, details, options)
  }

  function write(project: CreationProject): StepResult {
    if (!project.readiness.ready) {
      const text = readinessIssueText(project) ?? '还有材料需要补充'
      showToast({ text })
      return refused(text)
    }
    parts.returnToTalk()
    writing?.start(project.storyId)
    return BEGUN
  }

  async function confirmOutline(project: CreationProject, { reviewedHash }: AssetActionDetails): Promise<StepResult> {
    // The list is taken once, before the first command changes the project. Chapters without a
    // hash are left out, as there is no reviewed text to name.
    const open = outlineChapterList(project).filter((chapter) => !chapter.confirmed && chapter.reviewedHash)
    for (const { id: chapterId, reviewedHash: hash } of open) {
      const chapter = { chapterId, reviewedHash: hash }
      // Goes through perform again, so each chapter meets the same checks. Of three open chapters,
      // a failure at the second leaves the first confirmed and sends neither the third nor the
      // whole.
      const result = await perform('confirm_chapter', 'outline', chapter, { keepsDiscussion: true })
      if (!isDone(result)) return result
    }
    const whole = { method: 'whole_card', chapters: open.length }
    // confirmAllChapters is left out on purpose: with it, perform would lead straight back here.
    // Three chapters give "whole_card" with chapters 3 in the metrics.
    return perform('confirm_asset', 'outline', { reviewedHash }, whole)
  }

  /** What has failed is made anew in the talk about it. */
  async function refocus(
    project: CreationProject,
    action: VisibleAction,
    details: AssetActionDetails,
  ): Promise<StepResult> {
    const stage = MADE_STAGES[action]
    const isFocused = project.focus.mode === 'creation' && project.focus.stage === stage
    // DONE here means that nothing stands in the way. A resume is sent when the asset exists, its
    // making has failed and the story's focus is elsewhere.
    if (!stage || isFocused || !hasGenerationFailedAt(project, stage) || !hasAsset(project, stage)) return DONE
    const sessionId = talk.chatId()
    if (!sessionId) return refuse(NO_CHAT)
    const { chapterId } = details
    const command = buildResumeCommand(project, { stage, sessionId, chapterId, createRequestId: newClientRequestId })
    return commands.run({ storyId: project.storyId, visibleAction: 'resume_creation', stage, command })
  }

  async function order(
    storyId: string,
    visibleAction: VisibleAction,
    stage: AssetStage,
    { chapterId, reviewedHash, methodId }: AssetActionDetails,
    options: ActionOptions,
  ): Promise<StepResult> {
    const details = { chapterId, reviewedHash, methodId }
    // The project is read anew, because refocus may have run a command since perform looked and
    // the version may have moved. It can be null for generate_characters.
    const command = buildCreationCommand(projectOf(storyId), visibleAction, {
      requestId: newClientRequestId(),
      stage,
      sessionId: talk.chatId() ?? undefined,
      ...details,
    })
    // Taken before the command runs, since its success can change the project that the key is made
    // from.
    const discussionContextKey = parts.discussedContext(visibleAction, stage, chapterId)
    const record = { storyId, visibleAction, stage, details, command, discussionContextKey }
    const result = await commands.run(record)
    if (visibleAction === 'confirm_asset' || visibleAction === 'confirm_chapter') {
      // Failed confirmations are reported too, with ok false.
      report(record, isDone(result), options)
    }
    if (!isDone(result)) return result
    if (discussionContextKey && !options.keepsDiscussion) parts.onConfirmed(record)
    if (BACK_TO_TALK.includes(visibleAction)) parts.returnToTalk()
    return result
  }

  /** Runs a command that a summary asks for. */
  async function review(visibleAction: 'confirm_item' | 'prepare_review', storyId: string, command: CreationCommand) {
    const { stage } = command
    // The story must still be the one in focus, as a summary may be tapped just when the chat
    // turns to another.
    const isFree = !work.isBusy.value && !commands.pending.value && focus.focusedStoryId.value === storyId
    if (isFree && stage && mayRun(storyId)) await commands.run({ storyId, visibleAction, stage, command })
  }

  return {
    perform,
    confirmItem: (snapshot: ReviewSnapshot): Promise<void> =>
      review('confirm_item', snapshot.storyId, buildConfirmItemCommand(snapshot, newClientRequestId())),
    /** Lets an asset be summed up that has no words to say yes to. */
    async prepareReview(stage: AssetStage, assetRevisionId: string): Promise<void> {
      const project = state.project.value
      if (!project) return
      const { storyId, version: expectedVersion } = project
      const command = { action: 'prepare_review', requestId: newClientRequestId(), expectedVersion, stage } as const
      await review('prepare_review', storyId, { ...command, assetRevisionId })
    },
  }
}

function report(
  { storyId, stage, visibleAction, details }: PendingCreationCommand,
  ok: boolean,
  { method, chapters }: ActionOptions,
): void {
  // Confirming a whole outline of two open chapters gives two reports with "chapter" and one with
  // "whole_card".
  const usual = visibleAction === 'confirm_chapter' ? 'chapter' : 'card'
  const chapterId = details?.chapterId
  const detail = {
    action: visibleAction,
    method: method ?? usual,
    ok,
    ...(chapters !== undefined && { chapters }),
    ...(chapterId && { chapterId }),
  }
  creationMetrics.report({ kind: 'confirm', storyId, stage, detail }, { immediate: true })
}
