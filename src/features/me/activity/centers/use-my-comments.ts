import { computed, shallowRef } from 'vue'
import { readSessionOwner } from '@/features/account/session-currency'
import { appendMyCommentsPage, fetchMyCommentsPage, type MyCommentEntry } from '../my-comments'
import { createTabbedCursorList } from '../tabbed-cursor-list'
import { commentCardOf } from './comment-cards'

type CommentTab = 'review' | 'comment'

/** What somebody has said of works. Both tabs are read together, so nobody waits at a switch. */
export function useMyComments() {
  const list = createTabbedCursorList<CommentTab, MyCommentEntry>({
    initialTab: 'review',
    keyOf: ({ commentId }) => commentId,
    merge: appendMyCommentsPage,
    fetch: (category, page) => fetchMyCommentsPage({ ...page, category }),
  })
  /** On the first visit, and after a change of account, the page waits for both tabs. */
  const isStarting = shallowRef(true)
  let owner = ''

  async function show(): Promise<void> {
    const isOwn = owner === readSessionOwner()
    if (!isOwn) isStarting.value = true
    owner = readSessionOwner()
    await list.refresh('review', 'comment')
    isStarting.value = false
  }

  return {
    list,
    show,
    items: computed(() => list.items.value.map(commentCardOf)),
    view: computed(() => (isStarting.value ? { ...list.view.value, phase: 'loading' as const } : list.view.value)),
  }
}
