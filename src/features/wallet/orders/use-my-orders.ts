/*
 * Keeps a paged list for each kind of order and shows the state of the chosen tab's list. A
 * refresh needs the page shown, the session allowed and a tab other than the sponsor one, so the
 * handlers for showing and for a change of session set their flags before they ask for it. Hiding
 * the page stops the lists.
 */
import { computed, shallowRef } from 'vue'
import { createListGroup } from '@/components/list/list-group'
import { createPagedList } from '@/components/list/paged-list'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { withQuery } from '@/lib/query'
import { onHide, onShow, usePage } from '@/platform/page-host'
import { ORDER_LIST_KINDS, type OrderKind } from './order-item'
import { fetchOrders, ORDER_LISTS, type OrderPage, type OrderPageFailure } from './order-lists'

export type OrderTab = OrderKind | 'sponsor'
export const ORDER_TABS: readonly { id: OrderTab; label: string }[] = [
  ...(Object.keys(ORDER_LISTS) as OrderKind[]).map((id) => ({ id, label: ORDER_LISTS[id].label })),
  { id: 'sponsor', label: '我赞助' },
]

function tabFromQuery(name: string | undefined): OrderTab {
  // A missing or unknown name falls back to the hot-promo tab.
  return ORDER_TABS.find(({ id }) => id === name)?.id ?? 'hot-promo'
}

/** All that somebody has bought, but for what they gave to others: that has a list of its own. */
export function useMyOrders() {
  const page = usePage()
  const isAllowed = shallowRef(false)
  const isShown = shallowRef(false)
  /** Counts them. */
  const visits = shallowRef(0)
  const tab = shallowRef(tabFromQuery(page.options.tab))

  const lists = createListGroup((kind: OrderKind) =>
    createPagedList<OrderPage, OrderPageFailure>({
      owner: readSessionOwner,
      keyOf: ({ id }) => id,
      read: ({ cursor }) => fetchOrders(kind, cursor),
      judge: ({ reason }) => (reason === 'unavailable' ? 'clear' : undefined),
    }),
  )
  // The sponsor tab has no list here and borrows the hot-promo one, so that `list` has a state to
  // give there too.
  const listOf = (one: OrderTab) => lists.of(one === 'sponsor' ? 'hot-promo' : one)
  const list = computed(() => listOf(tab.value).state.value)

  function read(): void {
    if (!isShown.value || !isAllowed.value || tab.value === 'sponsor') return
    // Refreshes each kind, not just the chosen one: going from one order tab to another then needs
    // no reading.
    for (const kind of ORDER_LIST_KINDS) void lists.of(kind).refresh()
  }

  /** Somebody else is signed in now, or nobody. */
  usePageVisit(() => {
    lists.sync()
    isAllowed.value = readSessionOwner() !== ''
    read()
  })
  onShow(() => {
    isShown.value = true
    visits.value += 1
    isAllowed.value = requireConsumerSession(withQuery('/pages/me/my-orders', { tab: tab.value }))
    read()
  })
  onHide(() => {
    isShown.value = false
    lists.stop()
  })

  return {
    isAllowed,
    isShown,
    visits,
    tab,
    list,
    selectTab(next: OrderTab): void {
      // Taken before the tab changes: `read` does nothing on the sponsor tab, so the lists may
      // still be unread when it is left.
      const hasNoOrders = tab.value === 'sponsor'
      tab.value = next
      if (hasNoOrders) read()
    },
    loadMore: () => void listOf(tab.value).loadMore(),
    /** Does again what failed. */
    retry(): void {
      if (list.value.failed?.load === 'more') void listOf(tab.value).retry()
      else read()
    },
  }
}
