import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { failureFacts } from '@/api/api-client-error'
import { listEndOf, type ListEndState } from '@/components/list/list-end'
import { createPagedList } from '@/components/list/paged-list'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import { isOrderAccessLost } from '../../payments/order-payment'
import { fetchSponsorshipPage, type SponsorshipPage } from './sponsorship-calls'

interface Refusal {
  ok: false
  why: 'gone' | 'outdated' | 'failed'
}

function refusalOf(error: unknown, cursor: string | null): Refusal {
  if (isOrderAccessLost(error)) return { ok: false, why: 'gone' }
  const isOutdated = cursor !== null && failureFacts(error).status === 422
  return { ok: false, why: isOutdated ? 'outdated' : 'failed' }
}

/**
 * What somebody has given for stories. It is read while it is shown, and quietly again with each new `version`; the pages
 * that were loaded stay.
 */
export function useSponsorshipHistory(isActive: () => boolean, version: () => number) {
  /** The server refuses to go on from where the list ends. */
  const isOutdated = shallowRef(false)
  let readVersion = -1

  const list = createPagedList<SponsorshipPage, Refusal>({
    owner: readSessionOwner,
    keyOf: ({ orderId }) => orderId,
    async read({ cursor }) {
      try {
        const data = await fetchSponsorshipPage(cursor)
        return { ok: true, data }
      } catch (error) {
        return refusalOf(error, cursor)
      }
    },
    judge({ why }) {
      if (why === 'outdated') isOutdated.value = true
      return { gone: 'clear', outdated: 'restart', failed: undefined }[why] as 'clear' | 'restart' | undefined
    },
    joins: (before, now) => now.nextCursor !== null && now.nextCursor === before.nextCursor,
  })

  async function refresh(): Promise<boolean> {
    const asked = version()
    const hasWorked = await list.refresh()
    if (hasWorked) isOutdated.value = false
    // What failed isn't tried again by itself; what was dropped is.
    if (hasWorked || list.state.value.failed) readVersion = asked
    return hasWorked
  }
  function ensure(): void {
    if (isActive() && readVersion !== version()) void refresh()
  }

  watch(
    [isActive, version],
    ([active, next], [, last]) => {
      if (!active || next !== last) list.stop()
      ensure()
    },
    { immediate: true },
  )
  let owner = readSessionOwner()
  onScopeDispose(
    subscribeSessionChanges(() => {
      if (readSessionOwner() === owner) return
      owner = readSessionOwner()
      list.clear()
      isOutdated.value = false
      readVersion = -1
      ensure()
    }),
  )

  const end = computed((): ListEndState => {
    if (!isOutdated.value) return listEndOf(list.state.value)
    return list.state.value.running ? 'loading' : 'failed'
  })

  return {
    list: list.state,
    end,
    isOutdated,
    loadMore: () => void list.loadMore(),
    async retry(): Promise<void> {
      const { page, failed } = list.state.value
      if (!isOutdated.value && failed?.load === 'more') return void list.retry()
      const hasWorked = await refresh()
      if (!hasWorked && page && list.state.value.failed?.load === 'first') showScopedToast('赞助记录暂时无法刷新')
    },
  }
}
