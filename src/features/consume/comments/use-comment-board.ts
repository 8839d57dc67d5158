import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { tellFailure } from '@/features/account/tell-failure'
import { isWrittenBy, onPersonBlocked, type BlockedPerson } from '@/features/support/blocked-people'
import { isBlocking, type CommentError } from './comment-failures'
import { mergeComments, prependFocusItem, readComments } from './comment-lists'
import type { CommentItem } from './comment-records'
import type { AnsweredComment } from './comment-row'
import { commentDraft } from './comment-draft'
import { sendComment } from './comment-sender'
import { createCommentThreads } from './comment-threads'
import { useFocusCommentLocator } from './focus-comment-locator'

export interface BoardSubject {
  readonly visible: boolean
  readonly releaseId: string
  /** The comment to bring into view. */
  readonly focusCommentId?: string
}

/** "first" reads as many as are shown, so that nobody loses their place. */
export type RootsLoad = 'first' | 'more'

const NO_REPLIES: readonly CommentItem[] = []

/**
 * The comments of one work with their threads, the comment that somebody was notified of, and sending. When anything is
 * loaded, and what is said when that fails, is up to the sheet.
 */
export function useCommentBoard(subject: () => BoardSubject) {
  const roots = shallowRef<readonly CommentItem[]>([])
  /** Unknown until a page has come. */
  const total = ref<number | null>(null)
  const nextCursor = ref<string | null>(null)
  const isLoading = ref(false)
  const isSending = ref(false)
  const errorMessage = ref('')
  const canRetry = ref(false)
  const replyTarget = shallowRef<AnsweredComment | null>(null)
  const resetRevision = ref(0)
  const focus = useFocusCommentLocator(block)
  /** Moves with every new beginning. */
  let scope = 0
  let pageRequest = 0

  const releaseId = (): string => subject().releaseId.trim()
  const draft = commentDraft(releaseId, () => replyTarget.value?.id ?? '')
  const focusId = (): string => (subject().visible && subject().focusCommentId) || ''
  const isFocusRoot = (rootId: string): boolean => focus.thread.value?.root.commentId === rootId
  const threadIdOf = ({ id, rootId = id }: AnsweredComment): string => rootId

  const replies = createCommentThreads({
    releaseId,
    isFocusRoot,
    onBlocked: block,
    onCount(rootId, replyCount) {
      roots.value = roots.value.map((root) => (root.commentId === rootId ? { ...root, replyCount } : root))
    },
    onGone(rootId, message) {
      roots.value = roots.value.filter(({ commentId }) => commentId !== rootId)
      if (isFocusRoot(rootId)) focus.dismiss(message)
      if (!replyTarget.value || threadIdOf(replyTarget.value) !== rootId) return
      draft.value = ''
      finishWriting()
    },
  })
  const { threads } = replies
  const shownRoots = computed(() => prependFocusItem(roots.value, focus.thread.value?.root))

  function empty(): void {
    scope += 1
    abandonPage()
    roots.value = []
    replies.clear()
    total.value = null
    nextCursor.value = null
    errorMessage.value = ''
    canRetry.value = false
    focus.clear()
    replyTarget.value = null
    resetRevision.value += 1
  }

  function block(message: string): void {
    empty()
    errorMessage.value = message
  }

  /** Comments of a blocked person go at once, also from lists that were opened before. */
  function dropPerson(person: BlockedPerson): void {
    const isTheirs = (comment: CommentItem): boolean => isWrittenBy(person, comment)
    const left = roots.value.filter((root) => !isTheirs(root))
    if (total.value !== null) total.value = Math.max(0, total.value - roots.value.length + left.length)
    roots.value = left
    replies.remove(isTheirs)
    const { root, target } = focus.thread.value ?? {}
    if ((root && isTheirs(root)) || (target && isTheirs(target))) focus.clear()
  }

  /** What is under way may answer in vain. */
  function abandonPage(): void {
    pageRequest += 1
    isLoading.value = false
  }

  /** The text has been sent, or has nobody to answer any more. */
  function finishWriting(): void {
    resetRevision.value += 1
    replyTarget.value = null
  }

  /** Gives nothing when the answer isn't wanted any more, or has emptied the list. */
  async function loadRoots(load: RootsLoad): Promise<{ error?: CommentError } | undefined> {
    const own = ++pageRequest
    isLoading.value = true
    errorMessage.value = ''
    const answer = await readComments(releaseId(), {
      filter: { kind: 'basic', rootOnly: true },
      cursor: load === 'more' ? nextCursor.value : null,
      shownCount: roots.value.length,
      isWanted: () => own === pageRequest,
    })
    if (own !== pageRequest) return undefined
    isLoading.value = false
    if (!answer.ok) return isBlocking(answer.error) ? void block(answer.error.message) : answer
    roots.value = mergeComments(answer.isWhole ? [] : roots.value, answer.data.items)
    total.value = answer.data.total
    nextCursor.value = answer.data.nextCursor
    return {}
  }

  /** Gives what was answered once the text has been sent, and null for a comment of its own. */
  async function send(text: string): Promise<{ target: AnsweredComment | null } | undefined> {
    const started = scope
    const target = replyTarget.value
    isSending.value = true
    const comment = { releaseId: releaseId(), body: text.trim(), kind: 'basic', parentId: target?.id } as const
    const result = await tellFailure('评论', sendComment(draft, comment))
    isSending.value = false
    if (started !== scope || !result.ok) return undefined
    finishWriting()
    if (target && subject().visible && result.state === 'visible' && total.value !== null) total.value += 1
    return { target }
  }

  async function locateFocus(): Promise<void> {
    const found = await focus.locate(releaseId(), focusId())
    const isCurrent = found !== null && found === focus.thread.value && subject().visible
    if (isCurrent && found.target !== found.root) await replies.load(found.root.commentId)
  }

  /** The comment to scroll to, once it is there. */
  const focusRowId = computed(() => {
    const found = focus.thread.value
    if (!found || (isLoading.value && total.value === null)) return undefined
    const thread = threads.value.get(found.root.commentId)
    const isShown = found.target === found.root || (thread?.isExpanded && (!thread.isLoading || thread.isLoaded))
    return isShown ? found.target.commentId : undefined
  })

  /** The replies that are shown. The one that somebody was notified of is there before its page has come. */
  function repliesOf(rootId: string): readonly CommentItem[] {
    const thread = threads.value.get(rootId)
    if (!thread?.isExpanded) return NO_REPLIES
    const { root, target } = focus.thread.value ?? {}
    const isTargetHere = root?.commentId === rootId && target !== root
    return prependFocusItem(thread.items, isTargetHere ? target : undefined)
  }

  onScopeDispose(onPersonBlocked(dropPerson))
  onScopeDispose(empty)

  return {
    shownRoots,
    total,
    nextCursor,
    isLoading,
    isSending,
    errorMessage,
    canRetry,
    replyTarget,
    resetRevision,
    draft,
    focus,
    focusRowId,
    focusId,
    releaseId,
    replies,
    threads,
    repliesOf,
    threadIdOf,
    empty,
    block,
    abandonPage,
    loadRoots,
    send,
    locateFocus,
    /** What was found before stays where it is. */
    locateMissingFocus: async () => void (focus.thread.value ?? (await locateFocus())),
    loadMoreReplies: (rootId: string) => replies.load(rootId, { more: true }),
    retryReplies: (rootId: string) => replies.load(rootId, { more: threads.value.get(rootId)?.hasAskedForMore }),
  }
}
