import { computed, onScopeDispose, ref, watch } from 'vue'
import { createFrameStager } from '@/components/frames/frame-stager'
import type { HubFrameData } from './hub-frame'
import type { FrameReadinessEvents } from './use-frame-readiness'
import type { HubView } from './visible-assets'

/** A tap is told a moment after the finger has left. */
const TAP_MS = 100
/** So long the first rows wait for their pictures, however often there are new ones: nothing else would stand there. */
const FIRST_ROWS_MS = 3000

/** The frames of the messages tab: one that is shown, and behind it at most one that isn't ready yet. */
export function useHubFrames(source: () => HubFrameData | null, view: () => HubView) {
  const stager = createFrameStager<HubFrameData, 'content' | 'finger'>({ source, regions: ['content', 'finger'] })
  const { frames, shownId, hasShown } = stager
  const slowIds = ref(new Set<number>())
  const failingIds = ref(new Set<number>())

  const isTouched = ref(false)
  let release: ReturnType<typeof setTimeout> | undefined

  /** Rows that are changed under a finger would lose its tap. */
  function holdTouched(): void {
    const mark = isTouched.value && hasShown.value ? stager.markPending : stager.markReady
    for (const { id } of frames.value) mark(id, 'finger')
  }
  function touch(): void {
    clearTimeout(release)
    isTouched.value = true
    holdTouched()
  }
  function letGo(): void {
    clearTimeout(release)
    release = setTimeout(() => {
      isTouched.value = false
      holdTouched()
    }, TAP_MS)
  }
  let firstRows: ReturnType<typeof setTimeout> | undefined
  let areFirstRowsLate = false
  function awaitFirstRows(): void {
    firstRows ??= setTimeout(() => {
      areFirstRowsLate = true
      for (const { id } of frames.value) stager.markReady(id)
    }, FIRST_ROWS_MS)
  }
  onScopeDispose(() => {
    clearTimeout(release)
    clearTimeout(firstRows)
  })

  watch(frames, holdTouched, { immediate: true })
  watch(frames, (current) => {
    for (const ids of [slowIds.value, failingIds.value]) {
      for (const id of ids) if (!current.some((frame) => frame.id === id)) ids.delete(id)
    }
  })
  // Other pictures are in view then, and those count.
  watch(
    view,
    () => {
      for (const { id } of frames.value) if (id !== shownId.value) stager.markPending(id)
    },
    { flush: 'sync' },
  )

  /** It stands above the rows, and would push them from under a finger. */
  const notice = computed<string>((shown) => (isTouched.value && shown !== undefined ? shown : findNotice()))
  function findNotice(): string {
    if (!hasShown.value) return slowIds.value.size > 0 ? '图片加载较慢，请稍候或重试' : ''
    return failingIds.value.has(shownId.value ?? 0) ? '部分图片加载失败' : ''
  }

  return {
    frames,
    shownId,
    hasShown,
    notice,
    retry: stager.retry,
    touch,
    letGo,
    eventsOf: (id: number): FrameReadinessEvents => ({
      ready: () => stager.markReady(id),
      pending() {
        if (!hasShown.value) awaitFirstRows()
        if (!hasShown.value && areFirstRowsLate) stager.markReady(id)
        else stager.markPending(id)
      },
      slow() {
        slowIds.value.add(id)
        if (hasShown.value) stager.markReady(id)
      },
      imageFailure: (hasFailed) => void (hasFailed ? failingIds.value.add(id) : failingIds.value.delete(id)),
    }),
  }
}
