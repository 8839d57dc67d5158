import type { ChatRecord } from '../api/chat-records'
import type { EnsureChatRequest } from '../api/creation-chat-api'
import { openMessages } from '../ledger/message-ledger'
import { isTextShown, type WindowPlace } from '../ledger/text-place'
import { chatsOfTalk, storeChatPointer, type ChatPointer } from '../records/chat-pointer'
import type { ChatWindowTarget } from '../records/chat-window-target'
import { saveCreationIntent } from '../records/creation-intent'
import type { PendingTurn } from '../records/pending-turns'
import { isChatMissing } from './chat-errors'
import { applyChatState } from './chat-state'
import type { ConversationCore } from './state'

/** The chats that an operation has read already. */
export type ChatCache = Map<string, ChatRecord>

/** A search for the chat to open. */
export interface ChatSearch {
  isCurrent(): boolean
  cache?: ChatCache
  /** Called as soon as it is likely which one it is, so that its messages can be on their way. */
  onFound?(chat: ChatRecord): void
}

type Talk = NonNullable<Parameters<typeof chatsOfTalk>[0]>

/** The last chat of a talk, with those that it has come through. */
export interface TalkEnd extends ChatRecord {
  earlier?: readonly string[]
}

export type ChatTarget = ReturnType<typeof createChatTarget>

interface TargetParts {
  applyCreationTask(record: ChatRecord, chatId: string): void
  /** The window has got its chat: what has waited for it there goes into it. */
  bindWaiting(place: WindowPlace, pointer: ChatPointer): void
  /** A chat is gone: what wasn't sent in it waits for another one. */
  freeTexts(chatId: string): void
}

/** Knows which chat the window shows, and finds the one in which the conversation goes on. */
export function createChatTarget(core: ConversationCore, parts: TargetParts) {
  const { applyCreationTask, bindWaiting, freeTexts } = parts
  const { state, options } = core
  const { delivery, windowScope } = options

  const readTarget = (owner = state.owner): ChatWindowTarget | null => windowScope?.read(owner) ?? null

  function writeTarget(owner: string, target: ChatWindowTarget): void {
    windowScope?.write(owner, target)
  }

  /** What the window shows, with the talk that it is in, or is about to open. */
  function placeIn(talk: Talk | null, shown = readTarget()): WindowPlace {
    const named = shown?.kind === 'chat' ? [shown.chatId] : []
    return {
      windowId: windowScope?.windowId,
      chosen: shown?.kind === 'chat' && shown.defaultEntry ? null : (shown?.kind ?? null),
      chats: talk ? chatsOfTalk(talk) : named,
    }
  }

  /** Makes the chat the one that this window, and the next start of the app, come back to. */
  function commitPointer(pointer: ChatPointer, stored: ChatWindowTarget | null = readTarget()): void {
    const place = placeIn(pointer, stored)
    state.pointer = pointer
    bindWaiting(place, pointer)
    if (windowScope) {
      const chatId = pointer.rootChatId ?? pointer.chatId
      const isChosen = stored && !stored.defaultEntry && (stored.kind === 'new' || stored.chatId === chatId)
      writeTarget(state.owner, {
        kind: 'chat',
        chatId,
        ...(!isChosen && { defaultEntry: true }),
        ...(stored?.previousChatId && { previousChatId: stored.previousChatId }),
      })
    }
    storeChatPointer(state.owner, pointer)
  }

  /** What the window shows, for a message that has no chat yet. */
  function inputTarget(): PendingTurn['inputTarget'] {
    const shown = readTarget()
    if (!shown) return undefined
    const { kind } = shown
    return kind === 'chat' ? { kind, chatId: shown.chatId } : { kind, conversationId: shown.conversationId }
  }

  /** Nothing more can be said in a chat that is gone. */
  async function askFor(chatId: string, ask: () => Promise<ChatRecord>): Promise<ChatRecord> {
    try {
      const chat = await ask()
      if (chat.chatId !== chatId) throw new Error('creation_chat_identity_conflict')
      return chat
    } catch (error) {
      if (isChatMissing(error)) freeTexts(chatId)
      throw error
    }
  }
  const fetchChat = (chatId: string): Promise<ChatRecord> => askFor(chatId, () => delivery.fetchChat(chatId))

  async function ensureChat(target: ChatWindowTarget | null, search: ChatSearch): Promise<TalkEnd> {
    if (target?.kind === 'new') {
      saveCreationIntent(state.owner, target.conversationId)
      const chat = await delivery.ensureChat({ operation: 'new', conversationId: target.conversationId })
      if (chat.conversationId !== target.conversationId) throw new Error('creation_chat_identity_conflict')
      return chat
    }
    if (!target) return delivery.ensureChat(defaultRequest())
    const found: Partial<TalkEnd> | null = target.defaultEntry ? await findDefaultChat(target.chatId, search) : {}
    if (found === null) return delivery.ensureChat(defaultRequest())
    const { chatId = target.chatId } = found
    try {
      const chat = await askFor(chatId, () => delivery.ensureChat({ operation: 'resume', chatId }))
      return {
        ...chat,
        rootChatId: chat.rootChatId ?? found.rootChatId,
        conversationId: chat.conversationId ?? found.conversationId ?? null,
        earlier: found.earlier,
      }
    } catch (error) {
      if (!target.isFromAddress || !isChatMissing(error) || !search.isCurrent()) throw error
      // The address may still name the chat of somebody who used this window before.
      return delivery.ensureChat(defaultRequest())
    }
  }

  const defaultRequest = (): EnsureChatRequest => ({
    ...(windowScope && { operation: 'default' }),
    conversationId: null,
  })

  /** Null when the chat is gone. Nobody had chosen it, so the window may open another one. */
  async function findDefaultChat(chatId: string, search: ChatSearch): Promise<TalkEnd | null> {
    try {
      const chat = await followTalk(await fetchChat(chatId), search)
      if (!search.isCurrent()) throw new Error('chat_scope_changed')
      search.onFound?.(chat)
      return chat
    } catch (error) {
      if (isChatMissing(error)) return null
      throw error
    }
  }

  /** Follows a talk from one of its chats to the one in which it goes on. Gives that one, named by the first. */
  async function followTalk(start: TalkEnd, { isCurrent, cache }: ChatSearch): Promise<TalkEnd> {
    const passed = new Set(start.earlier)
    let chat: ChatRecord = start
    let root = start.rootChatId
    cache?.set(chat.chatId, chat)
    while (isCurrent()) {
      applyCreationTask(chat, chat.chatId)
      if (!chat.foregroundChat) break
      if (passed.has(chat.chatId)) throw new Error('creation_chat_foreground_cycle')
      passed.add(chat.chatId)
      const next = await fetchChat(chat.foregroundChat.chatId)
      root ??= next.rootChatId ?? chat.chatId
      cache?.set(next.chatId, next)
      chat = next
    }
    passed.delete(chat.chatId)
    // A chat that goes on with a talk was begun by the server, and has no name from this phone.
    const conversationId = chat.conversationId ?? start.conversationId
    return { ...chat, ...(root && { rootChatId: root }), conversationId, earlier: [...passed] }
  }

  /** Somebody writes: now there has to be a chat. */
  async function ensureOpenChat(isCurrent: () => boolean): Promise<ChatPointer> {
    if (state.pointer) return state.pointer
    const isSameOwner = core.capture('owner')
    const target = readTarget()
    const chat = await followTalk(await ensureChat(target, { isCurrent }), { isCurrent })
    if (!isCurrent() || !isSameOwner()) throw new Error('chat_scope_changed')
    const pointer = pointerTo(chat)
    commitPointer(pointer, target)
    if (!target) resolveDefaultDraft()
    applyChatState(state, chat)
    applyCreationTask(chat, chat.chatId)
    return pointer
  }

  /** Tells the composer that what was written before there was a chat belongs to this one. */
  function resolveDefaultDraft(): void {
    const chatId = core.chatId()
    if (!windowScope || !chatId) return
    state.defaultDraftResolution = { ownerId: state.owner, key: core.defaultDraftKey, chatId }
  }

  return {
    leaveTalk: (): void => void (state.pointer = null),
    readTarget,
    writeTarget,
    inputTarget,
    commitPointer,
    placeIn,
    /** Where the window is now. */
    place: (): WindowPlace => placeIn(state.pointer),
    /** What this phone has of a talk, also what was written before there was one. */
    messagesOf(owner: string, talk: Talk): PendingTurn[] {
      const place = placeIn(talk, readTarget(owner))
      return openMessages(owner).filter((turn) => isTextShown(turn, place))
    },
    fetchChat,
    ensureChat,
    followTalk,
    ensureOpenChat,
    resolveDefaultDraft,
    /** Notes the newest message that is known of the open chat. */
    advancePointer(lastSeq = 0): void {
      if (!state.pointer) return
      state.pointer = { ...state.pointer, lastSeq: Math.max(state.pointer.lastSeq, lastSeq), updatedAt: Date.now() }
      storeChatPointer(state.owner, state.pointer)
    },
  }
}

export const pointerTo = (chat: TalkEnd, lastSeq = chat.lastSeq): ChatPointer => ({
  ...(chat.rootChatId && { rootChatId: chat.rootChatId }),
  ...(chat.earlier?.length && { earlier: chat.earlier }),
  chatId: chat.chatId,
  conversationId: chat.conversationId,
  lastSeq,
  updatedAt: Date.now(),
})
