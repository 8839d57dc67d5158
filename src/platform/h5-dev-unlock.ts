import { isReleaseBuild, readBuildSetting } from '@/lib/build-settings'
import { writeLog } from './log'

const WARNING =
  '[LUMO] H5 dev unlock 已启用（full player/reader）——仅限本地 H5 调试，上线前必须关闭 LUMO_H5_FULL_PLAYER / LUMO_H5_FULL_READER'

let hasWarned = false

/** Whether a development web build may play whole works, as the phone build does. Never in a released one. */
export function isH5DevUnlockEnabled(): boolean {
  const isUnlocked = !isReleaseBuild() && ['1', 'true'].includes(readBuildSetting('LUMO_H5_FULL_PLAYER'))
  if (isUnlocked && !hasWarned) {
    hasWarned = true
    writeLog({ level: 'warning', source: 'platform/h5-dev-unlock', message: WARNING })
  }
  return isUnlocked
}
