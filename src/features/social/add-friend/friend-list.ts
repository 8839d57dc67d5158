/*
 * Reads the user's friends page by page, optionally narrowed by a text. loadFriends() decides
 * between a fresh list, a further page and a repeated one, and the computed values are views of
 * the one paged list.
 */
import { computed, ref } from 'vue'
import { createPagedList } from '@/components/list/paged-list'
import { hasMoved, leaveOutBlocked, readPeople } from '../relations/people-page'
import type { RelationshipPage } from '../relations/relationship-page'
import { loadStateOf, type AddFriendContext } from './add-friend-context'

export interface FriendOperations {
  /** Throws when they can't be read. */
  friends(text: string, page: number): Promise<RelationshipPage>
}

/** The friends that one has. Those that are shown stay until the others that were searched for are there. */
export function createFriendList({ owner, say }: AddFriendContext, operations: FriendOperations) {
  const friendsQuery = ref('')
  // The text of the latest read. Further pages use it instead of friendsQuery, which may have
  // changed while the user types.
  let asked = ''
  const list = createPagedList({
    read: ({ cursor }: { cursor: number | null }) => readPeople(operations.friends(asked, cursor ?? 1)),
    keyOf: ({ userId }) => userId,
    owner,
    hasMoved,
  })
  leaveOutBlocked(list, list.refresh)
  const hasMore = computed(() => list.state.value.nextCursor !== null)

  function reset(): void {
    friendsQuery.value = ''
    list.clear()
  }

  async function loadFriends(more = false): Promise<void> {
    const { running, failed } = list.state.value
    if (!owner() || (more && (running || !hasMore.value))) return
    say('')
    const text = friendsQuery.value.trim()
    // A further page must belong to the same text. With 猫 loaded and 顾 typed, even
    // loadFriends(true) refreshes from page 1. After a failed further page, a plain loadFriends()
    // repeats that page; after a failed first page the list is refreshed.
    const isNextPage = text === asked && (failed ? failed.load === 'more' : more)
    asked = text
    await (!isNextPage ? list.refresh() : failed ? list.retry() : list.loadMore())
  }

  return {
    friendsQuery,
    reset,
    loadFriends,
    friends: computed(() => list.state.value.items),
    friendsState: computed(() => loadStateOf(list.state.value)),
    friendsTotal: computed(() => list.state.value.page?.total ?? null),
    friendsHasMore: hasMore,
  }
}
