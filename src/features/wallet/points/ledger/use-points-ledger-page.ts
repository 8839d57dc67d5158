/*
 * Holds the state of the points ledger page: the balance, the open tab with its category, the
 * selected line, and one paged list for each tab and category that is looked at. Showing the page
 * checks the session, begins a visit, expires the lists and then reads the balance and the current
 * list side by side. When the session's owner changes, the state is reset, and it is read again
 * only if the page is shown and somebody is signed in.
 */
import { computed, shallowRef } from 'vue'
import { createListGroup } from '@/components/list/list-group'
import { createPagedList } from '@/components/list/paged-list'
import { answerOf, type AnyFailure } from '@/components/list/read-rows'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onBackRequest, onHide, onShow, openPage, usePage } from '@/platform/page-host'
import { fetchPointsBalance, type PointsBalance } from '../../points-balance'
import { fetchPointsLedger, type LedgerQuery, type PointsLedgerItem } from '../points-ledger'

export type LedgerTab = LedgerQuery['kind']
export const LEDGER_CATEGORIES = {
  increase: [
    { id: 'all', label: '全部' },
    { id: 'activity', label: '活动积分' },
    { id: 'purchased', label: '增购积分' },
  ],
  consume: [
    { id: 'all', label: '全部' },
    { id: 'consumed', label: '创作消耗' },
    { id: 'refunded', label: '退款回收' },
    { id: 'reset', label: '积分重置' },
  ],
} as const
export type LedgerCategory = (typeof LEDGER_CATEGORIES)[LedgerTab][number]['id']

export interface LedgerRows {
  items: readonly PointsLedgerItem[]
  nextCursor: string | null
}

/** One's points: what there is, and where they came from and went. Each tab and category has a list of its own. */
export function usePointsLedgerPage() {
  const page = usePage()
  const isAllowed = shallowRef(false)
  const tab = shallowRef<LedgerTab>('increase')
  // Each tab keeps its own category, so coming back to a tab finds the earlier choice.
  const categories = shallowRef<Readonly<Record<LedgerTab, LedgerCategory>>>({ increase: 'all', consume: 'all' })
  const balance = shallowRef<PointsBalance | null>(null)
  const isBalanceLoading = shallowRef(false)
  const balanceError = shallowRef('')
  /** The one whose details are shown. */
  const selected = shallowRef<PointsLedgerItem | null>(null)
  const visit = usePageVisit(startAnew)
  // Keeps a change of owner from starting requests for a hidden page.
  let isShown = false

  const lists = createListGroup((name: string) =>
    createPagedList<LedgerRows, AnyFailure>({
      owner: readSessionOwner,
      keyOf: ({ id }) => id,
      read({ cursor }) {
        // The list's name is its query: "consume:refunded" gives the kind consume and the category
        // refunded. The names built in `list` below must keep this form.
        const [kind, category] = name.split(':')
        const ledger = fetchPointsLedger({ kind, category, cursor } as LedgerQuery)
        return answerOf(
          ledger.then(({ items, hasMore, nextCursor }) => ({ items, nextCursor: hasMore ? nextCursor : null })),
        )
      },
    }),
  )
  const list = computed(() => lists.of(`${tab.value}:${categories.value[tab.value]}`))

  async function readBalance(): Promise<void> {
    // Taken before the request, so that an answer belonging to an earlier visit changes nothing.
    const isCurrent = visit.capture()
    isBalanceLoading.value = true
    balanceError.value = ''
    // A failure becomes null. A balance that is already known then stays, and the error is told
    // only where there is none.
    const known = await fetchPointsBalance().catch(() => null)
    if (!isCurrent()) return
    isBalanceLoading.value = false
    if (known) balance.value = known
    else if (!balance.value) balanceError.value = '余额暂时无法加载'
  }

  function read(): void {
    // The visit has to begin first, because readBalance captures it straight away.
    visit.begin()
    lists.expire()
    void readBalance()
    void list.value.ensure()
  }

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    lists.sync()
    balance.value = null
    balanceError.value = ''
    selected.value = null
    tab.value = 'increase'
    categories.value = { increase: 'all', consume: 'all' }
    if (isShown && readSessionOwner()) read()
  }

  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    if (isAllowed.value) read()
  })
  onHide(() => {
    isShown = false
    lists.stop()
  })
  // The way back first closes what lies on top.
  onBackRequest((origin) => {
    // Other origins, and a page without open details, are left to the usual way back.
    if (origin !== 'user' || !selected.value) return false
    selected.value = null
    return true
  })

  return {
    isAllowed,
    tab,
    balance,
    balanceError,
    selected,
    readBalance,
    isBalanceLoading: computed(() => isBalanceLoading.value && !balance.value),
    category: computed(() => categories.value[tab.value]),
    list: computed(() => list.value.state.value),
    selectTab(next: LedgerTab): void {
      tab.value = next
      // `list` is computed from the tab, so here it is already the list of the new one.
      void list.value.ensure()
    },
    selectCategory(next: LedgerCategory): void {
      // Needs a new object: a shallowRef doesn't notice a change inside its value.
      categories.value = { ...categories.value, [tab.value]: next }
      void list.value.ensure()
    },
    loadMore: () => void list.value.loadMore(),
    retry: () => void list.value.retry(),
    open(record: PointsLedgerItem): void {
      // A line that carries a failed order leads to that order's page instead of showing details
      // here.
      if (!('failedOrderId' in record)) selected.value = record
      else void openPage('/pages/me/points-success', { orderId: record.failedOrderId, from: 'points-records' })
    },
  }
}
