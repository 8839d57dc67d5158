import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { productionSourceVersionIdOf } from '@/features/create/works/production-source'
import { createPromoCreationsStore } from '@/features/promo/creations/create-creations-store'
import { fetchPromoCreations, fetchPromoProgress } from '@/features/promo/creations/fetch-productions'
import { promoActionLabel, promoCreationRoute, type PromoProductionRow } from '@/features/promo/creations/production'
import { usePromoContinueEntries } from '@/features/promo/creations/use-continue-entries'
import { usePromoProductionSelection } from '@/features/promo/creations/use-production-selection'
import { showToast } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import { promoCreationRouteWithKey } from '../detail/work-routes'
import { readCreatorSession } from './creator-story'

/** The story whose video it is. */
export interface PromotedStory {
  assetId: string
  productionVersionId?: string | null
  publishedVersionId?: string | null
  versionId?: string | null
  confirmationState?: string
}

export interface PromoButton {
  label: string
  isBusy: boolean
  isEnabled: boolean
}

const RECENT = { refresh: true, activeOnly: true }

/** What the button for a story's promo video says and does. Call it in the setup of a component that lives as long as the story is shown. */
export function useCreatorPromo(story: () => PromotedStory, isShown: () => boolean) {
  const workId = story().assetId
  const versionId = computed(() => productionSourceVersionIdOf(story()))
  const notify = (text: string): void => void showToast({ text })

  const store = createPromoCreationsStore({
    readSession: () => ({
      ...readCreatorSession(),
      context: JSON.stringify([captureConsumerScope().generation, workId]),
    }),
    async loadProductions(accountId, activeOnly) {
      const result = await fetchPromoCreations(getConsumerApiClient(), accountId, activeOnly)
      return result.ok ? { ...result, data: result.data.filter((row) => row.workId === workId) } : result
    },
    readProgress: fetchPromoProgress,
    onChange: (next) => void (state.value = next),
    notify,
  })
  const state = shallowRef(store.snapshot())
  const selection = usePromoProductionSelection(
    () => state.value,
    store.refreshProgress,
    () => undefined,
  )
  const { entries, pendingWorkId, open, cancel } = usePromoContinueEntries({
    ...{ state, collection: store, notify, openProgress: selection.open },
    canOpen: () => isShown() && readCreatorSession().accountId !== null,
    resume(production: PromoProductionRow): void {
      const route = promoCreationRoute(production)
      if (route) void openPage(route)
    },
  })

  function leave(): void {
    selection.close()
    cancel()
  }
  const stopHearing = subscribeSessionChanges(() => {
    if (!store.syncSession()) return
    leave()
    if (isShown()) void store.load(RECENT)
  })
  watch(
    isShown,
    (isNowShown) => {
      if (isNowShown) return void store.load(RECENT)
      leave()
      store.pause()
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    stopHearing()
    store.dispose()
  })

  const hasFailed = computed(() => state.value.productions.error !== '')
  const button = computed((): PromoButton => {
    const entry = entries.value.get(workId)
    const isBusy = pendingWorkId.value !== undefined || (!state.value.productions.loaded && !hasFailed.value)
    const label = promoActionLabel(entry?.kind ?? (hasFailed.value ? 'check' : undefined), isBusy)
    return { label, isBusy, isEnabled: versionId.value !== null || entry !== undefined || hasFailed.value }
  })

  function startNew(): void {
    if (!versionId.value) return
    void openPage(promoCreationRouteWithKey({ workId, versionId: versionId.value, origin: 'create' }))
  }

  return {
    button,
    selection,
    async open(): Promise<void> {
      if (hasFailed.value) await store.load({ ...RECENT, manual: true })
      else await open(workId, startNew)
    },
  }
}
