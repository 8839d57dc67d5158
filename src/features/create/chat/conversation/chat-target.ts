import type { ChatRecord } from '../api/chat-records'
import type { EnsureChatRequest } from '../api/creation-chat-api'
import { decodeCreationTask } from '../history/creation-task'
import { openMessages } from '../ledger/message-ledger'
import { storeChatPointer, type ChatPointer } from '../records/chat-pointer'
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

/** The last chat of a talk, with those that it has come through. */
export interface TalkEnd extends ChatRecord {
  earlier?: readonly string[]
}

export type ChatTarget = ReturnType<typeof createChatTarget>

/** Knows which chat the window shows, and finds the one in which the conversation goes on. */
export function createChatTarget(
  core: ConversationCore,
  applyCreationTask: (record: ChatRecord, chatId: string) => void,
) {
  const { state, options } = core
  const { delivery, windowScope } = options

  const readTarget = (owner = state.owner): ChatWindowTarget | null => windowScope?.read(owner) ?? null

  function writeTarget(owner: string, target: ChatWindowTarget): void {
    windowScope?.write(owner, target)
  }

  /** Only a chat that somebody has chosen holds the window. */
  function pin(target: ChatWindowTarget | null): void {
    state.pinnedChatId = target?.kind === 'chat' && !target.defaultEntry ? target.chatId : null
  }

  /** Makes the chat the one that this window, and the next start of the app, come back to. */
  function commitPointer(pointer: ChatPointer, stored: ChatWindowTarget | null = readTarget()): void {
    state.pointer = pointer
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

  /** Whether a turn that was written before its chat was there was meant for what this window shows. */
  function belongsToWindow(turn: PendingTurn, pointer = state.pointer, owner = state.owner): boolean {
    if (!windowScope) return true
    return turn.windowId === windowScope.windowId && isMeantFor(turn, readTarget(owner), pointer)
  }

  async function fetchChat(chatId: string): Promise<ChatRecord> {
    const chat = await delivery.fetchChat(chatId)
    if (chat.chatId !== chatId) throw new Error('creation_chat_identity_conflict')
    return chat
  }

  async function ensureChat(target: ChatWindowTarget | null, search: ChatSearch): Promise<TalkEnd> {
    if (target?.kind === 'new') {
      saveCreationIntent(state.owner, target.conversationId)
      const chat = await delivery.ensureChat({ operation: 'new', conversationId: target.conversationId })
      if (chat.conversationId !== target.conversationId) throw new Error('creation_chat_identity_conflict')
      return chat
    }
    if (!target) return delivery.ensureChat(defaultRequest())
    const found = target.defaultEntry ? await findDefaultChat(target.chatId, search) : { chatId: target.chatId }
    if (found === null) return delivery.ensureChat(defaultRequest())
    const { chatId, earlier } = found
    try {
      const chat = await delivery.ensureChat({ operation: 'resume', chatId })
      if (chat.chatId !== chatId) throw new Error('creation_chat_identity_conflict')
      return { ...chat, earlier }
    } catch (error) {
      if (!target.isFromAddress || !isChatMissing(error) || !search.isCurrent()) throw error
      // Whoever used this window before had it open.
      pin(null)
      return delivery.ensureChat(defaultRequest())
    }
  }

  const defaultRequest = (): EnsureChatRequest => ({
    ...(windowScope && { operation: 'default' }),
    conversationId: null,
  })

  /** Null when the chat is gone. Nobody had chosen it, so the window may open another one. */
  async function findDefaultChat(
    chatId: string,
    search: ChatSearch,
  ): Promise<Pick<TalkEnd, 'chatId' | 'earlier'> | null> {
    try {
      const chat = await followForegroundChain(await fetchChat(chatId), search)
      if (!search.isCurrent()) throw new Error('chat_scope_changed')
      search.onFound?.(chat)
      return chat
    } catch (error) {
      if (isChatMissing(error)) return null
      throw error
    }
  }

  /** A chat whose story is being written has moved on to another one. Gives the last of them, named by its root. */
  async function followForegroundChain(start: TalkEnd, { isCurrent, cache }: ChatSearch): Promise<TalkEnd> {
    const visited = new Set<string>()
    cache?.set(start.chatId, start)
    let chat: ChatRecord = start
    let root = start.rootChatId
    while (isCurrent()) {
      const isTaskHere = decodeCreationTask(chat.creationTask)?.publicChatId === chat.chatId
      if (isTaskHere && state.pinnedChatId === chat.chatId) state.pinnedChatId = null
      applyCreationTask(chat, chat.chatId)
      if (!chat.foregroundChat) break
      if (visited.has(chat.chatId)) throw new Error('creation_chat_foreground_cycle')
      visited.add(chat.chatId)
      const next = await fetchChat(chat.foregroundChat.chatId)
      if (state.pinnedChatId === chat.chatId && next.rootChatId !== (root ?? chat.chatId)) break
      if (isTaskHere || next.rootChatId) root ??= next.rootChatId ?? chat.chatId
      cache?.set(next.chatId, next)
      chat = next
    }
    if (isCurrent() && state.pinnedChatId !== null && root === state.pinnedChatId) state.pinnedChatId = chat.chatId
    const earlier = [...(start.earlier ?? []), ...visited].filter((chatId) => chatId !== chat.chatId)
    return { ...chat, ...(root && { rootChatId: root }), earlier }
  }

  /** Somebody writes: now there has to be a chat. */
  async function ensureOpenChat(isCurrent: () => boolean): Promise<ChatPointer> {
    if (state.pointer) return state.pointer
    const isSameOwner = core.capture('owner')
    const target = readTarget()
    pin(target)
    const chat = await followForegroundChain(await ensureChat(target, { isCurrent }), { isCurrent })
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
    pin,
    commitPointer,
    belongsToWindow,
    /** What this phone has of a chat, also what was written before there was one. */
    messagesOf: (owner: string, chatId: string, pointer: ChatPointer | null): PendingTurn[] =>
      openMessages(owner).filter((turn) =>
        turn.chatId === null ? belongsToWindow(turn, pointer, owner) : turn.chatId === chatId,
      ),
    fetchChat,
    ensureChat,
    followForegroundChain,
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

function isMeantFor(
  { inputTarget }: PendingTurn,
  target: ChatWindowTarget | null,
  pointer: ChatPointer | null,
): boolean {
  // Written before the window had any chat: it goes to the one that the window opens by itself.
  if (!inputTarget) return !target || target.defaultEntry === true
  if (!target) return false
  if (inputTarget.kind === 'chat') {
    const isShown = target.kind === 'chat' && target.chatId === inputTarget.chatId
    return isShown && (!pointer || (pointer.rootChatId ?? pointer.chatId) === target.chatId)
  }
  if (target.kind === 'new') {
    const isShown = target.conversationId === inputTarget.conversationId
    return isShown && (!pointer || pointer.conversationId === target.conversationId)
  }
  return pointer?.chatId === target.chatId && pointer.conversationId === inputTarget.conversationId
}

export const pointerTo = (chat: TalkEnd, lastSeq = chat.lastSeq): ChatPointer => ({
  ...(chat.rootChatId && { rootChatId: chat.rootChatId }),
  ...(chat.earlier?.length && { earlier: chat.earlier }),
  chatId: chat.chatId,
  conversationId: chat.conversationId,
  lastSeq,
  updatedAt: Date.now(),
})
