import { computed, onScopeDispose, shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'
import type { PixelSize } from '@/components/consume/player-types'
import type { VideoSurface } from '@/components/consume/video-surface'
import { classifyAspect } from '@/lib/aspect'
import { canLockOrientation } from '@/platform/orientation'
import { onHide, onShow, onUnload } from '@/platform/page-host'
import { createLandscapeWindow } from './landscape-window'
import { createPosterFits, type VideoFit } from './poster-fits'

type PresentedSurface = Pick<VideoSurface, 'surfaceId' | 'sourceSize'>

export interface VideoPresentationOptions {
  /** The next episode is watched as the one before. Elsewhere another item means upright again. */
  keepLandscapeOnEpisodeChange?: boolean
}

/** How a page shows its video: how it fills its window, and the landscape window. Called in the page's setup. */
export function useVideoPresentation(
  surface: MaybeRefOrGetter<PresentedSurface | null>,
  itemId: MaybeRefOrGetter<string | null>,
  { keepLandscapeOnEpisodeChange = false }: VideoPresentationOptions = {},
) {
  const enabled = shallowRef(canLockOrientation())
  const measured = shallowRef<{ surfaceId: string; size: PixelSize }>()
  const landscape = createLandscapeWindow()
  const posters = createPosterFits()

  const surfaceId = computed(() => toValue(surface)?.surfaceId ?? null)
  const presentation = computed(() => {
    const isMeasured = measured.value !== undefined && measured.value.surfaceId === surfaceId.value
    return classifyAspect(isMeasured ? measured.value?.size : toValue(surface)?.sourceSize)
  })
  const orientation = computed(() => presentation.value.orientation)
  const landscapeRatio = computed(() =>
    enabled.value && orientation.value === 'landscape' ? presentation.value.ratio : null,
  )
  const fit = computed((): VideoFit => {
    const fills = enabled.value && !landscape.isOpen.value && orientation.value === 'portrait'
    return fills ? 'cover' : 'contain'
  })

  watch(
    () => toValue(itemId),
    () => !keepLandscapeOnEpisodeChange && landscape.leave(),
    { flush: 'sync' },
  )
  watch(orientation, (now) => (now === 'portrait' || now === 'square') && landscape.leave())
  watch(
    [() => toValue(itemId), surfaceId, orientation],
    ([item, shownSurface, shownOrientation]) => {
      if (item && shownSurface) posters.record(item, shownSurface, shownOrientation)
    },
    { immediate: true },
  )

  onShow(() => {
    enabled.value = canLockOrientation()
    if (enabled.value) landscape.keepPortrait()
  })
  onHide(landscape.leave)
  onUnload(landscape.leave)
  onScopeDispose(landscape.leave)

  return {
    enabled,
    /** No phone and no browser shows videos in a window of its own. */
    browserCinema: false,
    fullscreen: landscape.isOpen,
    presentation,
    fit,
    /** Where it is a number, the video can be watched with the phone turned. */
    landscapeRatio,
    posterFitFor: (item: string): VideoFit | undefined => (enabled.value ? posters.fitOf(item) : undefined),
    enterLandscape(): void {
      if (landscapeRatio.value !== null) void landscape.enter()
    },
    exitLandscape: landscape.exit,
    /** The size that the video itself has told. */
    readVideoSize(ofSurface: string, size: PixelSize): void {
      const isUsable = classifyAspect(size).ratio !== null
      if (isUsable && ofSurface === surfaceId.value) measured.value = { surfaceId: ofSurface, size }
    },
  }
}
