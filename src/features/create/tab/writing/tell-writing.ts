import type { Ref } from 'vue'
import type { ConversationListeners } from '../conversation/conversation-room'
import type { StoryRoomOptions } from '../story/story-room'
import type { WritingRoom } from './writing-room'

/** Lets the conversation tell the writing's room, which is built after it. */
export const tellWriting = (writing: () => Pick<WritingRoom, 'listeners'>): ConversationListeners => ({
  onCreationTask: (task, context) => writing().listeners.onCreationTask(task, context),
})

type StoryQuestions = Pick<StoryRoomOptions, 'writing' | 'outlook' | 'hasContract' | 'onNativeChange'>

/** What the story in the making asks of its writing, whose room is built after its own. */
export function writingForStory(room: Readonly<Ref<WritingRoom | undefined>>): StoryQuestions {
  const isGenerated = (storyId: string): boolean => room.value?.written.isGenerated(storyId) ?? false
  return {
    writing: {
      isGenerated,
      openGenerated: (storyId) => room.value?.written.openGenerated(storyId),
      start: (storyId) => void room.value?.askToWrite(storyId),
    },
    outlook: {
      isGenerated,
      isBeingWritten: (storyId) => room.value?.written.isBeingWritten(storyId) ?? false,
      readinessHint: () => room.value?.contract.hint.value ?? null,
    },
    hasContract: () => room.value?.contract.isActive.value ?? false,
    onNativeChange: () => void room.value?.contract.ask(),
  }
}
