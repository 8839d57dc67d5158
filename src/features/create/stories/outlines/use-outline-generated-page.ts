/*
 * Turns the page's address into the outcome of an outline generation: `ids` names the outlines,
 * `corr` an unknown outcome and `selected` the choice. Whenever an admitted visitor is shown the
 * page, the capability is asked for first, then the outlines are fetched, and the reducer decides
 * whether that is a success. Each evaluation begins a new visit and checks it after each wait, so
 * a late answer can't overwrite a newer one. With visualSeed=1 fixed records take the place of
 * fetched ones.
 */
import { computed, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { goBackOrSwitchTab, onShow, openPage, replacePageQuery, switchTab, usePage } from '@/platform/page-host'
import { fetchOutline } from './fetch-outline'
import { resolveOutlinePrimaryAction } from './outline-action'
import { checkOutlineGenerateCapability } from './outline-capability'
import { outlineGenerationView, reduceOutlineGeneration } from './outline-generation'
import type { OutlineRecord } from './outline-record'
import { SAMPLE_OUTLINES } from './sample-outlines'

/**
 * Each evaluation builds on this and not on the last generation, so an earlier success or
 * correlation id doesn't linger.
 */
const FRESH = outlineGenerationView({
  workflowId: 'outline-generated-owner',
  ownerAccountId: 'session',
  capability: 'ready',
  phase: 'idle',
  narrativeText: '',
  keyboardInsetPx: 0,
  safeAreaBottomPx: 0,
  provider: null,
  resultOutlineIds: [],
  correlationId: null,
  message: null,
})

/** The page with what a generation has come to. Call it in the page's setup. */
export function useOutlineGeneratedPage(isAdmitted: () => boolean) {
  const page = usePage()
  const visit = usePageVisit()
  const generation = shallowRef(FRESH)
  const candidates = shallowRef<readonly OutlineRecord[]>([])
  const selectedId = shallowRef('')
  const isLoading = shallowRef(true)

  // An id that isn't among the candidates gives way to the first one. While the list is empty this
  // is undefined, and so is `action`.
  const selected = computed(
    () => candidates.value.find(({ outlineId }) => outlineId === selectedId.value) ?? candidates.value[0],
  )
  const isSample = (): boolean => page.options.visualSeed === '1'
  const action = computed(() => selected.value && resolveOutlinePrimaryAction(selected.value, isSample()))

  async function readCandidates(ids: readonly string[]): Promise<readonly OutlineRecord[]> {
    if (isSample()) return SAMPLE_OUTLINES
    // The requests run together, yet the results keep the order of `ids`. An outline that can't be
    // read is left out without failing the others.
    const results = await Promise.all(ids.map(fetchOutline))
    return results.flatMap((result) => (result.ok ? [result.data] : []))
  }

  /** The address says what is shown. If it names an unknown outcome, no outlines are. */
  async function evaluate(): Promise<void> {
    const isCurrent = visit.begin()
    const { ids = '', selected: wantedId = '', corr: correlationId } = page.options
    // 'o2,,o1,o2' becomes ['o2', 'o1'], so an outline named twice is fetched and shown once.
    const wantedIds = [...new Set(ids.split(',').filter(Boolean))]
    selectedId.value = wantedId
    const { capability, provider } = await checkOutlineGenerateCapability(isSample())
    if (!isCurrent()) return
    const state = { ...FRESH, capability, provider }
    if (correlationId) {
      generation.value = reduceOutlineGeneration(state, { type: 'unknown', correlationId })
    } else if (isSample() || wantedIds.length > 0) {
      const found = await readCandidates(wantedIds)
      if (!isCurrent()) return
      const outlineIds = found.map(({ outlineId }) => outlineId)
      // Of 'o1,gone,o2' only two of three are found: they are shown, but the phase stays 'idle'.
      // The samples may outnumber the ids, hence "at least" and not "equal".
      const isWhole = outlineIds.length >= wantedIds.length
      candidates.value = found
      // A choice from the address stays; only sample mode fills an empty one.
      selectedId.value ||= isSample() ? (outlineIds[0] ?? '') : ''
      generation.value = isWhole
        ? reduceOutlineGeneration(state, { type: 'success', providerId: provider.id, outlineIds })
        : state
    } else {
      generation.value = state
    }
    // An evaluation that was overtaken has returned before this, so loading ends with the one that
    // counts.
    isLoading.value = false
  }

  onShow(() => void (isAdmitted() && evaluate()))

  return {
    generation,
    candidates,
    selectedId,
    isLoading,
    action,
    back: () => void goBackOrSwitchTab(CREATE_TAB),
    returnToCreation: () => void switchTab(CREATE_TAB),
    /** Also written into the address, so that the choice is there again when somebody comes back. */
    select(outlineId: string): void {
      selectedId.value = outlineId
      replacePageQuery({ ...page.options, selected: outlineId })
    },
    // No selection or an empty address opens nothing.
    openStory: () => void (action.value?.url && openPage(action.value.url)),
    openOutline: () =>
      void (selected.value && openPage('/pages/create/outline', { outlineId: selected.value.outlineId })),
  }
}
