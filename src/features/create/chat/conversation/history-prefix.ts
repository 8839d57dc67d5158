import { writeLog } from '@/platform/log'
import type { ChatRecord, ChatMessagePage } from '../api/chat-records'
import type { ChatDisplayMessage } from '../messages/display-message'
import type { ChatCache, ChatTarget } from './chat-target'
import type { LoadOlderMode } from './conversation-types'
import { HISTORY_FAILED, isRising, nextOlderCursor, type ChatHistory } from './history'
import { dedupeDeliveryEntries, welcomeRow } from './rows'
import { keepUnchangedRows } from '../messages/row-list'
import type { ConversationCore } from './state'

type PrefixRef = NonNullable<ChatRecord['historyPrefix']>

/** What a chat says of the one that it continues. */
type PrefixSource = Pick<ChatRecord, 'chatId' | 'historyPrefix' | 'historyPrefixError'>

/** Where the next page of an older chat ends. */
interface PrefixCursor extends PrefixRef {
  beforeSeq: number
  chat?: ChatRecord
}

interface PrefixPage {
  chat: ChatRecord
  rows: ChatDisplayMessage[]
  next: PrefixCursor | null
}

/** The way back from the open chat, one chat after the other. */
interface PrefixWalk {
  readonly key: string | null
  readonly visited: Set<string>
  /** Those of which something was read, and that lead on to a still older one. */
  readonly links: Map<string, ChatRecord>
  cursor: PrefixCursor | null
  /** Its way back is broken; it is asked again with the next pull. */
  brokenChatId: string | null
  hasRows: boolean
  /** Read ahead, and not shown yet. */
  prefetched?: PrefixPage | null
}

/** For some minutes. Then the next message or visit looks. */
const LOOK_AGAIN_MS = [1000, 3000, 10_000, 30_000, 60_000, 60_000]

const AMBIGUOUS = 'legacy_interview_history_ambiguous'
const LOGGED_REASONS = [
  'creation_chat_prefix_cycle',
  'creation_chat_prefix_invalid',
  'creation_chat_prefix_page_invalid',
  'creation_chat_prefix_cursor_invalid',
  AMBIGUOUS,
  'legacy_interview_history_unavailable',
  'creation_chat_identity_conflict',
]

const cursorOf = (ref: PrefixRef | null | undefined): PrefixCursor | null =>
  ref ? { ...ref, beforeSeq: ref.throughSeq + 1 } : null

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : '')
const historyErrorText = (reason: string): string =>
  reason === AMBIGUOUS ? '旧聊天记录暂无法整理，请联系客服。' : HISTORY_FAILED

export type HistoryPrefix = ReturnType<typeof createHistoryPrefix>

/** The chats that the open one continues: read page by page, newest message first, and only to be read. */
export function createHistoryPrefix(core: ConversationCore, history: ChatHistory, target: ChatTarget) {
  const { state, options } = core
  let walk: PrefixWalk = startWalk(null)
  /** Belongs to the chat that is going to be shown. */
  let prepared: PrefixWalk | undefined
  /** As long as an answer of an earlier chat isn't shown. */
  let look: { isHere(): boolean } | undefined
  let lookTimer: ReturnType<typeof setTimeout> | undefined

  const isOpen = (): boolean => state.prefixKey === walk.key && (walk.cursor !== null || walk.brokenChatId !== null)

  const keyOf = ({ chatId, historyPrefix, historyPrefixError }: PrefixSource): string =>
    JSON.stringify([options.historySessionScope?.(), state.owner, chatId, historyPrefix, historyPrefixError])

  async function readPage(own: PrefixWalk): Promise<PrefixPage | null> {
    if (own.brokenChatId) {
      const chat = await target.fetchChat(own.brokenChatId)
      if (chat.historyPrefixError) throw new Error(chat.historyPrefixError)
      own.brokenChatId = null
      own.cursor = cursorOf(chat.historyPrefix)
    }
    const { cursor } = own
    if (!cursor) return null
    const { chatId, throughSeq, beforeSeq } = cursor
    if (!Number.isSafeInteger(throughSeq + 1) || throughSeq < 0) throw new Error('creation_chat_prefix_invalid')
    if (!cursor.chat && own.visited.has(chatId)) throw new Error('creation_chat_prefix_cycle')
    const chat = cursor.chat ?? (await target.fetchChat(chatId))
    if (chat.historyPrefix) own.links.set(chatId, chat)
    const page = await history.readOlder(chatId, beforeSeq)
    if (page.hasOlder === undefined || !isRising(page, beforeSeq)) throw new Error('creation_chat_prefix_page_invalid')
    const next = nextOlderCursor(page, beforeSeq)
    const first = page.items[0]?.seq ?? Infinity
    if (page.hasOlder && (next === null || next > first)) throw new Error('creation_chat_prefix_cursor_invalid')
    const welcome = next === null ? history.resolveWelcome(chatId, [chat, page]) : null
    const rows = dedupeDeliveryEntries(history.toRows(page.items))
    return {
      chat,
      rows: [...(welcome ? [welcomeRow(welcome)] : []), ...rows].map((row) => readOnlyRow(row, chatId)),
      next: next === null ? cursorOf(chat.historyPrefix) : { chatId, throughSeq, beforeSeq: next, chat },
    }
  }

  /** False when there is nothing older after all. */
  function show(page: PrefixPage | null): boolean {
    if (page) {
      const shownIds = new Set(page.rows.map(({ id }) => id))
      goOn(walk, page)
      state.prefixMessages = [...page.rows, ...state.prefixMessages.filter(({ id }) => !shownIds.has(id))]
    }
    state.prefixHasOlder = isOpen()
    if (walk.brokenChatId) throw new Error(page?.chat.historyPrefixError)
    return page !== null
  }

  async function load(
    mode: LoadOlderMode | undefined,
    mayPresent: () => boolean,
    isStillWanted?: () => boolean,
  ): Promise<boolean> {
    const isReady = state.restoreState !== 'loading' && !state.isLoadingOlder
    if (state.isDisposed || !isReady || !isOpen()) return false
    const started = walk
    const isUnchanged = core.capture('owner', 'chat', 'session')
    const isCurrent = (): boolean => isUnchanged() && walk === started && state.prefixKey === started.key
    state.isPrefixDeferred = false
    state.isLoadingOlder = true
    state.olderError = null
    try {
      const page = walk.prefetched ?? (await readPage(walk))
      if (!isCurrent()) return false
      const isKept = page !== null && (mode === 'prefetch' || !mayPresent())
      walk.prefetched = isKept ? page : undefined
      return isKept || show(page)
    } catch (error) {
      if (isCurrent()) tellFailure(messageOf(error), mode !== undefined && isStillWanted?.() !== true, isStillWanted)
      return false
    } finally {
      if (isCurrent()) state.isLoadingOlder = false
    }
  }

  function tellFailure(reason: string, isUnseen: boolean, isStillWanted?: () => boolean): void {
    if (!isUnseen) {
      if (isStillWanted?.() !== false) state.olderError = historyErrorText(reason)
      return
    }
    const detail = LOGGED_REASONS.includes(reason) ? reason : 'history_read_failed'
    const source = 'features/create/chat/use-create-chat-conversation'
    writeLog({ level: 'warning', source, message: `creation_chat_prefix_prefetch_failed ${detail}` })
  }

  /** The older chats can have grown, too, and only the ones after them tell. */
  async function hasGrown(): Promise<boolean> {
    const links = [...walk.links.values()]
    const chats = await Promise.all(links.map(({ chatId }) => target.fetchChat(chatId)))
    return chats.some((chat, index) => keyOf(chat) !== keyOf(links[index] ?? chat))
  }

  /**
   * Reads as much as is shown, and at least so many messages, from the newest on. What is shown stays until then. False when
   * something newer was faster.
   */
  async function readAgain(chat: PrefixSource, leastCount = 0): Promise<boolean> {
    const started = walk
    const isUnchanged = core.capture('owner', 'chat', 'session')
    const next = startWalk(keyOf(chat), chat)
    const oldestId = state.prefixMessages.find(({ kind }) => kind !== 'welcome')?.id
    let rows: ChatDisplayMessage[] = []
    const isEnough = (): boolean =>
      rows.length >= leastCount && (oldestId === undefined || rows.some(({ id }) => id === oldestId))
    while (!isEnough()) {
      const page = await readPage(next)
      if (!page) break
      goOn(next, page)
      rows = [...page.rows, ...rows]
    }
    if (!isUnchanged() || walk !== started) return false
    walk = next
    state.prefixKey = next.key
    state.prefixMessages = keepUnchangedRows(rows, state.prefixMessages)
    state.prefixHasOlder = isOpen()
    if (rows.length > 0) state.isPrefixDeferred = false
    // An older page that was under way belongs to what was read before.
    state.isLoadingOlder = false
    return true
  }

  /**
   * An earlier chat has answered, which nobody will tell again. So a lost call doesn't end the looking for it, but only the next
   * look, or some minutes. True when the answer can be read.
   */
  async function showAnswered(attempt = 0): Promise<boolean> {
    stopLooking()
    const isHere = core.capture('owner', 'chat', 'session')
    const own = { isHere }
    look = own
    const isRead = await readNews().catch(() => false)
    if (look !== own) return false
    if (isRead || !isHere()) look = undefined
    else if (attempt < LOOK_AGAIN_MS.length) {
      lookTimer = setTimeout(() => void showAnswered(attempt + 1), LOOK_AGAIN_MS[attempt])
    }
    return isRead
  }

  async function readNews(): Promise<boolean> {
    const chat = await target.fetchChat(core.chatId() ?? '')
    return !chat.historyPrefix || readAgain(chat, 1)
  }

  function stopLooking(): void {
    clearTimeout(lookTimer)
    look = undefined
  }

  return {
    isDeferred: (): boolean => state.isPrefixDeferred,
    showAnswered: (): Promise<boolean> => showAnswered(),
    /** Something was read or said: a good moment to look for an answer that couldn't be shown. */
    lookOn: (): void => void (look?.isHere() && showAnswered()),
    stopLooking,
    load,
    /** Where nobody has said anything yet, the words of the chat before must be there before it leaves the screen. */
    async prepare(chat: ChatRecord, { items, hasOlder }: ChatMessagePage, cache: ChatCache): Promise<void> {
      const key = keyOf(chat)
      if (items.length > 0 || hasOlder || chat.historyPrefixError || key === state.prefixKey) return
      const next = startWalk(key, chat, cache)
      // What can't be read is asked for again once the chat is shown.
      next.prefetched = await readPage(next).catch(() => undefined)
      if (next.prefetched) prepared = next
    },
    /** Something may have been said in an earlier chat after the talk had gone on. */
    async update(chat: PrefixSource): Promise<void> {
      if (!chat.historyPrefix) return
      // Before anything was read, only what the restore knew of the older chats is forgotten.
      const isNews = !walk.hasRows || keyOf(chat) !== state.prefixKey
      if (isNews || (await hasGrown())) await readAgain(chat)
    },
    /** After each restore. What was read for the same chats stays. */
    async setUp(chat: ChatRecord, isCurrent: () => boolean, cache: ChatCache): Promise<void> {
      const { historyPrefixError } = chat
      const key = keyOf(chat)
      if (key === state.prefixKey && (walk.hasRows || walk.prefetched || state.isLoadingOlder)) return
      walk = prepared?.key === key ? prepared : startWalk(key, chat, cache)
      prepared = undefined
      const { prefetched } = walk
      walk.prefetched = undefined
      state.prefixKey = key
      state.prefixMessages = []
      state.prefixHasOlder = isOpen()
      if (state.olderCursor !== null || !isOpen()) return
      const hasRows = state.history.some(({ kind }) => kind !== 'welcome')
      if (options.presentRecentBeforePrefix && hasRows) {
        state.isPrefixDeferred = true
        return
      }
      try {
        const page = prefetched ?? (historyPrefixError ? null : await readPage(walk))
        if (isCurrent()) show(page)
      } catch (error) {
        if (isCurrent()) state.olderError = historyErrorText(historyPrefixError ?? messageOf(error))
      }
    },
  }
}

function goOn(walk: PrefixWalk, { chat, next }: PrefixPage): void {
  walk.hasRows = true
  walk.visited.add(chat.chatId)
  walk.cursor = next
  const isAtStart = next?.chatId !== chat.chatId
  if (isAtStart && chat.historyPrefixError) walk.brokenChatId = chat.chatId
}

function startWalk(key: string | null, chat?: PrefixSource, cache?: ChatCache): PrefixWalk {
  const cursor = cursorOf(chat?.historyPrefix)
  const known = cursor && cursor.chatId !== chat?.chatId ? cache?.get(cursor.chatId) : undefined
  return {
    key,
    visited: new Set(chat ? [chat.chatId] : []),
    links: new Map(),
    cursor: cursor && known ? { ...cursor, chat: known } : cursor,
    brokenChatId: chat?.historyPrefixError ? chat.chatId : null,
    hasRows: false,
  }
}

/** Nothing in an older chat can be acted on. */
function readOnlyRow(row: ChatDisplayMessage, chatId: string): ChatDisplayMessage {
  const { id, role, kind, content, timestamp, markdownNodes, voice, source, seq } = row
  const isReadable = seq !== undefined && Number.isSafeInteger(seq) && seq > 0
  const readAloudRef = row.readAloudRef ?? (isReadable ? ({ kind: 'message', seq } as const) : undefined)
  return {
    id: `history:${chatId}:${id}`,
    role,
    kind,
    content,
    timestamp,
    markdownNodes,
    voice,
    source,
    inputAttemptId: row.inputAttemptId,
    userMessageEventId: row.userMessageEventId,
    replyToUserMessageEventId: row.replyToUserMessageEventId,
    ...(readAloudRef && { readAloudRef: { ...readAloudRef, chatId } }),
    metadata: { ...row.metadata, historyChatId: chatId, historyReadOnly: true },
  }
}
