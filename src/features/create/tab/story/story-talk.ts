import type { WriteLease } from '../../chat/conversation/conversation-types'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'

export type StoryTalk = ReturnType<typeof createStoryTalk>
export type Lease = Pick<WriteLease, 'isCurrent'>

/** In whose chat a story is being told, and whether a late answer still concerns it. */
export function createStoryTalk(visit: Visit, { conversation }: Pick<ConversationRoom, 'conversation'>) {
  const { captureVisit } = visit
  return {
    /** Empty while the server hasn't said whose chat it is. */
    ownerId: (): string => conversation.principalUserId.value,
    chatId: (): string | null => conversation.currentChatId.value,
    /** Whether a chat is the open one, or one that this talk has come through. */
    isInTalk: conversation.isInTalk,
    isActive: (): boolean => visit.activity.active,
    /** The page came back by itself, and begins nothing. */
    isOnlyReading: (): boolean => visit.activity.readOnlyReconnect,
    captureVisit,
    /** Lets go of an input's lease also when the page turns to something else. */
    bindToVisit(lease: Lease): Lease {
      const isSameVisit = captureVisit()
      return { isCurrent: () => lease.isCurrent() && isSameVisit() }
    },
  }
}
