import { getStartupGate } from '@/features/consume/home/startup-gate'
import { isPremiereLabEnabled, readBuildSetting } from '@/lib/build-settings'
import { pause } from '@/lib/pause'
import { readWebLocation } from '@/platform/launch'
import { relaunchPage } from '@/platform/page-host'
import { getSplashCloser } from './app-bootstrap/splash-closer'

const LAB_ROUTE = '/pages/debug/premiere-v3-lab'
const PROBE_DELAY_MS = 1000
const NEXT_TRY_MS = 500

/** Developer switches that open a page of theirs instead of the app's first one. Resolves once it stands, or can't be opened. */
export function runLaunchOverride(): Promise<void> | undefined {
  const isDiagnostics = readBuildSetting('LUMO_DIAGNOSTICS') === '1'
  if (isDiagnostics && readBuildSetting('LUMO_STAGE0_AUTORUN') === '1') {
    return openInstead('/pages/_preview/video-player-probe?source=adb-stage0', PROBE_DELAY_MS)
  }
  if (readBuildSetting('LUMO_STITCH_SPIKE') === '1') {
    return openInstead('/pages/debug/stitch-spike?source=stitch-spike', PROBE_DELAY_MS)
  }
  const labUrl = isPremiereLabEnabled() ? findLabUrl() : undefined
  return labUrl ? openInstead(labUrl, 0) : undefined
}

async function openInstead(url: string, delayMs: number): Promise<void> {
  // Until then the home page stands below and must not load its videos.
  const gate = getStartupGate()
  gate.begin()
  for (const pauseMs of [delayMs, NEXT_TRY_MS, NEXT_TRY_MS]) {
    await pause(pauseMs)
    if ((await relaunchPage(url)).ok) break
  }
  gate.finish()
  getSplashCloser().afterFirstNavigation()
}

/** For the web build alone: a phone has no address, and in that of the posed phone any page may stand in for home. */
function findLabUrl(): string | undefined {
  const { hash = '', pathname = '', search = '' } = (!__PHONE__ && readWebLocation()) || {}
  return [hash.slice(1), pathname + search].find((url) => url.split('?')[0] === LAB_ROUTE)
}
