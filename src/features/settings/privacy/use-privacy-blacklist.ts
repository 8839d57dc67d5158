import { computed, shallowRef } from 'vue'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { createPagedList } from '@/components/list/paged-list'
import { listEndOf } from '@/components/list/list-end'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { showModal } from '@/platform/messages'
import { onShow, usePage } from '@/platform/page-host'
import { listPrivacyBlacklist, removeFromPrivacyBlacklist, type PrivacyBlacklistEntry } from './privacy-calls'

/** Whom somebody has blocked, and how they are let back. */
export function usePrivacyBlacklist() {
  const page = usePage()
  const removing = shallowRef<string | null>(null)
  const failure = shallowRef('')
  /** How many have left since the last page was read: those below them have moved up on the server. */
  const removed = shallowRef(0)

  const list = createPagedList({
    owner: readSessionOwner,
    keyOf: ({ userId }: PrivacyBlacklistEntry) => userId,
    async read({ cursor }: { cursor: number | null }) {
      failure.value = ''
      const known = removed.value
      const outcome = await listPrivacyBlacklist(cursor === null ? 1 : pageAfter(cursor))
      if (!outcome.ok) return outcome
      // Whoever has left meanwhile may still be counted in the answer.
      removed.value -= known
      const { hasMore, page: number, pageSize } = outcome.data
      return { ok: true, data: { ...outcome.data, nextCursor: hasMore ? number * pageSize : null } } as const
    },
  })
  const pageAfter = (seen: number): number => {
    const pageSize = list.state.value.page?.pageSize ?? 1
    return Math.floor((seen - removed.value) / pageSize) + 1
  }

  async function remove({ userId, displayName }: PrivacyBlacklistEntry): Promise<void> {
    if (removing.value) return
    const content = `确定要解除对「${displayName}」的拉黑吗？`
    const isMeant = (await showModal({ title: '解除拉黑', content, confirmText: '解除' })) === 'confirmed'
    if (!isMeant || removing.value) return
    const owner = readSessionOwner()
    removing.value = userId
    failure.value = ''
    const problem = await removeFromPrivacyBlacklist(userId)
    removing.value = null
    if (owner !== readSessionOwner()) return
    if (problem) failure.value = problem
    else {
      removed.value += 1
      list.edit((items) => items.filter((one) => one.userId !== userId))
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
    total: computed(() => Math.max(0, (list.state.value.page?.total ?? 0) - removed.value)),
    more: computed(() => listEndOf(list.state.value)),
    loadMore: () => void list.loadMore(),
    retry: () => void list.retry(),
  }
}
