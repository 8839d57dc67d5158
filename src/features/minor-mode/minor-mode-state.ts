import { computed, shallowReactive } from 'vue'
import { readMinorModeSubject } from './marker'
import type { MinorModeStatus, MinorViewingSpan } from './minor-mode-decode'

export type MinorModeBlock = 'verify' | 'round_limit'

export interface MinorModeState {
  /** The last status of `subject`; absent until the first answer. */
  status: MinorModeStatus | undefined
  /** The user whose status is held, "" while nobody is signed in. */
  subject: string
  marker: string
  isLoading: boolean
  /** The state could not be confirmed. */
  hasFailed: boolean
  /** Viewing from before a restart waits to be reported. */
  areRestoredSpansPending: boolean
  revision: number
  /** Work that was started under an older epoch is dropped. */
  epoch: number
  /** Viewing that the server hasn't counted yet, oldest first. Replace the list, never change it in place. */
  pendingSpans: readonly MinorViewingSpan[]
  /** Viewing of this round that the server refuses to count. It is taken off the round all the same. */
  refusedMs: number
  /** No report before this moment. By the clock that nobody can set back, or viewing might stay unreported for hours. */
  retryNotBeforeMs: number
}

export function createMinorModeState() {
  const state = shallowReactive<MinorModeState>({
    status: undefined,
    subject: '',
    marker: '',
    isLoading: false,
    hasFailed: false,
    areRestoredSpansPending: false,
    revision: 0,
    epoch: 0,
    pendingSpans: [],
    refusedMs: 0,
    retryNotBeforeMs: -Infinity,
  })

  const enabled = computed(() => state.status?.enabled ?? state.marker !== '')
  const block = computed<MinorModeBlock | undefined>(() => {
    if (!enabled.value) return state.subject && !state.status ? 'verify' : undefined
    if (!state.status || state.hasFailed || state.areRestoredSpansPending) return 'verify'
    return state.status.playableMs <= 0 ? 'round_limit' : undefined
  })

  const viewingBlock = computed(() => {
    const isFirstRead = state.isLoading && !enabled.value
    return isFirstRead && block.value === 'verify' ? undefined : block.value
  })

  return {
    state,
    enabled,
    block,
    viewingBlock,
    status: computed(() => state.status),
    busy: computed(() => state.isLoading || (state.areRestoredSpansPending && !state.hasFailed)),
    revision: computed(() => state.revision),
    marker: computed(() => state.marker),
  }
}

export const minorMode = createMinorModeState()

export const minorModeStatus = minorMode.status
export const minorModeEnabled = minorMode.enabled
/** Why playback has to wait: the state must be confirmed first, or the viewing round is used up. */
export const minorModeBlock = minorMode.block
/** The same for what plays already: who has watched as a guest, and becomes known, watches on until the first answer. */
export const minorModeViewingBlock = minorMode.viewingBlock
export const minorModeBusy = minorMode.busy
/** Moves when the account changes or the mode is switched. Capture it and drop answers once it has moved. */
export const minorModeRevision = minorMode.revision
export const minorModeMarker = minorMode.marker

export function readMinorModeMarker(): void {
  minorMode.state.marker = readMinorModeSubject()
}
