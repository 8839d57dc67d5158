import { onScopeDispose, ref, shallowRef } from 'vue'
import { isWrittenBy, onPersonBlocked } from '@/features/support/blocked-people'
import { isBlocking } from '../comments/comment-failures'
import { mergeComments } from '../comments/comment-lists'
import type { CommentItem, CommentsPage, CommentStatistics } from '../comments/comment-records'
import { listComments } from '../comments/comment-service'

interface ReviewList {
  items: readonly CommentItem[]
  statistics: CommentStatistics | null
  /** Unknown until a page has come. */
  total: number | null
  nextCursor: string | null
  /** A first page has come. */
  isInitialized: boolean
  /** Why there is nothing, or nothing more. */
  message: string
  isRetryable: boolean
}

const NOTHING: ReviewList = {
  items: [],
  statistics: null,
  total: null,
  nextCursor: null,
  isInitialized: false,
  message: '',
  isRetryable: true,
}
const PAGE_SIZE = 20

/** The reviews of a drama, page by page. `onBlocked` hears that the drama itself can't be shown. */
export function useReviewList(releaseId: () => string, onBlocked: (message: string) => void) {
  const list = shallowRef(NOTHING)
  const isLoading = ref(false)
  let hasFailedAtNext = false
  let request = 0

  const change = (changes: Partial<ReviewList>): void => void (list.value = { ...list.value, ...changes })

  async function load(cursor: string | null): Promise<void> {
    const own = ++request
    isLoading.value = true
    const answer = await listComments(releaseId(), { limit: PAGE_SIZE, kind: 'drama_review', cursor })
    if (own !== request) return
    isLoading.value = false
    if (!answer.ok && isBlocking(answer.error)) return onBlocked(answer.error.message)
    // A page that leads back to itself would be asked for without end.
    const isStuck = answer.ok && cursor !== null && answer.data.nextCursor === cursor
    if (answer.ok && !isStuck) return take(answer.data, cursor !== null)
    hasFailedAtNext = cursor !== null
    if (isStuck) change({ message: '剧评分页未更新，请重试', isRetryable: true })
    else if (hasFailedAtNext) change({ message: '这页剧评暂时加载失败，请重试', isRetryable: true })
    else if (!answer.ok) change({ message: answer.error.message, isRetryable: answer.error.retryable })
  }

  function take({ items, reviewStats: statistics, total, nextCursor }: CommentsPage, isNext: boolean): void {
    const all = isNext ? mergeComments(list.value.items, items) : items
    list.value = { ...NOTHING, items: all, statistics, total, nextCursor, isInitialized: true }
  }

  function loadNext(): void {
    const { nextCursor } = list.value
    if (nextCursor !== null && !isLoading.value) void load(nextCursor)
  }

  /** Without a message the list may be loaded anew. */
  function reset(message = ''): void {
    request += 1
    isLoading.value = false
    list.value = { ...NOTHING, message, isRetryable: !message }
  }

  const stopFollowingBlocks = onPersonBlocked((person) =>
    change({ items: list.value.items.filter((review) => !isWrittenBy(person, review)) }),
  )
  onScopeDispose(() => {
    stopFollowingBlocks()
    reset()
  })

  return {
    list,
    isLoading,
    loadNext,
    reset,
    loadFirst: () => load(null),
    hasFailedAtNext: () => hasFailedAtNext,
  }
}
