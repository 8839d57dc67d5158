/*
 * Puts the rooms of the create tab together without mounting a component. One visit is shared by
 * the conversation, the typed turns, the story and the writing, and these reach each other through
 * functions, because each is made while some of the others don't exist yet. `arrive` comes first,
 * `comeBack` rests the rooms and arrives again, and `close` ends the visit and all effects.
 */
import { effectScope } from 'vue'
import { createConversationRoom, type ConversationRoom } from '@/features/create/tab/conversation/conversation-room'
import { createStoryRoom, type StoryRoom } from '@/features/create/tab/story/story-room'
import { tellStory } from '@/features/create/tab/story/tell-story'
import { createButtonWords } from '@/features/create/tab/turns/button-words'
import { createTextTurns, type TextTurns } from '@/features/create/tab/turns/text-turns'
import { createVisit } from '@/features/create/tab/visit/visit'
import { tellWriting } from '@/features/create/tab/writing/tell-writing'
import { createWritingRoom, type WritingRoom } from '@/features/create/tab/writing/writing-room'

export type TellingPage = ReturnType<typeof createTellingPage>

/** The create tab as far as somebody tells a story there by typing and by its buttons. */
export function createTellingPage(userId: string) {
  // Collects the effects that the rooms create, so that `close` can stop them together.
  const scope = effectScope()
  const rooms = scope.run(() => {
    const visit = createVisit()
    const room: ConversationRoom = createConversationRoom(visit, {
      listeners: { ...tellStory(() => story), ...tellWriting(() => writing) },
      async onRestored(isLive) {
        // Writing resumes before the story is restored. `isLive` is asked after that wait, so a
        // restore that has lapsed meanwhile leaves the story alone.
        await writing.resume()
        if (isLive()) await story.restore(isLive)
      },
    })
    const turns: TextTurns = createTextTurns(visit, room, {
      prepare: async (turn) => story.subjects.subjectOf(turn),
      onEnd: (turn, isSent) => story.subjects.noteEnd(turn, isSent),
    })
    const { composer } = turns
    const story: StoryRoom = createStoryRoom(visit, room, {
      input: {
        // The story works on the same draft as the typed turns, so clearing it here empties what
        // `turns` would send.
        draft: () => composer.draft.value,
        clearDraft: () => composer.replaceDraft(''),
        sendDraft: () => turns.send(composer.draft.value),
      },
      beginTalk: () => undefined,
    })
    const writing: WritingRoom = createWritingRoom(visit, room, {
      story,
      isSendingHeld: () => turns.sendLocked.value,
      openChat: switchChat,
      words: createButtonWords(visit, room, turns),
    })
    visit.userId.value = userId
    return { visit, room, turns, story, writing }
  })!
  const { visit, room, turns, story, writing } = rooms

  async function arrive(): Promise<void> {
    visit.activity.show()
    writing.begin()
    // A restore that fails doesn't fail the arrival; the page stays open with what it has.
    await room.restore().catch(() => undefined)
  }

  /** Without a chat: begins a new one. */
  async function switchChat(chatId?: string): Promise<void> {
    // Only a named chat can be the one already open. Without an id this goes on, even from a chat
    // that is new itself.
    if (chatId && chatId === room.conversation.publicChatId.value) return
    // The rooms let go of the old chat before the conversation moves on, so that nothing of it is
    // carried into the next one.
    turns.forgetSends()
    visit.leaveChat()
    story.forget()
    writing.leaveChat()
    await room.switchChat(chatId)
  }

  return {
    ...rooms,
    arrive,
    switchChat,
    /** Its teller comes back from another page. */
    async comeBack(): Promise<void> {
      visit.activity.hide()
      for (const part of [room, story, writing]) part.rest()
      await arrive()
    },
    /** What is left open would go on sending, and the next page would be blamed for it. */
    close(): void {
      visit.activity.unload()
      scope.stop()
    },
  }
}
