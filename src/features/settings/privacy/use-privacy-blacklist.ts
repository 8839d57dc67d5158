/*
 * Runs the list of blocked people: it is refreshed at each show, read page by page, and shortened
 * when somebody is let back. A removal asks first, then tells the server, and only after success
 * takes the person off the shown list and refreshes it. Reading and removing share `failure`, and
 * each clears it at its start.
 */
import { computed, shallowRef } from 'vue'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { createPagedList } from '@/components/list/paged-list'
import { listEndOf } from '@/components/list/list-end'
import { tellFailure } from '@/features/account/tell-failure'
import { hasMoved } from '@/features/social/relations/people-page'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { showModal } from '@/platform/messages'
import { onShow, usePage } from '@/platform/page-host'
import { listPrivacyBlacklist, removeFromPrivacyBlacklist, type PrivacyBlacklistEntry } from './privacy-calls'

/** Whom somebody has blocked, and how they are let back. */
export function usePrivacyBlacklist() {
  const page = usePage()
  // The id of the person being let back, or null. While it is set, no other removal starts.
  const removing = shallowRef<string | null>(null)
  const failure = shallowRef('')

  const list = createPagedList({
    owner: readSessionOwner,
    keyOf: ({ userId }: PrivacyBlacklistEntry) => userId,
    hasMoved,
    // The cursor is a page number, null for the start. If page 1 has more behind it, the next
    // cursor is 2; on the last page it is null.
    async read({ cursor }: { cursor: number | null }) {
      failure.value = ''
      const outcome = await listPrivacyBlacklist(cursor ?? 1)
      if (!outcome.ok) return outcome
      const { hasMore, page: number } = outcome.data
      return { ok: true, data: { ...outcome.data, nextCursor: hasMore ? number + 1 : null } } as const
    },
  })

  async function remove({ userId, displayName }: PrivacyBlacklistEntry): Promise<void> {
    if (removing.value) return
    const content = `确定要解除对「${displayName}」的拉黑吗？`
    const isMeant = (await showModal({ title: '解除拉黑', content, confirmText: '解除' })) === 'confirmed'
    // Looked at again, because another removal may have begun while the question was open.
    if (!isMeant || removing.value) return
    const owner = readSessionOwner()
    removing.value = userId
    failure.value = ''
    const problem = await tellFailure(displayName, removeFromPrivacyBlacklist(userId), () => true)
    removing.value = null
    // After a change of account, neither the problem nor the edit concerns the person now signed
    // in. `removing` is freed before this, or nobody could be let back any more.
    if (owner !== readSessionOwner()) return
    if (problem) failure.value = problem
    else {
      // The person disappears at once, without waiting. The refresh is still needed, since the
      // server's pages have moved up: whoever was 51st now belongs to the first page of 50.
      list.edit((items) => items.filter((one) => one.userId !== userId))
      void list.refresh()
    }
  }

  onShow(() => {
    if (requireConsumerSession(currentRouteForRedirect(page))) void list.refresh()
  })

  return {
    removing,
    failure,
    remove,
    list: list.state,
    total: computed(() => {
      // The server's total, less those taken out here since it was read: with a total of 60, 50
      // items read and 49 still shown, it is 60 - (50 - 49) = 59. Before the first reading it is
      // 0.
      const { page: read, items } = list.state.value
      return read ? read.total - (read.items.length - items.length) : 0
    }),
    more: computed(() => listEndOf(list.state.value)),
    loadMore: () => void list.loadMore(),
    retry: () => void list.retry(),
  }
}
