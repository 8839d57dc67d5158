/*
 * Keeps the list of sponsorships in step with three things: whether it is shown, the caller's
 * `version`, and who is signed in. A change in any of them ends in `ensure`, which reads only
 * while the list is shown and `readVersion` differs from `version`.
 */
import { computed, onScopeDispose, watch } from 'vue'
import { listEndOf } from '@/components/list/list-end'
import { createPagedList } from '@/components/list/paged-list'
import { answerOf } from '@/components/list/read-rows'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import { isOrderAccessLost } from '../../payments/order-payment'
import { fetchSponsorshipPage, type SponsorshipPage } from './sponsorship-calls'

/** What somebody has given for stories. It is read while it is shown, and quietly again with each new `version`. */
export function useSponsorshipHistory(isActive: () => boolean, version: () => number) {
  // The version last dealt with; -1 means none, so callers must not use it as a version.
  let readVersion = -1

  const list = createPagedList<SponsorshipPage, { ok: false; status?: number }>({
    owner: readSessionOwner,
    keyOf: ({ orderId }) => orderId,
    read: ({ cursor }) => answerOf(fetchSponsorshipPage(cursor)),
    judge: (why) => (isOrderAccessLost(why) ? 'clear' : undefined),
  })

  async function refresh(): Promise<boolean> {
    // Taken before the read: if the version moves on meanwhile, the two still differ and the list
    // is read again.
    const asked = version()
    const hasWorked = await list.refresh()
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
      // A session may change and still belong to the same person, whose rows then stay.
      if (readSessionOwner() === owner) return
      owner = readSessionOwner()
      list.clear()
      readVersion = -1
      ensure()
    }),
  )

  return {
    list: list.state,
    end: computed(() => listEndOf(list.state.value)),
    loadMore: () => void list.loadMore(),
    // A failed further page is asked for again by itself; anything else goes through `refresh`,
    // which also notes the version.
    retry: () => void (list.state.value.failed?.load === 'more' ? list.retry() : refresh()),
  }
}
