import { shellModule, type DanmakuInputModule } from './shell'
import { nativePlatformName } from './system-info'

export type { DanmakuInputAction, DanmakuInputModule } from './shell'

/** Android's own text field for danmaku, where the phone can use it. */
export function findDanmakuInput(): DanmakuInputModule | undefined {
  if (nativePlatformName() !== 'android') return undefined
  const input = shellModule('lumoDanmakuInput')
  try {
    return input?.supportsDanmakuInput() ? input : undefined
  } catch {
    return undefined
  }
}
