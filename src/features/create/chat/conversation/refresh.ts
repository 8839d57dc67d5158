/*
 * Chooses among three reads: the newest page of a chat, one message with its replies in the open
 * chat, or the same in an earlier chat, where `prefix` shows the result. Each takes its captures
 * before it waits and checks them afterwards, so what was read for a former owner or chat is
 * dropped. A failed read ends as false, not as a rejection.
 */
import type { HistoryItem } from '../api/chat-records'
import { notePendingRequest } from '../ledger/message-ledger'
import { insertBySeq } from '../messages/row-list'
import { runDetached } from '../requests/detached'
import type { ChatTarget } from './chat-target'
import { applyChatState } from './chat-state'
import type { ConversationOperations } from './conversation-types'
import type { ConversationTask } from './conversation-task'
import type { ChatHistory, HistoryRead } from './history'
import type { HistoryPrefix } from './history-prefix'
import type { MessageRecovery } from './message-recovery'
import type { ConversationCore } from './state'

interface RefreshParts {
  history: ChatHistory
  prefix: HistoryPrefix
  target: ChatTarget
  task: ConversationTask
  recovery: MessageRecovery
}

/** Reads the newest messages again, or one message and its replies. */
export function createChatRefresh(
  core: ConversationCore,
  parts: RefreshParts,
): ConversationOperations['refreshLatest'] {
  const { state, requests, options } = core
  const { history, recovery } = parts
  let newest = 0

  async function refreshPage(chatId: string, writingActionsOnly: boolean, signal?: AbortSignal): Promise<boolean> {
    // Numbers the calls. If call 1 answers after call 2 has begun, 1 no longer equals `newest`, so
    // its messages and task state aren't taken.
    const number = ++newest
    const isCurrent = core.capture('owner', 'chat', 'restoreVersion')
    const isSameInput = core.capture('inputToken')
    const isSameHistory = core.capture('historyRevision')
    const [page, deliveries] = await Promise.all([
      history.readLatest(chatId, signal),
      writingActionsOnly ? null : history.readDeliveries(chatId),
    ])
    const isSameOwner = await core.isOwnerUnchanged()
    if (!isCurrent() || !isSameOwner) return false
    const isWanted = number === newest && isSameInput()
    // How far the work on the story is has its own revisions, so it can't be too old.
    if (isWanted) parts.task.apply(page, { chatId, live: false })
    // Only `writingActionsOnly` leaves this null. The rows stay as they are, and `hasOlder` comes
    // from our own cursor, because the user may have loaded further back than this newest page
    // reaches.
    if (!deliveries) {
      history.show(chatId, state.history, { ...page, hasOlder: state.olderCursor !== null })
      return true
    }
    // An answer that has come meanwhile is newer than this page.
    const isStale = page.lastSeq < (state.pointer?.lastSeq ?? 0)
    // A page that ends at seq 40 is dropped when the pointer already stands at 42, and so is one
    // read before the history was changed by something else.
    if (!isWanted || !isSameHistory() || isStale) return false
    showPage(chatId, { page, deliveries })
    return true
  }

  function showPage(chatId: string, read: HistoryRead): void {
    const { page } = read
    notePendingRequest(state.owner, chatId, page)
    history.showLatest(chatId, read, [page])
    // `takeUp` goes by the open messages in the ledger and looks for their answers in the history,
    // so both are brought up to date first.
    recovery.takeUp()
    parts.target.advancePointer(page.lastSeq)
    // While a request is pending, the page's assessment isn't passed on.
    if (state.pendingRequestId === null) options.onAssessment?.(page.materialAssessment ?? null)
    applyChatState(state, page)
    parts.task.follow(page)
    runDetached(() => parts.prefix.update({ ...page, chatId }))
  }

  /** What an earlier chat of the talk has heard is told by the history above. True once it has its answer there. */
  async function refreshEarlier(chatId: string, eventId: string, signal: AbortSignal): Promise<boolean> {
    const isCurrent = core.capture('owner', 'chat')
    const { items } = await history.readTurn(chatId, eventId, signal)
    const isTold = ({ replyToUserMessageEventId, text }: HistoryItem): boolean =>
      replyToUserMessageEventId === eventId && text.trim() !== ''
    // The order counts: the prefix is asked only when a reply with text exists and the chat is
    // still the same. The second check is needed because the chat can change while the prefix
    // loads.
    return items.some(isTold) && isCurrent() && (await parts.prefix.showAnswered()) && isCurrent()
  }

  async function refreshTurn(chatId: string, eventId: string, signal: AbortSignal): Promise<boolean> {
    // An interrupt during the read makes its result void as well.
    const isCurrent = core.capture('owner', 'chat', 'interruptEpoch')
    const [page, deliveries] = await Promise.all([
      history.readTurn(chatId, eventId, signal),
      history.readDeliveries(chatId),
    ])
    const isSameOwner = await core.isOwnerUnchanged()
    const items = page.items.filter((item) => {
      return item.userMessageEventId === eventId || item.replyToUserMessageEventId === eventId
    })
    const isAnswered = items.some(({ role, text }) => role === 'assistant' && text.trim())
    // A turn with more to come is refused: its shown rows are all replaced below, so an incomplete
    // read would take messages off the screen.
    if (!isCurrent() || !isSameOwner || page.hasMore || !isAnswered) return false
    // Takes out the message and its replies, so that the rows just read don't stand beside their
    // older copies.
    const others = state.history.filter((row) => {
      return row.userMessageEventId !== eventId && row.replyToUserMessageEventId !== eventId
    })
    const rows = insertBySeq(others, history.toRows(items, state.history))
    state.history = history.bindDeliveries(rows, deliveries)
    history.projectCards()
    history.noteDeliveries(chatId, deliveries)
    return true
  }

  return async ({ userMessageEventId, writingActionsOnly = false, signal, ...asked } = {}) => {
    const chatId = asked.chatId ?? core.chatId()
    if (state.isDisposed || !chatId || !state.owner) return false
    // An earlier chat's messages aren't put into `state.history` here, which is why it has its own
    // way.
    const readTurn = chatId === core.chatId() ? refreshTurn : refreshEarlier
    const refresh = userMessageEventId
      ? requests.run(
          JSON.stringify(['history', state.owner, chatId, userMessageEventId]),
          (context) => readTurn(chatId, userMessageEventId, context.signal),
          { scope: 'chat-history', signal },
        )
      : refreshPage(chatId, writingActionsOnly, signal)
    return refresh.catch(() => false)
  }
}
