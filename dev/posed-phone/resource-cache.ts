/*
 * Answers from pose.resourceCacheBytes: clearing sets it to 0, while null leaves both calls
 * pending for good.
 */
import type { ResourceCacheModule } from '@/platform/shell'
import type { Pose } from './pose'

export function poseResourceCache(pose: Pose): ResourceCacheModule {
  const never = new Promise<never>(() => undefined)
  return {
    size: async () => pose.resourceCacheBytes ?? never,
    clear: async () => (pose.resourceCacheBytes === null ? never : void (pose.resourceCacheBytes = 0)),
  }
}
