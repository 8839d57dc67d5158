import type { ScreenBrightnessModule } from '@/platform/shell'
import { SYSTEM_BRIGHTNESS, type Pose } from './pose'
import type { Stage } from './stage'

/** A test may change the pose's level, as a user does in the system's own controls. */
export function poseBrightness(pose: Pose, stage: Stage): ScreenBrightnessModule {
  const check = (): void => {
    if (pose.brightness === 'fails') throw new Error('The brightness stays as it is')
  }
  return {
    async read() {
      check()
      return pose.brightnessLevel
    },
    async set(level) {
      check()
      pose.brightnessLevel = level === -1 ? SYSTEM_BRIGHTNESS : level
      stage.dim(Math.max(0, SYSTEM_BRIGHTNESS - pose.brightnessLevel))
    },
  }
}
