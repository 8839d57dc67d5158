import { computed, onScopeDispose, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { whileSame } from '@/lib/while-same'
import { showToast } from '@/platform/messages'
import { usePageClock } from '@/platform/page-clock'
import { createUuid } from '@/platform/random'
import { clearHistory } from '../clear-history'
import { appendHistoryPage, fetchHistoryPage, type HistoryEntry } from '../history'
import { createTabbedCursorList } from '../tabbed-cursor-list'
import { groupByDay } from './history-days'
import { contentKindOf, type WorkTab } from './work-tabs'

/** What somebody has watched and read, until they clear it. */
export function useHistoryCenter() {
  const now = usePageClock()
  const list = createTabbedCursorList<WorkTab, HistoryEntry>({
    initialTab: 'all',
    keyOf: ({ cursor }) => cursor,
    merge: appendHistoryPage,
    fetch: (tab, page) => fetchHistoryPage({ ...page, contentKind: contentKindOf(tab) }),
  })
  const notice = shallowRef('')
  /** Whether the person who was asked to confirm is still there; null while nobody is asked. */
  const isAskedStill = shallowRef<(() => boolean) | null>(null)
  let isClearing = false
  let isOpen = true
  onScopeDispose(() => (isOpen = false))

  function askToClear(): void {
    if (!isClearing && list.items.value.length > 0) {
      isAskedStill.value = whileSame(captureSessionCurrency(), () => isOpen)
    }
  }

  async function clear(): Promise<void> {
    const isStill = isAskedStill.value
    isAskedStill.value = null
    if (!isStill?.() || isClearing) return
    isClearing = true
    const result = await clearHistory({ reason: 'user_requested_clear', idempotencyKey: createUuid() })
    isClearing = false
    if (!isStill()) return
    notice.value = result.ok ? `已清空 ${result.data.deletedCount} 条记录` : ''
    if (result.ok) return list.empty()
    showToast({ text: result.message })
    // It may have been cleared all the same.
    if (result.kind === 'unknown') await list.refresh()
  }

  return {
    list,
    days: computed(() => groupByDay(list.items.value, new Date(now.value))),
    notice,
    isAsking: computed(() => isAskedStill.value !== null),
    askToClear,
    clear,
    cancel: (): void => void (isAskedStill.value = null),
    select(tab: WorkTab): void {
      notice.value = ''
      list.select(tab)
    },
  }
}
