import { computed, onScopeDispose, ref } from 'vue'
import { createListGroup } from '@/components/list/list-group'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import { createAccountCursorList } from '@/features/consume/content/account-cursor-list'
import { chineseTextOr } from '@/lib/chinese-text'
import { createStrictList, pageOf, type StrictListOptions } from './strict-list'

/** How far the list of the chosen tab has come. */
export interface TabbedListView<Tab extends string> {
  tab: Tab
  phase: 'loading' | 'error' | 'ready'
  /** Why there is nothing more to see. */
  statusMessage: string
  canLoadMore: boolean
  isLoadingMore: boolean
}

type SharedOptions<Item> = Pick<StrictListOptions<Item>, 'keyOf' | 'merge'>

interface TabbedListOptions<Tab extends string, Item> extends SharedOptions<Item> {
  initialTab: Tab
  fetch(
    tab: Tab,
    ...options: Parameters<StrictListOptions<Item>['fetch']>
  ): ReturnType<StrictListOptions<Item>['fetch']>
}

/** One list of the viewer's own for each tab of a page. What was read for somebody else is never shown. */
export function createTabbedCursorList<Tab extends string, Item>(options: TabbedListOptions<Tab, Item>) {
  const { initialTab, fetch, ...shared } = options
  const tab = ref(initialTab) as { value: Tab }
  const lists = createListGroup((ofTab: Tab) =>
    createStrictList({
      ...shared,
      owner: readSessionOwner,
      fetch: (page) => fetch(ofTab, page),
      judge: ({ kind }) => (kind === 'forbidden' ? 'clear' : undefined),
    }),
  )
  const current = () => lists.of(tab.value)
  const state = computed(() => current().state.value)
  const isLoaded = computed(() => state.value.page !== null)
  /** A refresh that fails leaves the rows, and says nothing. */
  const error = computed(() => {
    const { failed } = state.value
    return failed && !(isLoaded.value && failed.load === 'first')
      ? chineseTextOr(failed.why.message, '加载失败，请重试')
      : ''
  })

  const stopListening = subscribeSessionChanges(lists.sync)
  onScopeDispose(() => {
    stopListening()
    lists.stop()
  })

  return {
    tab: computed(() => tab.value),
    items: computed(() => state.value.items),
    view: computed((): TabbedListView<Tab> => ({
      tab: tab.value,
      phase: isLoaded.value ? 'ready' : error.value ? 'error' : 'loading',
      statusMessage: error.value,
      canLoadMore: state.value.nextCursor !== null && state.value.running !== 'more',
      isLoadingMore: state.value.running === 'more',
    })),
    total: computed(() => state.value.page?.total ?? null),
    loadMore: () => current().loadMore(),
    retry: () => current().retry(),
    /** Other tabs are read anew when they are looked at, unless they are named. */
    async refresh(...tabs: Tab[]): Promise<void> {
      lists.expire()
      await Promise.all(Array.from(new Set([tab.value, ...tabs]), (one) => lists.of(one).refresh()))
    },
    select(next: Tab): void {
      tab.value = next
      void current().ensure()
    },
    /** Nothing is left in any tab. Reads that are under way no longer count. */
    empty(): void {
      lists.clear()
      current().put(pageOf(createAccountCursorList<Item>(readSessionOwner())))
    },
  }
}
