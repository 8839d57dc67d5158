/*
 * Reads the comments of a work at each opening of the sheet and flattens them into rows for
 * display. One watcher over work, visibility and focused comment empties, loads or leaves the
 * board. After a first page, threads whose root is gone are dropped and open ones are read again.
 * How a failed read is told depends on what asked for it and on whether a list was already there.
 */
import { computed, ref, watch } from 'vue'
import { hasConsumerSession } from '@/features/account/session-guard'
import { useVisitor } from '@/features/account/use-visitor'
import { showToast } from '@/platform/messages'
import { createRowMaker, type CommentRow } from './comment-row'
import { useCommentBoard, type BoardSubject, type RootsLoad } from './use-comment-board'

interface SheetSubject extends BoardSubject {
  /** Asks for a sign-in before anything is sent. */
  readonly homeGuestLogin: boolean
}

/**
 * "after-send" reads like "first" and differs only in what is said when it fails.
 */
type PageLoad = RootsLoad | 'after-send'

/** The comments of one work, read anew each time the sheet opens. */
export function useSheetComments(subject: () => SheetSubject, onLoginRequired: () => void) {
  const board = useCommentBoard(subject)
  const { total, nextCursor, isLoading, isSending, errorMessage, canRetry, replyTarget, replies, threads } = board
  const hasPageFailed = ref(false)
  // A list that was emptied has no next page, so an earlier failure no longer counts.
  const pageError = computed(() => (hasPageFailed.value && nextCursor.value ? '这页评论暂时加载失败，请重试' : ''))
  const isVisible = (): boolean => subject().visible

  async function loadPage(load: PageLoad): Promise<void> {
    const isMore = load === 'more'
    // Only a next page waits its turn. A first read may overtake a running one, whose answer the
    // board then ignores.
    if (!board.releaseId() || (isMore && (!nextCursor.value || isLoading.value))) return
    const hadPage = total.value !== null
    hasPageFailed.value = false
    const answer = await board.loadRoots(load === 'after-send' ? 'first' : load)
    if (answer?.error) explain(load, hadPage)
    else if (answer && !isMore) refreshThreads()
  }

  function explain(load: PageLoad, hadPage: boolean): void {
    // Retrying is offered only when there is no list. A failed reread on opening leaves the old
    // list in place and says nothing.
    canRetry.value = !hadPage
    if (!hadPage) errorMessage.value = '评论暂时无法加载，请重试'
    else if (load === 'more') hasPageFailed.value = true
    else if (load === 'after-send') showToast({ text: '评论已提交，暂未刷新，请重新打开评论查看' })
  }

  function refreshThreads(): void {
    const shown = new Set(board.shownRoots.value.map(({ commentId }) => commentId))
    replies.keepOnly((rootId) => shown.has(rootId))
    for (const [rootId, { isExpanded }] of threads.value) {
      if (isExpanded) void replies.load(rootId, { force: true, quiet: true })
    }
  }

  async function send(text: string): Promise<void> {
    if (isSending.value || !board.releaseId() || !text.trim()) return
    // Stops before the board is asked to send, so the draft and the person being answered stay as
    // they are.
    if (subject().homeGuestLogin && !hasConsumerSession()) return onLoginRequired()
    const sent = await board.send(text)
    // A hidden sheet needs no reload here, since opening it reads the first page anyway.
    if (!sent || !isVisible()) return
    if (sent.target) await replies.load(board.threadIdOf(sent.target), { force: true })
    else await loadPage('after-send')
  }

  function toggleReplies(rootId: string): void {
    const thread = threads.value.get(rootId)
    if (thread?.isExpanded) replies.change(rootId, { isExpanded: false })
    else if (thread?.isLoading) replies.change(rootId, { isExpanded: true })
    else void replies.load(rootId, { quiet: true })
  }

  const rowOf = createRowMaker()
  const rows = computed<readonly CommentRow[]>(() =>
    board.shownRoots.value.flatMap((root) => {
      const rootId = root.commentId
      const row = rowOf(root, { thread: threads.value.get(rootId) })
      // Replies follow their root directly: an open root a with replies b and c gives a, b, c, and
      // a closed one gives just a.
      return [row, ...board.repliesOf(rootId).map((reply) => rowOf(reply, { rootId }))]
    }),
  )

  function leave(): void {
    board.abandonPage()
    replies.interrupt()
    // The next opening then starts with a comment of its own.
    replyTarget.value = null
    board.focus.clear()
  }

  watch(
    [board.releaseId, isVisible, board.focusId],
    ([release, visible], [lastRelease, wasVisible]) => {
      const isNew = release !== lastRelease
      // Has to precede the loading, because emptying abandons whatever page is under way.
      if (isNew) board.empty()
      if (!visible) leave()
      else if (isNew || !wasVisible) void loadPage('first')
      void board.locateFocus()
    },
    { immediate: true },
  )

  useVisitor({
    read() {
      if (!isVisible()) return
      void loadPage('first')
      void board.locateMissingFocus()
    },
    forget: board.empty,
  })

  return { ...board, pageError, rows, loadPage, send, toggleReplies }
}
