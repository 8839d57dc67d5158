import type { CreationChatApi } from '../../chat/api/creation-chat-api'
import type { CreateChatConversation } from '../../chat/conversation/conversation-types'
import { loopStoryId, type CreationLoop } from '../../chat/loop/creation-loop'
import { readLoop, readLoopById, type LoopRead } from '../../chat/loop/submit-loop-answer'
import { noteLoopChat, readLoopChats } from '../../chat/writing/owner-notes'
import { decodeChatHistoryPage } from '../chats/chat-history-page'
import type { FocusedStory } from './focused-story'
import type { StoryTalk } from './story-talk'

type LoopApi = Pick<CreationChatApi, 'fetchLoop' | 'fetchLoopById' | 'listChats'>
type Conversation = Pick<CreateChatConversation, 'refreshDeliveries'>

/**
 * Finds the direction that this very talk has brought. The server gives the newest one of a person, and names no chat. If nobody
 * tells whose its story is, it is this talk's when the phone has noted so, when it came after a message here, or when this talk is
 * the newest.
 */
export function createOwnLoop(
  talk: StoryTalk,
  api: LoopApi,
  { conversation, focus }: { conversation: Conversation; focus: FocusedStory },
) {
  /** Directions of other talks, which were there before anything was said here. */
  const others = new Set<string>()

  /** What has just been said may have begun the story, and a chat whose focus couldn't be read may be about it. */
  async function isToldHere(storyId: string, isAfterTurn: boolean): Promise<boolean | undefined> {
    const mayBeNews = isAfterTurn || focus.toldStoryId.value === undefined
    if (!focus.isOfTalk(storyId) && mayBeNews) await conversation.refreshDeliveries()
    return focus.isOfTalk(storyId)
  }

  /** The server tells of the talk that somebody is in, and lists that one first. */
  async function isNewestTalk(): Promise<boolean> {
    const [newest] = decodeChatHistoryPage(await api.listChats?.({ limit: 1 }), null).items
    return talk.isInTalk(newest?.chatId)
  }

  async function isOwn(loop: CreationLoop, isAfterTurn: boolean): Promise<boolean> {
    const storyId = loopStoryId(loop)
    const isTold = storyId ? await isToldHere(storyId, isAfterTurn) : undefined
    if (isTold !== undefined) return isTold
    const chatId = readLoopChats(talk.ownerId()).get(loop.id)
    if (chatId) return talk.isInTalk(chatId)
    if (isAfterTurn ? !others.has(loop.id) : await isNewestTalk()) return true
    others.add(loop.id)
    return false
  }

  /** Another talk may have a newer direction. This one's is read by the id that the phone has noted. */
  async function readNoted(): Promise<LoopRead> {
    const own = [...readLoopChats(talk.ownerId())].filter(([, chatId]) => talk.isInTalk(chatId)).at(-1)
    const read: LoopRead = own ? await readLoopById(api, own[0]) : { status: 'absent' }
    return read.status !== 'found' || (await isOwn(read.loop, false)) ? read : { status: 'absent' }
  }

  return async function find(isAfterTurn: boolean, isSameVisit: () => boolean): Promise<LoopRead> {
    const newest = await readLoop(() => api.fetchLoop('story_direction'))
    if (newest.status === 'unknown') return newest
    const isFound = newest.status === 'found' && (await isOwn(newest.loop, isAfterTurn).catch(() => false))
    if (!isFound) return readNoted()
    const chatId = talk.chatId()
    // Once somebody has left, the newest direction may have come of another talk.
    if (chatId && isSameVisit()) noteLoopChat(talk.ownerId(), newest.loop.id, chatId)
    return newest
  }
}
