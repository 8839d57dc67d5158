/*
 * Ties a paged list of friend requests to the person who is signed in. Each show of the page runs
 * `admit`, which compares the viewer with `owner` and starts afresh only if they differ. A session
 * change empties the list at once, and asks for admission again only while the page is on screen.
 */
import { computed, onScopeDispose, ref } from 'vue'
import { isAwaited } from '@/components/list/list-end'
import { createPagedList } from '@/components/list/paged-list'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onShow, usePage } from '@/platform/page-host'
import type { listIncomingFriendRequests } from './friend-request-lists'
import { hasMoved, leaveOutBlocked, readPeople } from './people-page'

interface RequestListOptions {
  read: typeof listIncomingFriendRequests
  failedText: string
  /** Somebody sees the page who didn't see it before. Without it the list is read. */
  begin?(): void
  /** Nothing of the last person may stay. */
  forget?(): void
}

/** The signed-in person's friend requests, from the first page on. Call it in the page's setup. */
export function useRequestList({ read, failedText, begin, forget }: RequestListOptions) {
  const page = usePage()
  const isAdmitted = ref(false)
  const text = ref('')
  /** For whom the page was opened. */
  let owner = ''
  // Keeps a hidden page from demanding a sign-in; its next show does that.
  let isShown = false

  const list = createPagedList({
    // No cursor means the first page.
    read: ({ cursor, query }: { cursor: number | null; query: string }) =>
      readPeople(read({ query, page: cursor ?? 1 })),
    keyOf: ({ requestId }) => requestId,
    owner: readSessionOwner,
    query: () => text.value,
    hasMoved,
  })
  const { state } = list
  leaveOutBlocked(list, list.refresh)

  function admit(): void {
    isAdmitted.value = requireConsumerSession(currentRouteForRedirect(page))
    const viewer = isAdmitted.value ? readSessionOwner() : ''
    // Coming back as the same person keeps the rows and the typed text. A visitor who wasn't
    // admitted, before or now, ends here too, as both are ''.
    if (viewer === owner) return
    // Has to run before `owner` is set, because it empties `owner` as well.
    leave()
    owner = viewer
    if (!viewer) return
    if (begin) begin()
    else void list.refresh()
  }
  function leave(): void {
    owner = text.value = ''
    list.clear()
    forget?.()
  }

  onShow(() => {
    isShown = true
    admit()
  })
  onHide(() => void (isShown = false))
  onScopeDispose(
    subscribeSessionChanges(() => {
      // Ignores changes while nobody owns the list, and new sessions of the same owner.
      if (!owner || readSessionOwner() === owner) return
      leave()
      if (isShown) admit()
    }),
  )

  return {
    isAdmitted,
    text,
    list,
    view: computed(() => ({
      items: state.value.items,
      total: state.value.page?.total ?? null,
      loading: isAwaited(state.value),
      hasMore: state.value.nextCursor !== null,
      statusMessage: state.value.failed ? failedText : '',
    })),
  }
}
