import { onBeforeUnmount, onMounted, onScopeDispose, watch } from 'vue'
import { isPageReady, onHide, onReady, onShow, onUnload, topPage, tryUsePage } from '@/platform/page-host'
import type { PageRecord } from '@/platform/page-host/page-types'
import { readStatusBarLook, setNavigationBarColors } from '@/platform/status-bar'

export interface NavigationBarAppearance {
  foreground: 'light' | 'dark'
  /** In hex: "#ffffff". */
  backgroundColor: string
}

interface Override {
  readonly page: PageRecord | undefined
  readonly appearance: NavigationBarAppearance
}

// There is one bar. Both values belong to what is on the screen and go with it.
let applyHolder: (() => void) | undefined
let openOverrides: readonly Override[] = []

export function applyNavigationBarAppearance({ foreground, backgroundColor }: NavigationBarAppearance): void {
  setNavigationBarColors({ foreground: foreground === 'light' ? '#ffffff' : '#000000', background: backgroundColor })
}

/** Keeps the bar in step with the page while the page is in front. Call it in the setup of the page or of its screen. */
export function useNavigationBarAppearance(readAppearance: () => NavigationBarAppearance): void {
  const apply = () => applyNavigationBarAppearance(topOverride()?.appearance ?? readAppearance())
  const applyWhileShown = () => {
    if (applyHolder === apply) apply()
  }
  const release = () => {
    if (applyHolder === apply) applyHolder = undefined
  }
  const hold = () => {
    applyHolder = apply
    apply()
  }
  const page = tryUsePage()

  onShow(hold)
  // A screen that takes another one's place comes after the page was shown.
  onMounted(() => {
    if (page && page === topPage() && isPageReady(page)) hold()
  })
  onReady(applyWhileShown)
  watch(readAppearance, applyWhileShown, { flush: 'post' })
  onHide(release)
  onUnload(release)
  onScopeDispose(release)
}

/** Gives the bar another look for as long as an overlay is on the screen. Call it in the overlay's setup. */
export function useNavigationBarOverride(appearance: NavigationBarAppearance): void {
  let close: (() => void) | undefined

  const open = () => {
    close ??= openOverride(appearance)
  }
  const release = () => {
    close?.()
    close = undefined
  }

  onMounted(open)
  onShow(open)
  onHide(release)
  onBeforeUnmount(release)
}

/** The way back; nothing where no look is known to go back to, and then the bar stays as it is. */
function openOverride(appearance: NavigationBarAppearance): (() => void) | undefined {
  const nativeLook = applyHolder ? undefined : readStatusBarLook()
  if (!applyHolder && !nativeLook) return undefined
  const override: Override = { page: topPage(), appearance }
  openOverrides = [override, ...openOverrides]
  applyNavigationBarAppearance(appearance)

  return () => {
    openOverrides = openOverrides.filter((open) => open !== override)
    // A page that came on top in the meantime has set its own look.
    if (override.page !== topPage()) return
    if (applyHolder) applyHolder()
    else if (nativeLook) applyNavigationBarAppearance(appearanceOf(nativeLook))
  }
}

/** The override in front on the current page. */
function topOverride(): Override | undefined {
  const page = topPage()
  return openOverrides.find((override) => override.page === page)
}

function appearanceOf({ style, background }: { style: string; background: string }): NavigationBarAppearance {
  return { foreground: style === 'light' ? 'light' : 'dark', backgroundColor: background }
}
