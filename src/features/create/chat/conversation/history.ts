import { pause } from '@/lib/pause'
import type { ChatRecord, HistoryItem, ChatMessagePage, StoryCard, TurnResult } from '../api/chat-records'
import type { DeliveryRead } from '../api/creation-chat-api'
import type { CreationDeliveryState } from '../creation-delivery-decode'
import { historyItemToMessages } from '../history/history-items'
import { decodeWelcomeMessage, type WelcomeMessage } from '../history/welcome-message'
import { mergeWritingApprovals } from '../history/writing-approvals'
import { markdownOf } from '../messages/assistant-replies'
import { bindCreationDeliveries } from '../messages/delivery-binding'
import type { ChatDisplayMessage } from '../messages/display-message'
import { keepUnchangedRows, type Rows } from '../messages/row-list'
import { readChatPointer } from '../records/chat-pointer'
import type { ChatTarget } from './chat-target'
import type { DeliveryRestore } from './conversation-types'
import { dedupeDeliveryEntries, mergeLatestPage, withWelcomeEntry } from './rows'
import type { ConversationCore } from './state'
import { decideStoryCards, projectStoryCards } from './story-cards'

const PAGE_SIZE = 50
/** A message and its replies never fill it. */
const TURN_LIMIT = 200

/** Between two calls for the questions of a chat when the first was lost. Each pause is twice as long as the one before. */
const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 60_000

export const HISTORY_FAILED = '历史加载失败，请重试。'

/** A page of the history, with what is known about the questions in it. */
export interface HistoryRead {
  page: ChatMessagePage
  deliveries: CreationDeliveryState
}

/** A chat or a page may say what the interviewer says first. What says nothing about it changes nothing. */
type WelcomeSource = Pick<ChatRecord | ChatMessagePage, 'welcomeMessage'>

export type ChatHistory = ReturnType<typeof createChatHistory>

/** Reads the history of the open chat and keeps the list in accord with it. */
export function createChatHistory(core: ConversationCore, target: Pick<ChatTarget, 'messagesOf'>) {
  const { state, options } = core
  const { delivery } = options

  const toRows = (items: readonly HistoryItem[], previous: Rows = []): ChatDisplayMessage[] =>
    items.flatMap((item) => historyItemToMessages(item, options.mapHistoryItem, previous))

  const readLatest = (chatId: string, signal?: AbortSignal): Promise<ChatMessagePage> =>
    delivery.fetchMessages({ chatId, direction: 'backward', limit: PAGE_SIZE, signal })

  async function readDeliveries(chatId: string): Promise<CreationDeliveryState> {
    if (!delivery.fetchCreationDeliveries) return { status: 'unavailable', message: '故事交付只读服务不可用' }
    return delivery
      .fetchCreationDeliveries(chatId)
      .catch((): CreationDeliveryState => ({ status: 'unknown', message: '故事交付暂时无法读取' }))
  }

  /** Call it once the rows hold the questions: who hears that they are known looks for them there. */
  function noteDeliveries(chatId: string, deliveries: CreationDeliveryState, lostReads = 0): void {
    const noted: DeliveryRestore = {
      chatId,
      status: deliveries.status,
      deliveryIds: deliveries.status === 'found' ? deliveries.items.map((item) => item.delivery.deliveryId) : [],
      ...('focusStoryId' in deliveries && { focusStoryId: deliveries.focusStoryId }),
    }
    state.creationDeliveryRestore = noted
    if (noted.status === 'unknown') void readDeliveriesLater(noted, lostReads)
  }

  /** The answer to a question that the page doesn't know leaves as an ordinary text, and the interviewer asks again. */
  async function readDeliveriesLater(unknown: DeliveryRestore, lostReads: number): Promise<void> {
    const isHere = core.capture('owner', 'chat', 'interruptEpoch')
    const isNewest = (): boolean => isHere() && state.creationDeliveryRestore === unknown
    await pause(Math.min(FIRST_PAUSE_MS * 2 ** lostReads, LONGEST_PAUSE_MS))
    if (isNewest()) await refreshDeliveries(unknown.chatId, isNewest, lostReads + 1)
  }

  function resolveWelcome(chatId: string, sources: readonly WelcomeSource[]): WelcomeMessage | null {
    const known = state.welcome?.sessionId === chatId ? state.welcome : null
    const speaking = sources.filter(({ welcomeMessage }) => welcomeMessage !== undefined).at(-1)
    return speaking ? decodeWelcomeMessage(speaking.welcomeMessage, chatId) : known
  }

  /** Adds to the rows of the history what stands beside it. */
  function show(chatId: string, rows: Rows, page: Pick<ChatMessagePage, 'writingApprovalActions' | 'hasOlder'>): void {
    const { writingApprovalActions, hasOlder } = page
    const approved = mergeWritingApprovals(rows, state.history, writingApprovalActions, chatId, {
      hasOlder: hasOlder === true,
    })
    const complete = withWelcomeEntry(approved, state.isWelcomeHidden ? null : state.welcome)
    state.history = keepUnchangedRows(projectStoryCards(complete, state.extraCards), state.history)
  }

  function projectCards(): void {
    state.history = projectStoryCards(state.history, state.extraCards)
  }

  const bindDeliveries = (rows: Rows, deliveries: CreationDeliveryState): ChatDisplayMessage[] =>
    bindCreationDeliveries(rows, deliveries.status === 'found' ? deliveries : undefined)

  /** Shows the newest page. Older rows stay as long as no message is missing between them and the page. */
  function showLatest(chatId: string, { page, deliveries }: HistoryRead, sources: readonly WelcomeSource[]): void {
    const newest = dedupeDeliveryEntries(toRows(page.items, state.history))
    const merged = state.isRestoredOnce ? mergeLatestPage(state.history, page, newest, state.readThrough) : newest
    const first = page.items[0]?.seq ?? 0
    const keepsOlder = merged.some(({ seq }) => seq !== undefined && seq < first)
    if (!keepsOlder) {
      state.olderCursor = nextOlderCursor(page)
      state.isWelcomeHidden = page.hasOlder === true
    }
    state.readThrough = page.items.at(-1)?.seq ?? state.readThrough
    state.olderError = null
    state.welcome = resolveWelcome(chatId, sources)
    show(chatId, bindDeliveries(merged, deliveries), page)
    noteDeliveries(chatId, deliveries)
  }

  /** Asks again which story a chat is about, and which questions are open in it. */
  async function refreshDeliveries(chatId: string, isCurrent: () => boolean, lostReads = 0): Promise<void> {
    const deliveries = await readDeliveries(chatId)
    if (!isCurrent()) return
    if (deliveries.status === 'found') state.history = bindCreationDeliveries(state.history, deliveries)
    noteDeliveries(chatId, deliveries, lostReads)
  }

  return {
    toRows,
    readLatest,
    readDeliveries,
    refreshDeliveries,
    noteDeliveries,
    bindDeliveries,
    showLatest,
    /** Whether something stands before the newest messages that no page has brought yet, as when another phone said it. */
    hasGap(): boolean {
      const later = new Set(state.history.flatMap(({ seq = 0 }) => (seq > state.readThrough ? seq : [])))
      return later.size > 0 && later.size < Math.max(...later) - state.readThrough
    },
    show,
    projectCards,
    resolveWelcome,
    readTurn: (chatId: string, userMessageEventId: string, signal?: AbortSignal): Promise<ChatMessagePage> =>
      delivery.fetchMessages({ chatId, userMessageEventId, limit: TURN_LIMIT, signal }),
    readOlder: (chatId: string, beforeSeq: number): Promise<ChatMessagePage> =>
      delivery.fetchMessages({ chatId, direction: 'backward', beforeSeq, limit: PAGE_SIZE }),
    /** The chat of an earlier visit as the phone knows it, until the server has answered. False when that is done. */
    seed(rows: Rows, ownerId: string, publicChatId: string): boolean {
      if (state.isRestoredOnce || state.isDisposed || state.history.length > 0) return false
      const last = readChatPointer(ownerId)
      const pointer = last && [last.chatId, last.rootChatId].includes(publicChatId) ? last : null
      const { chatId, rootChatId, earlier } = pointer ?? { chatId: publicChatId }
      state.awaited = { ownerId, chatId, rootChatId, earlier, turns: target.messagesOf(ownerId, pointer ?? { chatId }) }
      state.history = rows.filter(({ kind }) => kind !== 'welcome').map(seededRow)
      return true
    },
    restoreCards(
      cards: readonly StoryCard[] | undefined,
      token: number,
      decision?: TurnResult['storyCardDecision'],
      quota?: unknown,
    ): boolean {
      if (token !== state.storyCardToken) return false
      state.extraCards = decideStoryCards(cards, decision)
      if (quota !== undefined && quota !== null) state.storyCreateQuota = quota
      projectCards()
      return true
    },
    applyDeliveryRead(chatId: string, read: DeliveryRead): boolean {
      if (state.isDisposed || chatId !== core.chatId() || read.status !== 'found') return false
      const { status, ...item } = read
      state.history = bindCreationDeliveries(state.history, { status, items: [item], currentDeliveryId: null })
      return true
    },
  }
}

function seededRow(row: ChatDisplayMessage): ChatDisplayMessage {
  const { id, role, content, timestamp, seq, voice } = row
  return {
    id,
    role,
    content,
    timestamp,
    seq,
    userMessageEventId: row.userMessageEventId,
    inputAttemptId: row.inputAttemptId,
    voice,
    materialCountReserved: row.materialCountReserved,
    ...(voice ? {} : markdownOf(content)),
  }
}

/** Where the next older page ends; null at the chat's first message, and when the server contradicts itself. */
export function nextOlderCursor(
  { hasOlder, nextBeforeSeq, items }: ChatMessagePage,
  beforeSeq = Infinity,
): number | null {
  if (!hasOlder || typeof nextBeforeSeq !== 'number' || !Number.isSafeInteger(nextBeforeSeq)) return null
  const limit = beforeSeq === Infinity ? (items[0]?.seq ?? Infinity) + 1 : beforeSeq
  return nextBeforeSeq > 0 && nextBeforeSeq < limit ? nextBeforeSeq : null
}

/** Whether a page holds what was asked for: messages in their order, all before `beforeSeq`. */
export function isRising({ items }: ChatMessagePage, beforeSeq: number): boolean {
  return items.every(({ seq }, index) => {
    const isInPlace = Number.isSafeInteger(seq) && seq >= 0 && seq < beforeSeq
    return isInPlace && seq > (items[index - 1]?.seq ?? -1)
  })
}
