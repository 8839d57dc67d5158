import { onScopeDispose, readonly, shallowRef, type Ref } from 'vue'
import { onShow } from '@/platform/page-host'
import { readStatusBarHeight } from '@/platform/safe-areas'
import { onWindowResize } from '@/platform/system-info'

const readSafeTop = (): number | undefined => readStatusBarHeight() || undefined

/** The height of the status bar, for a screen that places itself below it. Absent where there is none. */
export function useSafeTopPx(): { safeTopPx: Readonly<Ref<number | undefined>> } {
  const safeTopPx = shallowRef(readSafeTop())
  const refresh = (): void => void (safeTopPx.value = readSafeTop())
  onShow(refresh)
  onScopeDispose(onWindowResize(refresh))
  return { safeTopPx: readonly(safeTopPx) }
}
