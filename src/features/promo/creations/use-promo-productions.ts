/*
 * Joins the store of productions to the session, the page and the two helpers for selecting and
 * continuing. The store reads the session and the lists through the functions given here, and puts
 * each new snapshot into state, from which the helpers derive their rows and entries. A change of
 * session or of what the page wants first drops the selection and the waiting press, then loads
 * again. It has to run where Vue has an active scope, as the clean-up hangs on that.
 */
import { onScopeDispose, shallowRef, watch } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { showToast } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import { createPromoCreationsStore, type PromoCreationsOptions } from './create-creations-store'
import { fetchPromoCreations, fetchPromoProgress } from './fetch-productions'
import { promoCreationRoute, type PromoProductionRow } from './production-row'
import { usePromoContinueEntries } from './use-continue-entries'
import { usePromoProductionSelection } from './use-production-selection'

interface ProductionsOptions extends Pick<PromoCreationsOptions, 'loadAssets'> {
  /** What the page shows of them now: those that still need their creator, all of them with their videos, or nothing. */
  wanted(): 'active' | 'all' | 'none'
  /** Only productions of one story. */
  workId?: string
  /** The page that the wizard leads back to. */
  origin?: 'create' | 'mine'
}

/** Somebody's productions of promo videos, for a page that lists them. Call it in a setup. */
export function usePromoProductions({ wanted, workId, loadAssets, origin }: ProductionsOptions) {
  const notify = (text: string): void => void showToast({ text })

  // An account id is given only if the account is authenticated and the login identity names the
  // same user; when they disagree it is null. The context ties in the service generation and the
  // story, for example [4,null] for a page of all stories.
  function readSession() {
    const account = getAccountState()
    const accountId = account.getMode() === 'authenticated' ? account.getAccountId() : null
    const isOwn = accountId !== null && getConsumerLoginIdentity()?.userId === accountId
    const context = JSON.stringify([captureConsumerScope().generation, workId ?? null])
    return { accountId: isOwn ? accountId : null, generation: account.getSessionGeneration(), context }
  }

  const store = createPromoCreationsStore({
    readSession,
    notify,
    readProgress: fetchPromoProgress,
    ...(loadAssets && { loadAssets }),
    async loadProductions(accountId, activeOnly) {
      const result = await fetchPromoCreations(getConsumerApiClient(), accountId, activeOnly)
      // A failed result passes unchanged. The story is picked out here, after the whole list of
      // the account has come.
      if (!result.ok || !workId) return result
      return { ...result, data: result.data.filter((row) => row.workId === workId) }
    },
    // state is declared below, so the store must not call this while it is being created: that
    // would throw.
    onChange: (next) => void (state.value = next),
  })
  // Shallow, so a change shows only when the whole snapshot is replaced.
  const state = shallowRef(store.snapshot())

  async function load(isManual = false): Promise<void> {
    const now = wanted()
    // The first list may come from the phone's memory.
    const isKnown = state.value.assets.loaded
    // With 'none' nothing is asked for, not even by hand.
    if (now !== 'none') await store.load({ refresh: isKnown, activeOnly: now === 'active', manual: isManual })
  }

  function resume(production: PromoProductionRow): void {
    const route = promoCreationRoute(production, origin)
    // A production without a route is left alone.
    if (route) void openPage(route)
  }

  const selection = usePromoProductionSelection(
    () => state.value,
    store.refreshProgress,
    // Its video takes its place in the list.
    () => void (wanted() === 'all' && load()),
  )
  const { entries, pendingWorkId, open, cancel } = usePromoContinueEntries({
    state,
    collection: store,
    resume,
    notify,
    openProgress: selection.open,
    // Asked again after each wait of a press, so leaving the 'active' list or signing out stops it
    // midway.
    canOpen: () => wanted() === 'active' && readSession().accountId !== null,
  })

  function leave(): void {
    selection.close()
    cancel()
  }
  const stopHearing = subscribeSessionChanges(() => {
    // When the store reports no change, an open selection and a waiting press are kept.
    if (!store.syncSession()) return
    leave()
    void load()
  })
  // Runs once during setup too, so the page needs no first load of its own. Later the old work is
  // paused before the new load begins.
  watch(
    wanted,
    () => {
      leave()
      store.pause()
      void load()
    },
    { immediate: true },
  )
  // Vue ends the watcher itself, but not the session subscription or the store.
  onScopeDispose(() => {
    stopHearing()
    store.dispose()
  })

  return { state, load, resume, selection, entries, pendingWorkId, openEntry: open }
}
