import { getAccountState } from '@/features/account/account-state'
import type { ContractContext } from '../../chat/writing/proposal-preparer'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { StoryRoom } from '../story/story-room'
import type { Visit } from '../visit/visit'

/** What the writing asks of the story in the making. */
export type WritingStory = Pick<
  StoryRoom,
  | 'project'
  | 'isBusy'
  | 'hasOpenCommand'
  | 'focusedStoryId'
  | 'turnTo'
  | 'isNativeStory'
  | 'refresh'
  | 'act'
  | 'guard'
  | 'readAgain'
>

export type WritingScope = ReturnType<typeof createWritingScope>

/** For whom, in which chat and for which story something is done, and whether a late answer still concerns them. */
export function createWritingScope(
  visit: Visit,
  { conversation }: Pick<ConversationRoom, 'conversation'>,
  { focusedStoryId }: Pick<WritingStory, 'focusedStoryId'>,
) {
  const ownerId = (): string => conversation.principalUserId.value.trim()
  const chatId = (): string => conversation.currentChatId.value ?? ''
  const context = (): ContractContext => ({
    pageActive: visit.activity.active,
    pageEpoch: visit.activity.epoch,
    accountGeneration: getAccountState().getSessionGeneration(),
    ownerId: ownerId(),
    sessionId: chatId(),
    storyId: focusedStoryId.value ?? '',
  })
  const isSame = (asked: ContractContext): boolean =>
    asked.pageActive && JSON.stringify(asked) === JSON.stringify(context())

  return {
    ownerId,
    chatId,
    /** A story stays with its talk, also when the talk goes on in another chat. */
    isInTalk: conversation.isInTalk,
    storyId: (): string => focusedStoryId.value ?? '',
    isActive: (): boolean => visit.activity.active,
    /** Whether the page may ask how a writing gets along. */
    isFollowing: (): boolean => visit.activity.active && visit.isSignedIn.value,
    context,
    isSame,
    /**
     * Call it before waiting for anything. The result tells whether the page still shows the same chat to the same person,
     * and, where a story is named, whether that one is still in focus.
     */
    capture(storyId?: string): () => boolean {
      const isSameVisit = visit.captureVisit()
      const place = (): string => JSON.stringify([ownerId(), chatId()])
      const before = place()
      return () => isSameVisit() && place() === before && (storyId === undefined || focusedStoryId.value === storyId)
    },
  }
}
