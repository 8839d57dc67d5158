import { computed, nextTick, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { monotonicNowMs } from '@/platform/clock'

export interface StagedFrame<Data> {
  readonly id: number
  readonly data: Data
}

interface StagerOptions<Data, Region extends string> {
  /** What is to be shown. Null: nothing yet. */
  source(): Data | null
  /** The parts that must all be ready. */
  regions?: readonly Region[]
  /** So long the first frame lets the placeholder stand, or it would only flash. */
  minimumInitialMs?: number
}

interface Candidate<Data> {
  frame: StagedFrame<Data>
  signature: string
  ready: Set<string>
}

/**
 * Nobody sees rows whose pictures are still loading: what is new is laid out unseen, behind what is shown, and takes its
 * place once it is complete. Call it in a setup.
 */
export function createFrameStager<Data, Region extends string = 'content'>({
  source,
  regions = ['content' as Region],
  minimumInitialMs = 300,
}: StagerOptions<Data, Region>) {
  const frames = shallowRef<readonly StagedFrame<Data>[]>([])
  const shownId = ref<number | null>(null)
  const signature = computed(() => {
    const data = source()
    return data === null ? null : JSON.stringify(data)
  })
  const createdAtMs = monotonicNowMs()
  let shown: Candidate<Data> | null = null
  let candidate: Candidate<Data> | null = null
  let lastId = 0
  let attempt = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let isChanged = false
  let isDisposed = false

  /** The frame that was about to be shown has to be looked at again. */
  function holdBack(): number {
    clearTimeout(timer)
    return ++attempt
  }

  function stage(next: Candidate<Data> | null): void {
    candidate = next
    frames.value = [shown, next].flatMap((one) => one?.frame ?? [])
  }

  function take(text: string | null, isForced = false): void {
    if (text === null) return stage(null)
    if (!isForced && text === candidate?.signature) return void promote()
    if (!isForced && text === shown?.signature) return stage(null)
    // A copy, so that a frame stays as it was laid out.
    stage({ frame: { id: ++lastId, data: JSON.parse(text) as Data }, signature: text, ready: new Set() })
  }

  async function promote(): Promise<void> {
    const own = holdBack()
    const waiting = candidate
    if (!waiting || !regions.every((region) => waiting.ready.has(region))) return
    await nextTick()
    const isCurrent = (): boolean => !isDisposed && candidate === waiting && own === attempt
    if (!isCurrent()) return
    const show = (): void => {
      if (!isCurrent()) return
      shown = waiting
      shownId.value = waiting.frame.id
      stage(null)
    }
    const delayMs = shown ? 0 : createdAtMs + minimumInitialMs - monotonicNowMs()
    if (delayMs > 0) timer = setTimeout(show, delayMs)
    else show()
  }

  /** Marks for any other frame come too late. */
  const isCandidate = (id: number): boolean => !isDisposed && candidate?.frame.id === id

  // Several parts of the data may change in a row; they make one frame.
  watch(
    signature,
    () => {
      holdBack()
      if (isChanged) return
      isChanged = true
      queueMicrotask(() => {
        isChanged = false
        if (!isDisposed) take(signature.value)
      })
    },
    { flush: 'sync' },
  )
  take(signature.value)

  onScopeDispose(() => {
    isDisposed = true
    holdBack()
  })

  return {
    frames,
    shownId,
    hasShown: computed(() => shownId.value !== null),
    pending: computed(() => frames.value.some(({ id }) => id !== shownId.value)),
    markReady(id: number, region: Region = 'content' as Region): void {
      if (!isCandidate(id)) return
      candidate?.ready.add(region)
      void promote()
    },
    markPending(id: number, region: Region = 'content' as Region): void {
      if (!isCandidate(id)) return
      candidate?.ready.delete(region)
      holdBack()
    },
    /** Lays the same data out anew, whose pictures then get another chance. */
    retry(): void {
      if (isDisposed) return
      holdBack()
      take(signature.value, true)
    },
  }
}
