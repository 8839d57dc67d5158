/*
 * Joins the paged history, its grouping by day and a clearing in two steps. `askToClear` opens the
 * question and remembers in whose session it was asked; `clear` goes on only if the question was
 * open and that session still holds. The days are computed from the list and the page clock, so
 * their labels follow the time as well as the rows.
 */
import { computed, onScopeDispose, readonly, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { whileSame } from '@/lib/while-same'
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
  const isAsking = shallowRef(false)
  /** Whether the person who was asked to confirm is still there. */
  let isSamePerson = (): boolean => false
  // Holds off a second question and a second request while one is under way.
  let isClearing = false
  let isOpen = true
  onScopeDispose(() => (isOpen = false))

  function askToClear(): void {
    if (isClearing || list.items.value.length === 0) return
    // Captured when the question opens, not when it is answered, so a change of account in between
    // makes the answer void.
    isSamePerson = whileSame(captureSessionCurrency(), () => isOpen)
    isAsking.value = true
  }

  async function clear(): Promise<void> {
    // Read before the reset below. A second tap finds false here and sends nothing.
    const wasAsked = isAsking.value
    const isStill = isSamePerson
    isAsking.value = false
    if (!wasAsked || !isStill() || isClearing) return
    isClearing = true
    const clearing = clearHistory({ reason: 'user_requested_clear', idempotencyKey: createUuid() })
    const result = await tellFailure('浏览历史', clearing)
    isClearing = false
    // The wait may have outlasted the session or the scope; then neither the notice nor the list
    // is touched.
    if (!isStill()) return
    notice.value = result.ok ? `已清空 ${result.data.deletedCount} 条记录` : ''
    if (result.ok) return list.empty()
    // It may have been cleared all the same.
    if (result.kind === 'unknown') await list.refresh()
  }

  return {
    list,
    days: computed(() => groupByDay(list.items.value, new Date(now.value))),
    notice,
    isAsking: readonly(isAsking),
    askToClear,
    clear,
    cancel: (): void => void (isAsking.value = false),
    // The notice tells of a clearing just done, so it goes when another tab is chosen.
    select(tab: WorkTab): void {
      notice.value = ''
      list.select(tab)
    },
  }
}
