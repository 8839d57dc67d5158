import { computed, shallowRef } from 'vue'
import type { CreateChatConversation } from '../../chat/conversation/conversation-types'
import { clearCreationStory, readCreationStory, saveCreationStory } from '../../chat/writing/owner-notes'
import type { CreationProject } from '../../project/creation-project'
import type { StoryTalk } from './story-talk'

interface StorySources {
  /** What is known of the story that was read last. */
  project(): CreationProject | null
  /** The story whose direction this talk has brought. */
  loopStoryId(): string | null
  /** The active story of those that the server lists, or the newest one in the chat. */
  listedStoryId?(): string | null
  isGenerated?(storyId: string): boolean
}

/** Which story a chat is about, as the server has told. */
interface ToldFocus {
  chatId: string
  /** Null: none. */
  storyId: string | null
}

export type FocusedStory = ReturnType<typeof createFocusedStory>

/**
 * The story that is open in the chat. All that the chat shows, sends or confirms asks here: most of the server's answers are about
 * a person's stories, not about the open chat's.
 */
export function createFocusedStory(
  talk: Pick<StoryTalk, 'ownerId' | 'captureVisit' | 'isInTalk'>,
  conversation: Pick<CreateChatConversation, 'creationDeliveryRestore'>,
  sources: StorySources,
) {
  /** Chosen by its teller, against what the server says. */
  const chosen = shallowRef<string | null>(null)

  /** A read that fails says nothing new. */
  const told = computed<ToldFocus | null>((before) => {
    const { chatId, status, focusStoryId } = conversation.creationDeliveryRestore.value ?? {}
    const isKnown = (status === 'found' || status === 'absent') && focusStoryId !== undefined
    if (isKnown && chatId) return { chatId, storyId: focusStoryId }
    return before && talk.isInTalk(before.chatId) ? before : null
  })
  const restoredStoryId = computed(() => told.value?.storyId)

  /** A story that was begun in this talk belongs to it, also when the talk has moved on to another chat. */
  const projectStoryId = computed(() => {
    const project = sources.project()
    return project && talk.isInTalk(project.sessionId) ? project.storyId : null
  })
  const namedStoryId = computed(() => chosen.value ?? restoredStoryId.value ?? projectStoryId.value)
  const focusedStoryId = computed(() => namedStoryId.value ?? sources.loopStoryId())

  return {
    focusedStoryId,
    /** Without the story of a direction, which may still be another talk's. */
    namedStoryId,
    /** Nothing while the server hasn't said which story the chat is about; null when it is about none. */
    restoredStoryId,
    /** The last story that its teller has worked on. Only its project tells whether that was in this talk. */
    lastStoryId(): string | null {
      const noted = readCreationStory(talk.ownerId())
      return noted && !sources.isGenerated?.(noted) ? noted : (sources.listedStoryId?.() ?? null)
    },
    choose: (storyId: string | null): void => void (chosen.value = storyId),
    remember: (storyId: string): void => saveCreationStory(talk.ownerId(), storyId),
    forgetNote: (storyId: string): void => clearCreationStory(talk.ownerId(), storyId),
    /** What a command of a story waits under: it is still the same visit, and still this story. */
    captureStory(storyId: string): () => boolean {
      const isSameVisit = talk.captureVisit()
      return () => isSameVisit() && focusedStoryId.value === storyId
    },
  }
}
