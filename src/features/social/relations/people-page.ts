import { onScopeDispose } from 'vue'
import { answerOf } from '@/components/list/read-rows'
import { onPersonBlocked } from '@/features/support/blocked-people'

interface NumberedPage {
  readonly page: number
  readonly hasMore: boolean
}

/**
 * Reads one of the numbered pages in which people come, in the form that `createPagedList` takes. The caller has the words for a
 * failure.
 */
export const readPeople = <Page extends NumberedPage>(reading: Promise<Page>) =>
  answerOf(reading.then((page) => ({ ...page, nextCursor: page.hasMore ? page.page + 1 : null })))

/**
 * Numbered pages move up when somebody leaves: then `createPagedList` reads the list from its top. Who is new only moves them
 * down, and stands at the top after the next refresh.
 */
export const hasMoved = (before: { total: number }, now: { total: number }): boolean => now.total < before.total

interface PeopleList<Person extends { userId: string }> {
  readonly state: { readonly value: { readonly items: readonly Person[] } }
  edit(change: (people: readonly Person[]) => readonly Person[]): void
}

/**
 * A person who gets blocked leaves the list at once: it may lie below the page where that happens. `readAnew` is for numbered
 * pages, where everybody below has moved up.
 */
export function leaveOutBlocked<Person extends { userId: string }>(
  list: PeopleList<Person>,
  readAnew?: () => unknown,
): void {
  const stop = onPersonBlocked(({ userId }) => {
    const wasListed = list.state.value.items.some((one) => one.userId === userId)
    list.edit((people) => people.filter((one) => one.userId !== userId))
    if (wasListed) readAnew?.()
  })
  onScopeDispose(stop, true)
}
