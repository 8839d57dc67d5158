import { computed, onScopeDispose, ref } from 'vue'
import { createPagedList } from '@/components/list/paged-list'
import { isWrittenBy, onPersonBlocked } from '@/features/support/blocked-people'
import { commentFailure, isBlocking } from '../comments/comment-failures'
import { listComments, type ListCommentsResult } from '../comments/comment-service'

const PAGE_SIZE = 20

/** The reviews of a drama, page by page. `onBlocked` hears that the drama itself can't be shown. */
export function useReviewList(releaseId: () => string, onBlocked: (message: string) => void) {
  /** Why there are no reviews, and never will be. */
  const obstacle = ref('')

  const reviews = createPagedList({
    read: ({ cursor }: { cursor: string | null }) => read(cursor),
    keyOf: ({ commentId }) => commentId,
  })

  async function read(cursor: string | null): Promise<ListCommentsResult> {
    const answer = await listComments(releaseId(), { limit: PAGE_SIZE, kind: 'drama_review', cursor })
    if (answer.ok || cursor === null || isBlocking(answer.error)) return answer
    return { ...commentFailure('unknown', '这页剧评暂时加载失败，请重试', true), status: answer.status }
  }

  const list = computed(() => {
    const { items, nextCursor, page, failed } = reviews.state.value
    const { message = '', retryable = true } = failed?.why.error ?? {}
    return {
      items,
      nextCursor,
      statistics: page?.reviewStats ?? null,
      /** Unknown until a page has come. */
      total: page?.total ?? null,
      /** A first page has come. */
      isInitialized: page !== null,
      /** Why there is nothing, or nothing more. */
      message: obstacle.value || message,
      isRetryable: !obstacle.value && retryable,
    }
  })

  /** With a message nothing more can be loaded. */
  function reset(message = ''): void {
    reviews.clear()
    obstacle.value = message
  }

  async function follow(load: Promise<boolean>): Promise<void> {
    await load
    const { why } = reviews.state.value.failed ?? {}
    if (why && isBlocking(why.error)) onBlocked(why.error.message)
  }

  onScopeDispose(
    onPersonBlocked((person) => reviews.edit((items) => items.filter((review) => !isWrittenBy(person, review)))),
  )

  return {
    list,
    isLoading: computed(() => reviews.state.value.running !== null),
    loadNext: () => void follow(reviews.loadMore()),
    reset,
    loadFirst: () => follow(reviews.refresh()),
    hasFailedAtNext: () => reviews.state.value.failed?.load === 'more',
    retryNext: () => void follow(reviews.retry()),
  }
}
