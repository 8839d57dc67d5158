import type { ChatRecord } from '../api/chat-records'
import { readChatPointer, removeChatPointer } from '../records/chat-pointer'
import type { ChatWindowTarget } from '../records/chat-window-target'
import { openMessages } from '../ledger/message-ledger'
import { standingOf } from '../ledger/standing'
import type { PendingTurn } from '../records/pending-turns'
import { isChatMissing } from './chat-errors'
import type { ChatSearch, ChatTarget, TalkEnd } from './chat-target'
import type { ChatHistory } from './history'
import type { MessageRecovery } from './message-recovery'
import type { ConversationCore } from './state'

interface FindParts {
  target: ChatTarget
  history: ChatHistory
  recovery: MessageRecovery
}

/** The chat that a restore opens; `isNew` when nobody has been in it yet. */
export interface FoundChat {
  chat: TalkEnd
  isNew: boolean
}

/**
 * Decides which chat a restore opens: the last one of the talk that the window names, or that
 * was open last, the one with an unfinished turn, or the one that the server offers. Null when the last one is gone.
 */
export function createChatSearch(core: ConversationCore, { target, history, recovery }: FindParts) {
  const { state, options } = core
  const unfinished = (): PendingTurn[] => openMessages(state.owner).filter((turn) => standingOf(turn) !== 'unsent')

  async function openKnown(chatId: string, search: ChatSearch): Promise<TalkEnd> {
    const chat = await target.followTalk(await target.fetchChat(chatId), search)
    search.onFound?.(chat)
    return chat
  }

  /** The server may know better which chat a conversation has, as long as nothing was said in it. */
  async function confirm(chat: TalkEnd, hasConversation: boolean, search: ChatSearch): Promise<TalkEnd> {
    const confirmed = await options.delivery.ensureChat({ conversationId: chat.conversationId })
    if (confirmed.chatId === chat.chatId) return target.followTalk(mergeChats(chat, confirmed), search)
    const mayBeEmpty = !hasConversation && chat.activePreset === 'story-interview' && !chat.historyPrefix
    if (!mayBeEmpty || unfinished().some(({ chatId }) => chatId === chat.chatId)) return chat
    const page = await history.readLatest(chat.chatId)
    return page.items.length === 0 && !page.hasOlder ? target.followTalk(confirmed, search) : chat
  }

  async function openLast(search: ChatSearch): Promise<TalkEnd | null | undefined> {
    const pointer = readChatPointer(state.owner)
    const chatId = pointer?.rootChatId ?? pointer?.chatId ?? unfinished()[0]?.chatId
    if (!chatId) return undefined
    try {
      const chat = await openKnown(chatId, search)
      return await confirm(chat, Boolean(pointer?.conversationId), search)
    } catch (error) {
      if (!search.isCurrent() || !isChatMissing(error)) throw error
      recovery.forgetChat(chatId)
      removeChatPointer(state.owner)
      return null
    }
  }

  return async function findChat(shown: ChatWindowTarget | null, search: ChatSearch): Promise<FoundChat | null> {
    const last = shown ? undefined : await openLast(search)
    if (last === null) return null
    if (last) return { chat: last, isNew: false }
    const ensured = await target.ensureChat(shown, search)
    return { chat: await target.followTalk(ensured, search), isNew: shown?.kind !== 'chat' }
  }
}

function mergeChats(chat: TalkEnd, confirmed: ChatRecord): TalkEnd {
  const { historyPrefix, historyPrefixError } = confirmed
  const saysPrefix = historyPrefix !== undefined || historyPrefixError !== undefined
  return {
    ...chat,
    ...confirmed,
    conversationId: confirmed.conversationId ?? chat.conversationId,
    lastSeq: Math.max(chat.lastSeq, confirmed.lastSeq),
    ...(!saysPrefix && { historyPrefix: chat.historyPrefix, historyPrefixError: chat.historyPrefixError }),
  }
}
