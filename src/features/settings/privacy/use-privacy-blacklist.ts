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
  const total = shallowRef(0)
  /** Since the page was last shown. An answer may still hold them. */
  const removed = new Set<string>()
  /** How many pages are shown. */
  let depth = 1
  /** Somebody has left: those below them have moved up on the server. */
  let hasMoved = false

  const list = createPagedList({
    owner: readSessionOwner,
    keyOf: ({ userId }: PrivacyBlacklistEntry) => userId,
    async read({ cursor, signal }: { cursor: number | null; signal: AbortSignal }) {
      failure.value = ''
      const isWhole = cursor === null || hasMoved
      const outcome = await readPages(isWhole ? 1 : cursor, cursor ?? depth)
      if (!outcome.ok) return outcome
      const { data } = outcome
      const items = data.items.filter(({ userId }) => !removed.has(userId))
      if (!signal.aborted) {
        total.value = data.total - (data.items.length - items.length)
        depth = data.page
        if (isWhole) hasMoved = false
      }
      return { ok: true, data: { ...data, items, nextCursor: data.hasMore ? data.page + 1 : null } } as const
    },
  })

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
      removed.add(userId)
      total.value -= 1
      hasMoved = true
      list.edit((items) => items.filter((one) => one.userId !== userId))
      if (list.state.value.running === 'more') depth += 1
      void list.refresh()
    }
  }

  onShow(() => {
    removed.clear()
    if (requireConsumerSession(currentRouteForRedirect(page))) void list.refresh()
  })

  return {
    removing,
    failure,
    remove,
    list: list.state,
    total,
    more: computed(() => listEndOf(list.state.value)),
    loadMore: () => void list.loadMore(),
    retry: () => void list.retry(),
  }
}

/** All from one page to another, as if they were one. */
async function readPages(first: number, last: number): ReturnType<typeof listPrivacyBlacklist> {
  const outcome = await listPrivacyBlacklist(first)
  if (!outcome.ok || !outcome.data.hasMore || first >= last) return outcome
  const rest = await readPages(first + 1, last)
  return rest.ok ? { ok: true, data: { ...rest.data, items: [...outcome.data.items, ...rest.data.items] } } : rest
}
