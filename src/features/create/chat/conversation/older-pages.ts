/*
 * Returns the function that loads older messages. While `olderCursor` is set, it reads one page of
 * the open chat before that seq; once the cursor is null, `prefix` takes over. A page is checked
 * before any rows or cursor are written, so a bad one leaves both as they were and only sets
 * `olderError`.
 */
import type { ConversationOperations } from './conversation-types'
import type { ChatMessagePage } from '../api/chat-records'
import { HISTORY_FAILED, isRising, nextOlderCursor, type ChatHistory } from './history'
import type { HistoryPrefix } from './history-prefix'
import type { MessageRecovery } from './message-recovery'
import { insertBySeq } from '../messages/row-list'
import { dedupeDeliveryEntries } from './rows'
import type { ConversationCore } from './state'

/** Reads backwards: first the open chat, then the chats that it continues. */
export function createOlderPages(
  core: ConversationCore,
  history: ChatHistory,
  prefix: HistoryPrefix,
  recovery: Pick<MessageRecovery, 'takeUp'>,
): ConversationOperations['loadOlder'] {
  const { state } = core

  async function loadPage(beforeSeq: number, mayPresent: () => boolean): Promise<boolean> {
    const chatId = core.chatId()
    // One read at a time, and none during a restore. This early false leaves `olderError` as it
    // is.
    if (state.isDisposed || state.restoreState === 'loading' || state.isLoadingOlder || !chatId) return false
    const isCurrent = core.capture('owner', 'chat', 'restoreVersion')
    state.isLoadingOlder = true
    state.olderError = null
    try {
      const page = await history.readOlder(chatId, beforeSeq)
      if (!isCurrent() || !mayPresent()) return false
      showPage(chatId, page, beforeSeq)
      return true
    } catch {
      if (isCurrent() && mayPresent()) state.olderError = HISTORY_FAILED
      return false
    } finally {
      if (isCurrent()) state.isLoadingOlder = false
    }
  }

  function showPage(chatId: string, page: ChatMessagePage, beforeSeq: number): void {
    const cursor = nextOlderCursor(page, beforeSeq)
    // The throw lands in the catch of `loadPage`. A page that promises older messages but gives no
    // cursor would leave them out of reach.
    if (!isRising(page, beforeSeq) || (page.hasOlder && cursor === null)) throw new Error('invalid_older_history_page')
    const known = new Set(state.history.map(({ seq }) => seq))
    // Rows already shown win: with 3 and 5 shown and a page of 2, 3 and 4, only 2 and 4 are added.
    const added = history.toRows(page.items.filter(({ seq }) => !known.has(seq)))
    state.olderCursor = cursor
    state.isWelcomeHidden = page.hasOlder === true
    state.welcome = history.resolveWelcome(chatId, [page])
    history.show(chatId, dedupeDeliveryEntries(insertBySeq(state.history, added)), page)
    // It may hold a message whose end nobody has heard of yet.
    recovery.takeUp()
  }

  return async (mode, mayPresent = () => true, isStillWanted = () => true) => {
    // With a mode, the open chat's own pages are never read; a mode only concerns a deferred
    // prefix.
    if (state.olderCursor !== null) return mode ? false : loadPage(state.olderCursor, mayPresent)
    if (mode && !prefix.isDeferred()) return false
    return prefix.load(mode, mayPresent, isStillWanted)
  }
}
