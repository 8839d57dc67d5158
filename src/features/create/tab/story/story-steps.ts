import type { PendingCreationCommand } from '../../chat/records/pending-creation-commands'
import { outlineChapterList } from '../../project/asset-details'
import { isAssetConfirmed } from '../../project/asset-reading'
import { workingRevision, type AssetStage, type CreationProject } from '../../project/creation-project'
import { nextStepOf } from '../../project/stage-advance'
import type { InputGuard } from './input-guard'
import type { OneAtATime } from './one-at-a-time'
import { DONE, GONE, type StepResult } from './step-result'
import type { StoryActions, VisibleAction } from './story-actions'
import type { StoryTalk } from './story-talk'
import type { AssetActionDetails } from './story-view-types'

const STRAIGHT: readonly VisibleAction[] = ['confirm_asset', 'confirm_chapter', 'assess_readiness']
const CHAPTER_DONE = '本章已确认。还有没发出去的内容：发送则仍按本章讨论处理，清空后结束讨论。'
const ASSET_DONE = '内容已确认。还有没发出去的内容：发送则仍按当前对象讨论处理，清空后结束讨论。'

interface StepParts {
  actions: StoryActions
  guard: InputGuard
  work: OneAtATime
  project(): CreationProject | null
  /** What became of the last command; null when there is nothing to tell. */
  showError(text: string | null): void
  mayAct(action: VisibleAction): boolean
  contextKey(): string
  discussedContext(action: string, stage: AssetStage, chapterId?: string): string | undefined
}

const stepKey = (action: string, stage: string, chapterId = ''): string => `${action}:${stage}:${chapterId}`

export type StorySteps = ReturnType<typeof createStorySteps>

/** Leads through a story: no unsent words are left behind, and a talk ends with the yes to what it was about. */
export function createStorySteps(talk: StoryTalk, parts: StepParts) {
  const { actions, guard, work, contextKey } = parts
  /** Was confirmed, and the talk about it goes on until nothing else is under way. */
  let confirmed: PendingCreationCommand | null = null

  /**
   * Nobody has asked for it, and the server may change the story meanwhile, such as with its assessment. So only a second refusal is
   * told, and none when the talk has turned to something else.
   */
  async function leaveDiscussion(stage: AssetStage, isMeant: () => boolean): Promise<StepResult> {
    if (!isMeant()) return GONE
    const versionBefore = parts.project()?.version
    const result = await actions.perform('continue_interview', stage)
    const isRefused = !result.ok && result.kind === 'refused'
    if (!isRefused || parts.project()?.version === versionBefore) return result
    if (isMeant()) return actions.perform('continue_interview', stage)
    parts.showError(null)
    return DONE
  }

  /** Ends the talk about what has been confirmed. */
  async function endDiscussion(): Promise<void> {
    const record = confirmed
    if (!record || !talk.isActive() || work.isBusy.value || guard.isBusy.value) return
    const { visibleAction, stage, command, discussionContextKey } = record
    const waiting = guard.waitingStep.value
    if (waiting && waiting.key !== stepKey(visibleAction, stage, command.chapterId)) return
    guard.cancel()
    confirmed = null
    if (!discussionContextKey || discussionContextKey !== contextKey()) return
    const isSameVisit = talk.captureVisit()
    const isMeant = (): boolean => isSameVisit() && contextKey() === discussionContextKey
    await guard.request({
      key: `finish:${command.requestId}`,
      message: visibleAction === 'confirm_chapter' ? CHAPTER_DONE : ASSET_DONE,
      run: () => leaveDiscussion(stage, isMeant),
    })
  }

  async function act(action: VisibleAction, stage: AssetStage, details: AssetActionDetails = {}): Promise<void> {
    if (!talk.isActive() || work.isBusy.value || guard.isBusy.value || !parts.mayAct(action)) return
    const isSameVisit = talk.captureVisit()
    const asked = contextKey()
    const isMeant = (): boolean => isSameVisit() && contextKey() === asked
    const run = async (): Promise<StepResult> => (isMeant() ? actions.perform(action, stage, details) : GONE)
    const { chapterId } = details
    const isStraight = STRAIGHT.includes(action) && !parts.discussedContext(action, stage, chapterId)
    await (isStraight ? run() : guard.request({ key: stepKey(action, stage, chapterId), run }))
    await endDiscussion()
  }

  function confirm(project: CreationProject, stage: AssetStage): Promise<void> {
    const hasOpenChapters = stage === 'outline' && outlineChapterList(project).some(({ confirmed: isDone }) => !isDone)
    const reviewedHash = workingRevision(project, stage)?.hash
    return act('confirm_asset', stage, { reviewedHash, ...(hasOpenChapters && { confirmAllChapters: true }) })
  }

  /**
   * A remark may be changing the text while its teller says yes in the chat. The yes is refused then, and the story read again. No
   * text stood beside the button, so the yes holds for the changed one, too.
   */
  async function confirmInTalk(project: CreationProject, stage: AssetStage): Promise<void> {
    await confirm(project, stage)
    const after = parts.project()
    const isChanged = after?.storyId === project.storyId && after.version > project.version
    if (isChanged && !isAssetConfirmed(after, stage)) await confirm(after, stage)
  }

  return {
    act,
    endDiscussion,
    noteConfirmed(record: PendingCreationCommand | null): void {
      if (record?.discussionContextKey) confirmed = record
    },
    forgetConfirmed: (): void => void (confirmed = null),
    /** Says yes to the present asset where that is missing, or makes the next one. */
    async advance(): Promise<void> {
      const project = parts.project()
      const step = nextStepOf(project)
      if (!project || !step) return
      const { stage, does, next } = step
      if (does === 'confirm') await confirmInTalk(project, stage)
      const after = parts.project()
      const isReady = after?.storyId === project.storyId && isAssetConfirmed(after, stage)
      if (next && isReady) await act(`generate_${next}`, next)
    },
  }
}
