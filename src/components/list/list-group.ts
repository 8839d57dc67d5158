import type { PagedList } from './paged-list'

type Groupable = Pick<PagedList<never>, 'expire' | 'stop' | 'clear' | 'sync'>

/** One list for each tab or filter, made when it is first looked at. */
export function createListGroup<Tab extends string, List extends Groupable>(create: (tab: Tab) => List) {
  const lists = new Map<Tab, List>()
  const forAll = (act: (list: List) => void) => (): void => lists.forEach(act)
  return {
    of(tab: Tab): List {
      const list = lists.get(tab) ?? create(tab)
      lists.set(tab, list)
      return list
    },
    expire: forAll((list) => list.expire()),
    stop: forAll((list) => list.stop()),
    clear: forAll((list) => list.clear()),
    sync: forAll((list) => list.sync()),
  }
}
