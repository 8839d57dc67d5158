import type { CreateChatConversation } from '../conversation/conversation-types'

type RestoreStoryCards = CreateChatConversation['restoreStoryCards']
type RestoredCards = Parameters<RestoreStoryCards>

/** What the server tells of somebody's stories, as far as it concerns the cards in the chat. */
interface StoryMetaCards {
  storyCards?: RestoredCards[0]
  storyCardDecision?: RestoredCards[2]
  storyCreateQuota?: RestoredCards[3]
}

interface StoryMetaLoad<Meta extends StoryMetaCards> {
  loadToken: number
  currentLoadToken: number
  meta: Meta
  /** Which cards the chat showed when the load began. */
  projectionToken: number
  restoreStoryCards: RestoreStoryCards
  commit(meta: Meta): void
}

/** Takes over what was loaded, unless a newer load has begun or the chat has got new cards meanwhile. */
export function applyStoryMeta<Meta extends StoryMetaCards>(load: StoryMetaLoad<Meta>): boolean {
  const { loadToken, currentLoadToken, meta, projectionToken, restoreStoryCards, commit } = load
  const { storyCards, storyCardDecision, storyCreateQuota } = meta
  if (loadToken !== currentLoadToken) return false
  if (!restoreStoryCards(storyCards, projectionToken, storyCardDecision, storyCreateQuota)) return false
  commit(meta)
  return true
}
