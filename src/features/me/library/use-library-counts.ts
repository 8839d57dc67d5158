import { computed, onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import type { PersonalLibraryClient } from './library-client'
import type { LibraryCounts } from './library-records'

const TIMEOUT_MS = 15_000

interface CountState {
  /** Of the catalogue that was last read. Other counts would contradict its lists. */
  revision: string | null
  /** Grows whenever everything that was counted may be wrong. */
  epoch: number
  reply: LibraryCounts | null
  hasFailed: boolean
}
const UNKNOWN: CountState = { revision: null, epoch: 0, reply: null, hasFailed: false }

/** How many assets there are of each kind: those in use, and all with the archived ones. */
export function useLibraryCounts(client: PersonalLibraryClient) {
  const inUse = shallowRef(UNKNOWN)
  const all = shallowRef(UNKNOWN)
  const run = shallowRef<AbortController | null>(null)
  const stateOf = (archived: boolean): ShallowRef<CountState> => (archived ? all : inUse)

  function stop(): void {
    run.value?.abort()
    run.value = null
  }

  function reset(archived: boolean, revision: string | null = null): void {
    stop()
    const state = stateOf(archived)
    state.value = { ...UNKNOWN, revision, epoch: state.value.epoch + 1 }
  }

  onScopeDispose(stop)
  return {
    read: (archived: boolean): Readonly<CountState> => stateOf(archived).value,
    isLoading: computed(() => run.value !== null),
    stop,
    reset,

    /** A list was read. Gives the epoch to which it belongs. */
    follow(archived: boolean, revision: string | null): number {
      if (stateOf(archived).value.revision !== revision) reset(archived, revision)
      return stateOf(archived).value.epoch
    },

    /** Asks for what isn't known. What failed is only asked for again when somebody wants it. */
    async load(archived: boolean, isWanted: boolean): Promise<void> {
      const state = stateOf(archived)
      const { reply: known, hasFailed, revision } = state.value
      if (run.value || known || (hasFailed && !isWanted)) return
      const own = new AbortController()
      run.value = own
      const timer = setTimeout(() => own.abort(), TIMEOUT_MS)
      const reply = await client.counts(archived, own.signal).catch(() => null)
      clearTimeout(timer)
      if (run.value !== own) return
      run.value = null
      const isOfLists = !own.signal.aborted && reply?.catalogRevision === revision
      state.value = { ...state.value, reply: isOfLists ? reply : null, hasFailed: !isOfLists }
    },
  }
}
