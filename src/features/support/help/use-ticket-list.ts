/*
 * Shows the signed-in user's tickets of one kind, page by page, with a separate paged list for
 * each status filter. `filter` picks the list, and a change of filter makes sure the picked one is
 * loaded. Session changes are passed on to the whole group, and hiding the page stops its reading.
 */
import { computed, shallowRef, watch } from 'vue'
import { createListGroup } from '@/components/list/list-group'
import { createPagedList } from '@/components/list/paged-list'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import { useSignedInPage } from '@/features/account/use-signed-in-page'
import { onHide, usePage } from '@/platform/page-host'
import { onScopeDispose } from 'vue'
import { listMyTickets } from '../support-client'
import type { SupportTicket, SupportTicketPage } from '../support-records'
import type { SupportResult } from '../support-failure'

export type TicketFilter = 'all' | 'pending' | 'resolved'

/** One's own words to the support, or one's reports. Each filter keeps its rows while others are looked at. */
export function useTicketList() {
  // Anything but "report" in the page options counts as feedback.
  const kind: SupportTicket['kind'] = usePage().options.kind === 'report' ? 'report' : 'feedback'
  const filter = shallowRef<TicketFilter>('all')

  const lists = createListGroup((status: string) =>
    createPagedList<SupportTicketPage, Extract<SupportResult<never>, { ok: false }>>({
      owner: readSessionOwner,
      keyOf: ({ ticketId }) => ticketId,
      // A "forbidden" answer clears the rows; other failures are left to the list's own handling.
      judge: ({ kind }) => (kind === 'forbidden' ? 'clear' : undefined),
      // The first page has no cursor and starts at 0. For "all" the spread adds no status, so the
      // server doesn't filter.
      read: ({ cursor }) =>
        listMyTickets({ kind, afterCursor: cursor ?? 0, ...(status !== 'all' && { status: status as 'resolved' }) }),
    }),
  )
  const list = computed(() => lists.of(filter.value))
  watch(filter, () => void list.value.ensure())
  onScopeDispose(subscribeSessionChanges(lists.sync))
  onHide(lists.stop)

  const isAllowed = useSignedInPage(() => {
    // Expired first, so that `ensure` reads again instead of settling for the rows it has.
    lists.expire()
    void list.value.ensure()
  })
  return {
    kind,
    filter,
    isAllowed,
    list: computed(() => list.value.state.value),
    loadMore: () => void list.value.loadMore(),
    retry: () => void list.value.retry(),
  }
}
