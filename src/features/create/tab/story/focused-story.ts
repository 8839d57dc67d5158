import { computed, shallowRef } from 'vue'
import type { CreateChatConversation } from '../../chat/conversation/conversation-types'
import { clearCreationStory, readCreationStory, saveCreationStory } from '../../chat/writing/owner-notes'
import type { StoryTalk } from './story-talk'

interface StorySources {
  /** The story of the project that is shown. */
  projectStoryId(): string | null
  /** The story whose direction is being talked about. */
  loopStoryId(): string | null
  /** The story that the server holds for the active one, or the newest one in the chat. */
  listedStoryId?(): string | null
  isGenerated?(storyId: string): boolean
}

export type FocusedStory = ReturnType<typeof createFocusedStory>

/** Which of somebody's stories the chat works on. */
export function createFocusedStory(
  talk: Pick<StoryTalk, 'ownerId' | 'captureVisit'>,
  conversation: Pick<CreateChatConversation, 'creationDeliveryRestore'>,
  sources: StorySources,
) {
  /** Chosen by its teller, against what the server says. */
  const chosen = shallowRef<string | null>(null)
  /** The phone's note can't be watched; its changes can. */
  const noteRevision = shallowRef(0)

  const notedStoryId = computed(() => {
    const noted = noteRevision.value >= 0 ? readCreationStory(talk.ownerId()) : null
    return noted && sources.isGenerated?.(noted) ? null : noted
  })

  /** Nothing while the server hasn't said which story the chat is about; null when it is about none. */
  const restoredStoryId = computed(() => {
    const restored = conversation.creationDeliveryRestore.value
    const isKnown = restored?.status === 'found' || restored?.status === 'absent'
    return isKnown ? restored.focusStoryId : undefined
  })

  const focusedStoryId = computed(() => {
    if (chosen.value) return chosen.value
    if (restoredStoryId.value !== undefined) return restoredStoryId.value ?? notedStoryId.value
    return sources.projectStoryId() ?? sources.listedStoryId?.() ?? sources.loopStoryId()
  })

  function noteChange(): void {
    noteRevision.value += 1
  }

  return {
    focusedStoryId,
    restoredStoryId,
    choose: (storyId: string | null): void => void (chosen.value = storyId),
    remember(storyId: string): void {
      if (notedStoryId.value === storyId) return
      saveCreationStory(talk.ownerId(), storyId)
      noteChange()
    },
    /** Without a story's id, whichever is noted. */
    forgetNote(storyId?: string): void {
      clearCreationStory(talk.ownerId(), storyId)
      noteChange()
    },
    /** What a command of a story waits under: it is still the same visit, and still this story. */
    captureStory(storyId: string): () => boolean {
      const isSameVisit = talk.captureVisit()
      return () => isSameVisit() && focusedStoryId.value === storyId
    },
  }
}
