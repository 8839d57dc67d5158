/*
 * Carries a story from the yes to its direction on to the first asset command. The yes is sent for
 * the loop on show, after reading the story's project if it isn't shown, and unless the flow is
 * 'five_assets' it leads straight into make. There the story is read afresh before steps.act
 * starts a stage. Both paths share one lock, which confirm has to release before it calls make, or
 * make would return at once.
 */
import type { CreationChatApi } from '../../chat/api/creation-chat-api'
import { newClientRequestId } from '../../chat/history/chat-rules'
import type { CreationProject } from '../../project/creation-project'
import type { DirectionLoop, LoopSubject } from './direction-loop'
import type { FocusedStory } from './focused-story'
import { createOneAtATime } from './one-at-a-time'
import type { ProjectState } from './project-state'
import { refused, tellRefusal } from './step-result'
import type { StorySteps } from './story-steps'
import type { StoryTalk } from './story-talk'

const NOT_READ = refused('刚才没连上，请再试一次。')

interface LoopStepParts {
  direction: DirectionLoop
  state: ProjectState
  focus: FocusedStory
  steps: Pick<StorySteps, 'act'>
  mayRun(storyId: string): boolean
  mayCommit(subject: LoopSubject): boolean
  /** The story whose direction is being found. */
  directedStoryId(): string | null
}

/** From the yes to a story's direction to its first assets. */
export function createLoopSteps(
  talk: StoryTalk,
  api: Pick<CreationChatApi, 'runLoopCommand'>,
  { direction, state, focus, steps, mayRun, mayCommit, directedStoryId }: LoopStepParts,
) {
  /** Somebody has tapped, and what the story is like is still being read. */
  const beginning = createOneAtATime()

  const shownProject = (storyId: string | null): CreationProject | null =>
    storyId !== null && state.project.value?.storyId === storyId ? state.project.value : null

  /** Begins with the next asset of the story whose direction is certain. */
  async function make(stage: 'background' | 'characters'): Promise<void> {
    const storyId = direction.storyId.value
    beginning.releaseStale()
    if (beginning.isBusy.value || direction.loop.value?.phase !== 'confirmed') return
    if (!storyId) return
    // Comes before the read, since the project state shows a command's result only for the focused
    // story.
    focus.turnTo({ storyId, chatId: talk.chatId() })
    const isSameVisit = talk.captureVisit()
    const end = beginning.begin(isSameVisit)
    // The lock is freed also when the read throws, and end clears only its own run, so a late read
    // can't free a newer tap's lock.
    const isRead = await state.refresh(storyId).finally(end)
    if (!isSameVisit()) return
    if (!isRead) return tellRefusal(NOT_READ)
    // What may be done for a story is known only now.
    if (!mayRun(storyId)) return
    // 'characters' goes on in any flow, as generate_characters; 'background' needs 'five_assets'
    // and otherwise ends here without a command.
    const isFiveStep = state.project.value?.assetFlow === 'five_assets'
    if (stage === 'characters' || isFiveStep) await steps.act(`generate_${stage}`, stage)
  }

  return {
    make,
    isBeginning: beginning.isBusy,
    async confirm(): Promise<void> {
      const loop = direction.loop.value
      beginning.releaseStale()
      if (!loop || beginning.isBusy.value || direction.isBusy.value) return
      const isSameVisit = talk.captureVisit()
      const end = beginning.begin(isSameVisit)
      // Chat and story are fixed before the wait, like loop above, so the yes carries the
      // stateVersion and refs that stood at the tap.
      const chatId = talk.chatId()
      const storyId = directedStoryId()
      const unseen = storyId && !shownProject(storyId)
      // This read shows nothing, and its failure becomes null, which leaves mayCommit to decide
      // without a project.
      const read = unseen ? await state.read(storyId, chatId, isSameVisit).catch(() => null) : null
      end()
      if (!isSameVisit()) return
      const project = shownProject(storyId) ?? read
      const subject = { storyId, chatId, project }
      if (!mayCommit(subject)) return tellRefusal(NOT_READ)
      const { id: loopId, stateVersion, object } = loop
      await direction.commit(subject, () =>
        api.runLoopCommand({
          loopId,
          command: 'confirm_object',
          clientRequestId: newClientRequestId(),
          stateVersion,
          objectRef: object?.ref,
          versionRef: object?.versionRef,
        }),
      )
      // Asked of the direction anew, because the story id taken before the commit may have been
      // null.
      const confirmedStoryId = direction.storyId.value
      if (!isSameVisit() || direction.loop.value?.phase !== 'confirmed' || !confirmedStoryId) return
      if (!shownProject(confirmedStoryId) && !(await state.refresh(confirmedStoryId))) return
      // Where the background comes next, its teller begins it.
      if (state.project.value?.assetFlow !== 'five_assets') await make('characters')
    },
  }
}
