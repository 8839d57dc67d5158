import { getStartupGate } from '@/features/consume/home/startup-gate'
import { isDevelopmentBuild, isProductionBuild, readBuildSetting } from '@/lib/build-settings'
import { readWebLocation } from '@/platform/launch'
import { relaunchPage } from '@/platform/page-host'
import { getSplashCloser } from './app-bootstrap/splash-closer'

const LAB_ROUTE = '/pages/debug/premiere-v3-lab'
const FIRST_TRY_MS = 1000
const NEXT_TRY_MS = 500
const MAX_TRIES = 3

/** Developer switches that open a probe instead of the app's first page. None of them is set in a release. */
export function runLaunchOverride(): boolean {
  const isDiagnostics = readBuildSetting('LUMO_DIAGNOSTICS') === '1'
  if (isDiagnostics && readBuildSetting('LUMO_STAGE0_AUTORUN') === '1') {
    openProbe('/pages/_preview/video-player-probe?source=adb-stage0')
    return true
  }
  if (readBuildSetting('LUMO_STITCH_SPIKE') === '1') {
    openProbe('/pages/debug/stitch-spike?source=stitch-spike')
    return true
  }
  const isForDevelopers = isDiagnostics || isDevelopmentBuild()
  const labUrl = !isProductionBuild() && isForDevelopers ? findLabUrl() : undefined
  if (labUrl) void relaunchPage(labUrl)
  return Boolean(labUrl)
}

function openProbe(url: string): void {
  // Until the probe is there, the home page stands below and must not load its videos.
  const gate = getStartupGate()
  gate.begin()
  let tries = 0
  const open = async (): Promise<void> => {
    tries += 1
    const outcome = await relaunchPage(url)
    if (!outcome.ok && tries < MAX_TRIES) return void setTimeout(open, NEXT_TRY_MS)
    gate.finish()
    getSplashCloser().afterFirstNavigation()
  }
  setTimeout(open, FIRST_TRY_MS)
}

function findLabUrl(): string | undefined {
  const location = readWebLocation()
  if (!location) return undefined
  const url = location.hash.slice(1) || location.pathname + location.search
  return url.split('?')[0] === LAB_ROUTE ? url : undefined
}
