import { computed, onScopeDispose, shallowRef, watch, type Ref } from 'vue'
import { useNavigationBarAppearance } from '@/components/header/navigation-bar-appearance'
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { onHide, onShow } from '@/platform/page-host'
import { readStatusBarHeight } from '@/platform/safe-areas'
import { onWindowResize, readWindowInfo } from '@/platform/system-info'

/** Height of the picture at the top in design units, until it is measured. */
const HERO_HEIGHT = 334
const DESIGN_WIDTH = 440

/** What the clock needs below it: nothing, as long as the picture is where it was. */
export type ClockGround = 'none' | 'picture' | 'page'

const OVER_PICTURE = { foreground: 'light', backgroundColor: '#ff7357' } as const
const OVER_PAGE = { foreground: 'dark', backgroundColor: '#f7f7f7' } as const

/**
 * The phone's clock and signs are white over the picture at the top, and dark once the page or the drawer lies below them. A
 * drawer that leads to another page is still open afterwards, if it was marked; else it is closed when the page is left.
 */
export function useMineStatusBarStyle(
  isDrawerOpen: Ref<boolean>,
  scrollTop: Readonly<Ref<number>>,
  surfaceTop?: Readonly<Ref<number | undefined>>,
): { clockGround: Readonly<Ref<ClockGround>>; markMenuForReturn(): void } {
  const threshold = shallowRef(readThreshold())
  const refresh = (): void => void (threshold.value = readThreshold())
  let isMarked = false

  function readThreshold(): { hero: number; statusBar: number } {
    const { windowWidth } = readWindowInfo()
    const width = Number.isFinite(windowWidth) && windowWidth > 0 ? windowWidth : DESIGN_WIDTH
    return { hero: HERO_HEIGHT * Math.min(1, width / DESIGN_WIDTH), statusBar: readStatusBarHeight() }
  }

  const clockGround = computed<ClockGround>(() => {
    const { hero, statusBar } = threshold.value
    if (scrollTop.value >= Math.max(0, (surfaceTop?.value ?? hero) - statusBar)) return 'page'
    return scrollTop.value > 0 ? 'picture' : 'none'
  })
  useNavigationBarAppearance(() => (isDrawerOpen.value || clockGround.value === 'page' ? OVER_PAGE : OVER_PICTURE))

  onScopeDispose(onWindowResize(refresh))
  onShow(() => {
    refresh()
    isMarked = false
  })
  onHide(() => {
    if (!isMarked) isDrawerOpen.value = false
  })
  // Its pages are closed then, and nobody returns from them.
  watch(minorModeEnabled, () => void (isDrawerOpen.value = false))
  watch(isDrawerOpen, (isOpen) => {
    if (!isOpen) isMarked = false
  })

  return {
    clockGround,
    markMenuForReturn() {
      isMarked = isDrawerOpen.value
    },
  }
}
