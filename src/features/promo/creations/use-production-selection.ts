/*
 * Keeps one production selected and asks for its progress again and again while it needs that.
 * open sets the selection, row finds it in the current list, and a watcher on the row's id starts
 * the asking or ends it. The object in selected also serves as a token: after a wait, another
 * object there means that the answer comes too late.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { PromoCreationsState } from './creations-state'
import type { PromoCreationsStore } from './create-creations-store'
import type { PromoProductionRow } from './production-row'

const CHECK_MS = 5000

/** The production whose progress somebody looks at. It is asked for until it is there, or they look away. */
export function usePromoProductionSelection(
  state: () => PromoCreationsState,
  refreshProgress: PromoCreationsStore['refreshProgress'],
  onDelivered: () => void,
) {
  const selected = shallowRef<{ id: string; scope: string }>()
  const checking = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined

  const row = computed((): PromoProductionRow | null => {
    const { scope, productions } = state()
    // A selection made in another scope finds no row, and the watcher then closes it.
    if (selected.value?.scope !== scope) return null
    return productions.items.find(({ id }) => id === selected.value?.id) ?? null
  })

  function close(): void {
    selected.value = undefined
    checking.value = false
  }

  async function check(): Promise<void> {
    const own = selected.value
    if (!own || !row.value?.needsProgress || checking.value) return
    checking.value = true
    const progress = await refreshProgress(own.id)
    // Whoever changed the selection has already reset checking, which may by now belong to a newer
    // check.
    if (selected.value !== own) return
    checking.value = false
    if (progress?.stage === 'delivered') onDelivered()
  }

  async function follow(): Promise<void> {
    const own = selected.value
    await check()
    // The 5000 ms start after the check has ended, so slow answers do not pile up.
    if (selected.value === own && row.value?.needsProgress) timer = setTimeout(() => void follow(), CHECK_MS)
  }

  // Must run at once: open closes first, and opening the same id again would otherwise look like
  // no change, so nothing would be followed.
  watch(
    () => row.value?.id,
    (id) => {
      clearTimeout(timer)
      if (id) void follow()
      else close()
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => {
    clearTimeout(timer)
    close()
  })

  return {
    row,
    checking,
    open({ id }: PromoProductionRow): void {
      close()
      selected.value = { id, scope: state().scope }
    },
    close,
    check,
  }
}
