/*
 * Holds the cache page's state and carries out its loading and clearing. It starts with the
 * remembered figure, if there is one, and measures again when useSignedInPage calls load. A load
 * writes its answer only while its visit is current, and clear begins a new visit to shut out a
 * load still under way. The labels and canClear are computed from the same state.
 */
import { computed, reactive } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { useSignedInPage } from '@/features/account/use-signed-in-page'
import { clearAppCache, peekCacheStatistics, readCacheStatistics } from './cache-statistics'
import { formatCacheSize, type CacheStatistics } from './measure-cache'

const OPEN = { isLoading: true, isClearing: false, isCompleted: false, error: '' }

/** How much the app has kept, and the way to be rid of it. */
export function useCachePage() {
  const state = reactive({
    ...OPEN,
    statistics: peekCacheStatistics(getAccountState().getAccountId()) as CacheStatistics | null,
  })
  const visit = usePageVisit(() => void Object.assign(state, OPEN, { statistics: null }))
  const isAllowed = useSignedInPage(() => void load())

  async function load(): Promise<void> {
    if (state.isClearing) return
    const isCurrent = visit.begin()
    // With a figure at hand the page keeps showing it while a new one is measured. A failure then
    // stays silent too, and the error appears only when there is no figure.
    state.isLoading = !state.statistics
    state.error = ''
    const result = await readCacheStatistics()
    if (!isCurrent()) return
    state.isLoading = false
    if (result.ok) state.statistics = result.data
    else if (!state.statistics) state.error = result.message
  }

  async function clear(): Promise<void> {
    // Without a figure, or at 0 bytes, there is nothing to clear.
    if (state.isClearing || state.isLoading || !state.statistics?.totalBytes) return
    const isSamePerson = captureSessionCurrency()
    // A measurement that is under way tells of the time before.
    visit.begin()
    state.isClearing = true
    state.error = ''
    const result = await clearAppCache()
    if (!isSamePerson()) return
    state.isClearing = false
    if (!result.ok) return void (state.error = result.message)
    // clearedBytes tells of this clearing alone, so it is taken out before the statistics are
    // kept. At 0 cleared bytes isCompleted is false, although the call succeeded.
    const { clearedBytes, ...statistics } = result.data
    state.statistics = statistics
    state.isCompleted = clearedBytes > 0
  }

  const sizeOf = (bytes: number | undefined): string => (bytes === undefined ? '—' : formatCacheSize(bytes))
  return {
    state,
    isAllowed,
    load,
    clear,
    cacheLabel: computed(() => state.statistics?.label ?? (state.isLoading ? '读取中…' : '暂无法读取')),
    canClear: computed(() => !state.isLoading && Boolean(state.statistics?.totalBytes)),
    details: computed(() => [
      { label: '图片缓存', value: sizeOf(state.statistics?.imageBytes) },
      { label: '视频缓存', value: sizeOf(state.statistics?.videoBytes) },
      { label: '其他缓存', value: sizeOf(state.statistics?.otherBytes) },
    ]),
  }
}
