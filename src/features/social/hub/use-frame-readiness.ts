/*
 * Follows the pictures that one frame has in view and reports through the events when the frame
 * can be shown. A change of the frame's data or view ends the current watchdog and starts another
 * over the keys now visible, and what has loaded or failed before is told to it right away. The
 * drawn pictures answer through `settle` and `fail`, which also remember the key for the next
 * watchdog.
 */
import { nextTick, onBeforeUnmount, shallowRef, watch } from 'vue'
import { createImageLoadWatchdog, type ImageLoadWatchdog } from '@/components/frames/image-load-watchdog'
import { useFrameLayoutArm } from '@/components/frames/use-frame-layout-arm'
import { EMPTY_STATE_KEYS, rowAssetKey, rowsMatching, type HubFrameData } from './hub-frame'
import { visibleAssetKeys, type HubView } from './visible-assets'

export interface FrameReadinessEvents {
  pending(): void
  ready(): void
  slow(): void
  imageFailure(hasFailed: boolean): void
}

/** Tells how far the pictures of one frame are. `selector` names its root box. Call it in the frame's setup. */
export function useFrameReadiness(
  frame: () => HubView & { data: HubFrameData },
  events: FrameReadinessEvents,
  selector: string,
) {
  const failedAssets = shallowRef<readonly string[]>([])
  const loaded = new Set<string>()
  const arm = useFrameLayoutArm(selector)
  let watchdog: ImageLoadWatchdog | undefined

  function addFailed(keys: readonly string[]): void {
    const added = keys.filter((key) => !failedAssets.value.includes(key))
    // A shallow ref notices a new array, not a push into the old one.
    if (added.length > 0) failedAssets.value = [...failedAssets.value, ...added]
  }

  function watchPictures(): void {
    const { data, ...view } = frame()
    watchdog?.dispose()
    events.pending()
    const keys = visibleAssetKeys(data, view)
    const own = createImageLoadWatchdog({
      onSlow: () => void (watchdog === own && events.slow()),
      onChange({ ready, fallbackKeys }) {
        // A watchdog that has been replaced may still call back, and its word no longer counts.
        const isCurrent = (): boolean => watchdog === own
        if (!isCurrent()) return
        addFailed(fallbackKeys)
        events.imageFailure(failedAssets.value.length > 0)
        // The replacements for failed pictures are drawn first. By the next tick another watchdog
        // may have taken over, so it is asked again.
        if (ready) void nextTick(() => void (isCurrent() && events.ready()))
      },
    })
    // Set before `begin` and `settle`, because `onChange` drops calls from a watchdog that isn't
    // the current one.
    watchdog = own
    const epoch = own.begin(keys, { deferTimeout: true })
    void arm(own, epoch)
    for (const key of keys) if (loaded.has(key) || failedAssets.value.includes(key)) own.settle(key)
  }

  watch(
    frame,
    ({ searching, query, data }, before) => {
      // Opening or closing the search forgets what has loaded, so those pictures must report
      // again. Another query forgets just the rows it no longer matches.
      if (before && searching !== before.searching) loaded.clear()
      else if (before && searching && query !== before.query) {
        const matching = new Set(rowsMatching(data.rows, query).map(rowAssetKey))
        for (const key of loaded) if (!matching.has(key)) loaded.delete(key)
      }
      watchPictures()
    },
    { immediate: true },
  )

  onBeforeUnmount(() => {
    watchdog?.dispose()
    watchdog = undefined
  })

  return {
    /** Something else is drawn in their place. */
    failedAssets,
    settle(key: string): void {
      loaded.add(key)
      watchdog?.settle(key)
    },
    fail(key: string): void {
      // The pictures of the empty state fall together: one that fails takes the others with it.
      const keys = EMPTY_STATE_KEYS.includes(key) ? EMPTY_STATE_KEYS : [key]
      addFailed(keys)
      events.imageFailure(true)
      for (const failed of keys) watchdog?.fail(failed)
    },
  }
}
