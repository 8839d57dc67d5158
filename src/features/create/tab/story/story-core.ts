import { computed } from 'vue'
import type { CreationProject } from '../../project/creation-project'
import { pageChatApi } from '../../test-scenarios/test-scenario-state'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import { createAcceptanceGate } from './acceptance-gate'
import { createCreationCommands } from './creation-commands'
import { createDirectionLoop, type LoopSubject } from './direction-loop'
import { createDirectionPaths } from './direction-paths'
import { createDiscussionQueue } from './discussion-queue'
import { createReceiptCheck } from './discussion-receipts'
import { createFocusedStory } from './focused-story'
import type { GuardedStep } from './input-guard'
import { createOneAtATime } from './one-at-a-time'
import { createOwnLoop } from './own-loop'
import { createProjectState } from './project-state'
import type { StoryWriting } from './story-actions'
import { createStoryTalk } from './story-talk'

interface CoreOptions {
  /** The active story of those that the server lists, or the newest one in the chat. */
  listedStoryId?(): string | null
  writing?: Pick<StoryWriting, 'isGenerated'>
  /** What the focused story has become. */
  onShown?(project: CreationProject): void
  /** The messages have been taken that a step has waited for. */
  onAccepted(step: GuardedStep): void
}

export type StoryCore = ReturnType<typeof createStoryCore>

/** What is known of a chat's stories, and all that changes them on the server. The parts know each other only by this. */
export function createStoryCore(visit: Visit, room: Pick<ConversationRoom, 'conversation'>, options: CoreOptions) {
  const api = pageChatApi
  const talk = createStoryTalk(visit, room)
  /** One command at a time, for all parts of the story room. */
  const work = createOneAtATime()
  const gate = createAcceptanceGate<GuardedStep>(options.onAccepted)

  const focus = createFocusedStory(talk, room.conversation, {
    project: (): CreationProject | null => state.project.value,
    loopStoryId: (): string | null => direction.storyId.value,
    listedStoryId: options.listedStoryId,
    isGenerated: options.writing?.isGenerated,
  })
  /** A second story may begin in a talk: then its direction is being found, and not that of the first. */
  const directedStoryId = computed((): string | null => direction.storyId.value ?? focus.focusedStoryId.value)
  const paths = createDirectionPaths(talk, () => focus.focusedStoryId.value !== null)
  const mayRun = (storyId: string | null, project = state.project.value): boolean =>
    paths.mayRunCommands(storyId, project)
  const mayCommit = ({ storyId, chatId, project }: LoopSubject): boolean =>
    paths.mayCommitLoop(storyId, chatId, project)

  const state = createProjectState(talk, api, {
    paths,
    focus,
    isBegun: (storyId) => direction.loop.value?.phase === 'confirmed' && direction.storyId.value === storyId,
    hasOpenWork: (storyId): boolean =>
      commands.pending.value?.storyId === storyId || (queue.standing() !== null && queue.head()?.storyId === storyId),
    settleBy: (project): (string | undefined)[] => [commands.settleBy(project), queue.settleBy(project)],
    onShown(project) {
      if (paths.isNativeStory(project.storyId)) queue.dropStory(project.storyId)
      options.onShown?.(project)
    },
  })
  const findOwn = createOwnLoop(talk, api, { conversation: room.conversation, focus })
  const direction = createDirectionLoop(talk, api, { findOwn, mayCommit })
  const commands = createCreationCommands(talk, api, { state, focus, work, mayRun })
  const queue = createDiscussionQueue(talk, api, {
    state,
    work,
    gate,
    mayRun,
    checkReceipts: createReceiptCheck(talk, api),
    onDrained: gate.reviewAll,
  })

  return { api, talk, work, gate, focus, directedStoryId, paths, mayRun, mayCommit, state, direction, commands, queue }
}
