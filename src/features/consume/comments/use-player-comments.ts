/*
 * Decides when a comment board reads its list and threads. Opening the page reads the first page
 * unless the last answer is recent, while another work empties the board first. A finished first
 * page marks the known threads as stale, and only open ones are read again at once. Sending and a
 * change of visitor reset the load time, so that even a hidden list is read anew when it is next
 * shown.
 */
import { watch } from 'vue'
import { useVisitor } from '@/features/account/use-visitor'
import { ageMs } from '@/platform/clock'
import { useCommentBoard, type BoardSubject, type RootsLoad } from './use-comment-board'

/** A list that is no older is shown again as it was. */
const FRESH_MS = 60_000

/** The comments of one work, kept while its page is open. */
export function usePlayerComments(subject: () => BoardSubject) {
  const board = useCommentBoard(subject)
  const { total, nextCursor, isLoading, isSending, errorMessage, canRetry, replies, threads } = board
  // What `retry` has to repeat: the next page or the first.
  let wasMore = false
  let loadedAtMs = 0

  // Emptying the board leaves the load time alone, so the missing total is what makes an emptied
  // list count as old.
  const isFresh = (): boolean => total.value !== null && ageMs(loadedAtMs) <= FRESH_MS

  /** "again" says nothing when it fails: nobody has asked for it. */
  async function loadPage(load: RootsLoad | 'again' = 'first'): Promise<void> {
    const isMore = load === 'more'
    // Only one page loads at a time. Callers that need a new read regardless abandon the running
    // one first.
    if (isLoading.value || (isMore && !nextCursor.value)) return
    if (!board.releaseId()) return board.block('作品暂不可用')
    wasMore = isMore
    const isQuiet = load === 'again' && total.value !== null
    const answer = await board.loadRoots(isMore ? 'more' : 'first')
    // There is no answer at all when the read was abandoned or the board was blocked, and then
    // nothing may be overwritten.
    if (answer?.error) {
      if (isQuiet) return
      errorMessage.value = isMore ? '这页评论暂时加载失败，请重试' : '评论暂时无法加载，请重试'
      canRetry.value = true
    } else if (answer) {
      loadedAtMs = Date.now()
      if (!isMore) refreshThreads()
    }
  }

  function refreshThreads(): void {
    replies.interrupt()
    const shown = new Set(board.shownRoots.value.map(({ commentId }) => commentId))
    for (const [rootId, { isExpanded }] of threads.value) {
      // Closed threads are marked too, so `toggleReplies` reads them again when they are opened.
      replies.change(rootId, { isStale: true })
      if (isExpanded && shown.has(rootId)) void replies.load(rootId, { quiet: true })
    }
  }

  async function send(text: string): Promise<void> {
    if (isSending.value || !board.releaseId() || !text.trim()) return
    const sent = await board.send(text)
    if (!sent) return
    // Must come before the visibility check, or a page hidden while sending could show the old
    // list again.
    loadedAtMs = 0
    if (!subject().visible) return
    // A page asked for before sending may lack the new comment, and would keep `loadPage` from
    // starting.
    board.abandonPage()
    if (sent.target) await replies.load(board.threadIdOf(sent.target), { force: true })
    else await loadPage()
  }

  function toggleReplies(rootId: string): void {
    const { isExpanded, isLoading: isOnItsWay, isLoaded, isStale } = threads.value.get(rootId) ?? {}
    if (isExpanded) replies.change(rootId, { isExpanded: false })
    else if (isOnItsWay || (isLoaded && !isStale)) replies.change(rootId, { isExpanded: true })
    else void replies.load(rootId, { quiet: true })
  }

  function leave(): void {
    board.abandonPage()
    board.focus.clear()
    replies.interrupt()
    for (const [rootId, { isLoaded }] of threads.value) {
      // A thread without replies yet would otherwise stay open with its loading interrupted.
      if (!isLoaded) replies.change(rootId, { isExpanded: false })
    }
  }

  watch(
    [board.releaseId, () => subject().visible, board.focusId],
    ([release, visible], [lastRelease, wasVisible]) => {
      // The first run has no earlier work, so it counts as new.
      const isNew = release !== lastRelease
      if (isNew) board.empty()
      if (!visible) leave()
      else if ((isNew || !wasVisible) && !isFresh()) void loadPage()
      void board.locateFocus()
    },
    { immediate: true },
  )

  useVisitor({
    read() {
      loadedAtMs = 0
      if (!subject().visible) return
      board.abandonPage()
      void loadPage('again')
      void board.locateMissingFocus()
    },
    forget: board.empty,
  })

  return {
    ...board,
    loadMore: () => loadPage('more'),
    retry: () => loadPage(wasMore ? 'more' : 'first'),
    send,
    toggleReplies,
  }
}
