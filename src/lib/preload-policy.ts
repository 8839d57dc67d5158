import { readBuildSetting } from './build-settings'

/** Whether this build prepares the neighbours of a playing video at all. */
export const PRELOAD_POLICY_ENABLED =
  readBuildSetting('LUMO_PRELOAD_POLICY') !== 'off' &&
  readBuildSetting('LUMO_NEXT_VIDEO_PREPARE') !== '0' &&
  readBuildSetting('LUMO_MEDIA_PREFIX_PREFETCH') !== 'off'

const FAST_NETWORKS = ['wifi', 'ethernet', '4g', '5g']

/** An unknown network counts as a slow one. */
export function canPreloadOnNetwork(networkType: string, isSavingData = false): boolean {
  return PRELOAD_POLICY_ENABLED && !isSavingData && FAST_NETWORKS.includes(networkType)
}
