/*
 * Starts the read of a chat's newest page and of its deliveries side by side, and hands back one
 * promise for both. When the page arrives, its rows may go into state.readable at once, while the
 * deliveries are still on their way. That early offer depends on the values captured at the start
 * being unchanged and on no local input having begun. Skipping it leaves the combined read as it
 * was.
 */
import type { ChatRecord, ChatMessagePage } from '../api/chat-records'
import { mergeWritingApprovals } from '../history/writing-approvals'
import { awaitedMessage, withOpenMessages } from '../ledger/message-rows'
import type { ChatDisplayMessage } from '../messages/display-message'
import { pointerTo, type ChatTarget } from './chat-target'
import type { RestoreOptions } from './conversation-types'
import { nextOlderCursor, type ChatHistory, type HistoryRead } from './history'
import { dedupeDeliveryEntries, withWelcomeEntry } from './rows'
import type { ConversationCore } from './state'

export type ReadChatHistory = ReturnType<typeof createHistoryReading>

/** Reads what a restore shows. The page can be looked at before everything else is there. */
export function createHistoryReading(
  core: ConversationCore,
  history: ChatHistory,
  target: Pick<ChatTarget, 'messagesOf'>,
) {
  const { state, options } = core

  /** Only before anybody has begun to write: then the real rows must be there. */
  function offerToRead(chat: ChatRecord, page: ChatMessagePage, isUnchanged: () => boolean): void {
    const isWanted = options.presentRecentBeforePrefix?.() === true && state.localInputToken === null
    if (!isWanted || !isUnchanged() || page.items.length === 0) return
    const { chatId } = chat
    const rows = dedupeDeliveryEntries(history.toRows(page.items))
    const hasOlder = page.hasOlder === true
    // The empty list stands where the full display passes state.history, so these rows don't
    // depend on what the list shows now.
    const approved = mergeWritingApprovals(rows, [], page.writingApprovalActions, chatId, { hasOlder })
    const awaited = target.messagesOf(state.owner, pointerTo(chat)).map((turn) => awaitedMessage(turn, chatId))
    // The page comes last because the last source that mentions a welcome wins. With older
    // messages still unread, the welcome would stand in the wrong place.
    const welcome = hasOlder ? null : history.resolveWelcome(chatId, [chat, page])
    state.readable = {
      chatId,
      activePreset: page.activePreset ?? chat.activePreset,
      hasOlder: nextOlderCursor(page) !== null || Boolean(chat.historyPrefix ?? chat.historyPrefixError),
      rows: withOpenMessages(withWelcomeEntry(approved, welcome), awaited).map(readableRow),
      isCurrent: isUnchanged,
    }
  }

  return function startRead(chat: ChatRecord, readHistory: RestoreOptions['readHistory']) {
    // The caller gets the looser check, on the history revision alone. The early offer also ends
    // with a new restore or session.
    const isFresh = core.capture('historyRevision')
    const isUnchanged = core.capture('historyRevision', 'restoreVersion', 'session')
    const readPage = (signal?: AbortSignal): Promise<ChatMessagePage> => history.readLatest(chat.chatId, signal)
    const page = (readHistory ? readHistory(state.owner, chat, readPage) : readPage()).then((found) => {
      offerToRead(chat, found, isUnchanged)
      return found
    })
    const read: Promise<HistoryRead> = Promise.all([page, history.readDeliveries(chat.chatId)]).then(
      ([found, deliveries]) => ({ page: found, deliveries }),
    )
    // The caller hears of a failure when it awaits the read.
    read.catch(() => undefined)
    return { chat, read, isFresh }
  }
}

/**
 * Copies a fixed set of fields, so others, such as inputAttemptId, don't reach the readable rows.
 * A new field must be added here to appear in them.
 */
function readableRow(row: ChatDisplayMessage): ChatDisplayMessage {
  const { id, role, kind, content, timestamp, seq, markdownNodes, voice, source, readAloudRef, status } = row
  const { userMessageEventId, replyToUserMessageEventId } = row
  return {
    id,
    role,
    kind,
    content,
    timestamp,
    seq,
    markdownNodes,
    voice,
    source,
    readAloudRef,
    status,
    userMessageEventId,
    replyToUserMessageEventId,
  }
}
