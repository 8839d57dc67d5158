/*
 * Holds the stories and their promo videos as refs and loads the two side by side. `load` clears
 * the message, shows the loading state and lets `paint` and `loadPromos` fill in what arrives. The
 * phase of the list is worked out anew each time from items, message and loading. A failed load
 * leaves the earlier items in place.
 */
import { shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { chineseTextOr } from '@/lib/chinese-text'
import { listLoadState, type ListLoadState } from '@/lib/list-state'
import { loadMyNovels } from '../../publishing/dramas/my-works'
import { fetchCreatorPromoSummaries, type CreatorPromoSummary } from '../../publishing/dramas/promo-summaries'
import type { WorkItem } from '../work-item'
import type { WorksResult } from '../works-loaders'

/** The stories of the signed-in person, and their promo videos. */
export function useMyNovels() {
  const works = shallowRef<readonly WorkItem[]>([])
  const phase = shallowRef<ListLoadState>('loading')
  const statusMessage = shallowRef<string | null>(null)
  const promos = shallowRef<readonly CreatorPromoSummary[]>([])
  const promoPhase = shallowRef<'loading' | 'ready' | 'error'>('loading')
  let running: { promise: Promise<unknown>; isCurrent: () => boolean } | undefined

  // Reads `works` and `statusMessage`, so both must be set before the call.
  const settle = (loading: boolean): void => {
    phase.value = listLoadState({ itemCount: works.value.length, loading, error: statusMessage.value })
  }

  function paint(result: WorksResult<WorkItem[]>): void {
    if (result.ok) works.value = result.data
    statusMessage.value = result.ok ? null : chineseTextOr(result.message, '作品列表暂不可用')
    settle(false)
  }

  // Catches its own failures, so promos that can't be read don't make `load` reject.
  async function loadPromos(isCurrent: () => boolean): Promise<void> {
    try {
      const summaries = await fetchCreatorPromoSummaries()
      // The session may have changed during the wait; a late answer is then dropped.
      if (!isCurrent()) return
      promos.value = summaries
      promoPhase.value = 'ready'
    } catch {
      if (isCurrent()) promoPhase.value = 'error'
    }
  }

  /** They belong to somebody who is signed in no more. */
  function forget(): void {
    works.value = []
    promos.value = []
    settle(true)
  }

  /** One at a time. */
  async function load(): Promise<void> {
    // A run of an earlier session isn't joined; a new one starts beside it.
    if (running?.isCurrent()) return void (await running.promise)
    const isCurrent = captureSessionCurrency()
    statusMessage.value = null
    settle(true)
    promoPhase.value = 'loading'
    const promise = Promise.all([loadMyNovels({ paint, onRefreshError: paint }), loadPromos(isCurrent)])
    const own = { promise, isCurrent }
    running = own
    // An older run that ends late must not clear the entry of a newer one, hence the comparison
    // with `own`.
    await promise.finally(() => {
      if (running === own) running = undefined
    })
  }

  return { works, phase, statusMessage, promos, promoPhase, load, forget }
}
