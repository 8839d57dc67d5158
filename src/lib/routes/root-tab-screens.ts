import { ROOT_TABS, type RootTab } from './root-tabs'
import { SCREEN_REGISTRY, type ScreenRegistryEntry } from './screen-registry'

/**
 * A tab whose screen is missing or lives elsewhere stops the start, so that the two tables can't drift apart. Only developers'
 * builds ask: the registry is too long for the first script.
 */
export function checkRootTabs(
  tabs: readonly RootTab[] = ROOT_TABS,
  registry: readonly ScreenRegistryEntry[] = SCREEN_REGISTRY,
): void {
  for (const { screenId, routePath } of tabs) {
    const screen = registry.find((entry) => entry.screenId === screenId)
    if (!screen) throw new Error(`mobile-navigation: missing registry screen ${screenId}`)
    if (screen.routePath !== routePath) {
      const drift = `${screen.routePath} !== ${routePath}`
      throw new Error(`mobile-navigation: registry routePath drift for ${screenId}: ${drift}`)
    }
  }
}
