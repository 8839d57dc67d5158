import { onScopeDispose } from 'vue'
import { onPersonBlocked } from '@/features/support/blocked-people'

interface NumberedPage {
  readonly page: number
  readonly hasMore: boolean
}

/** People come in numbered pages, and whoever asks has the words for a failure. Both as `createPagedList` wants them. */
export async function readPeople<Page extends NumberedPage>(
  reading: Promise<Page>,
): Promise<{ ok: true; data: Page & { nextCursor: number | null } } | { ok: false; error: unknown }> {
  try {
    const page = await reading
    return { ok: true, data: { ...page, nextCursor: page.hasMore ? page.page + 1 : null } }
  } catch (error) {
    return { ok: false, error }
  }
}

interface PeopleList<Person extends { userId: string }> {
  edit(change: (people: readonly Person[]) => readonly Person[]): void
}

/** Whoever is blocked leaves the list at once: it may lie below the page where that happens, and isn't read again then. */
export function leaveOutBlocked<Person extends { userId: string }>(list: PeopleList<Person>): void {
  const stop = onPersonBlocked(({ userId }) => list.edit((people) => people.filter((one) => one.userId !== userId)))
  onScopeDispose(stop, true)
}
