import { resolvedRuntime } from '@/api/service-runtime'
import { readBuildSetting } from '@/lib/build-settings'
import { nativePlatformName } from '@/platform/system-info'

/** The feed entry that stands for the phone's own ad. */
export const HOME_AD_SLOT_ID = 'home-ad-probe:single'

/** Whether this build tries out an ad in the feed. Only test builds do, on Android, and with the test service. */
export function isHomeAdProbeOn(): boolean {
  const isTestBuild = readBuildSetting('LUMO_BUILD_TARGET') === 'test' && readBuildSetting('LUMO_HOME_AD_PROBE') === '1'
  if (!isTestBuild || nativePlatformName() !== 'android') return false
  return resolvedRuntime.apiBaseUrl.replace(/\/$/, '') === readBuildSetting('LUMO_API_BASE_URL_TEST')
}
