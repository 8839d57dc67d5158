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
  /** Null: none, or the server doesn't say. */
  storyId: string | null
}

/** An id alone can't say where a story belongs. */
export interface PlacedStory {
  storyId: string
  /** The chat in which it was begun. */
  chatId: string | null
}

export type FocusedStory = ReturnType<typeof createFocusedStory>

/**
 * The story that is open in this talk. All that the chat shows, sends or confirms asks here: most of the server's answers are about
 * a person's stories, not about the open chat's. A story of another talk is never open in this one.
 */
export function createFocusedStory(
  talk: Pick<StoryTalk, 'ownerId' | 'captureVisit' | 'isInTalk'>,
  conversation: Pick<CreateChatConversation, 'creationDeliveryRestore'>,
  sources: StorySources,
) {
  /** Its teller has turned to it, against what the server says. */
  const turned = shallowRef<PlacedStory | null>(null)

  /** A read that fails says nothing new. */
  const told = computed<ToldFocus | null>((before) => {
    const { chatId, status, focusStoryId } = conversation.creationDeliveryRestore.value ?? {}
    const isKnown = (status === 'found' || status === 'absent') && focusStoryId !== undefined
    if (isKnown && chatId) return { chatId, storyId: focusStoryId }
    return before && talk.isInTalk(before.chatId) ? before : null
  })
  const toldStoryId = computed(() => told.value?.storyId)

  /** A story that was begun in this talk belongs to it, also when the talk has moved on to another chat. */
  const ownStoryId = (story: PlacedStory | null): string | null =>
    story && talk.isInTalk(story.chatId) ? story.storyId : null
  const turnedStoryId = computed(() => ownStoryId(turned.value))
  const projectStoryId = computed(() => {
    const project = sources.project()
    return project && ownStoryId({ storyId: project.storyId, chatId: project.sessionId })
  })
  const focusedStoryId = computed(
    () => turnedStoryId.value ?? toldStoryId.value ?? projectStoryId.value ?? sources.loopStoryId(),
  )

  return {
    focusedStoryId,
    /** Nothing while the server hasn't said which story the chat is about; null when it names none. */
    toldStoryId,
    /**
     * Whether a story is this talk's. Undefined: nobody tells, which is no "no". A second story may begin in a talk, so one that was
     * read here says nothing against another.
     */
    isOfTalk(storyId: string): boolean | undefined {
      if ([turnedStoryId.value, projectStoryId.value, toldStoryId.value].includes(storyId)) return true
      return toldStoryId.value ? false : undefined
    },
    /** The last story that its teller has worked on. Only its project tells whether that was in this talk. */
    lastStoryId(): string | null {
      const noted = readCreationStory(talk.ownerId())
      return noted && !sources.isGenerated?.(noted) ? noted : (sources.listedStoryId?.() ?? null)
    },
    /** Its teller turns to another story of this talk; null follows the server again. In another talk it has no effect. */
    turnTo: (story: PlacedStory | null): void => void (turned.value = ownStoryId(story) ? story : null),
    remember: (storyId: string): void => saveCreationStory(talk.ownerId(), storyId),
    forgetNote: (storyId: string): void => clearCreationStory(talk.ownerId(), storyId),
    /** What a command of a story waits under: it is still the same visit, and still this story. */
    captureStory(storyId: string): () => boolean {
      const isSameVisit = talk.captureVisit()
      return () => isSameVisit() && focusedStoryId.value === storyId
    },
  }
}
