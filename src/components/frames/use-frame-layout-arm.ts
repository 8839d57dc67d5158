import { getCurrentInstance, nextTick, onBeforeUnmount, onMounted } from 'vue'
import { measureElement } from '@/platform/element-box'
import type { ImageLoadWatchdog } from './image-load-watchdog'

/** A phone may never say how a page is laid out. */
const LAYOUT_LIMIT_MS = 5000

/** Starts a watchdog's time when the component is laid out: before that, its pictures weren't asked for. */
export function useFrameLayoutArm(selector: string) {
  const component = getCurrentInstance()
  const mounted = new Promise<void>((resolve) => onMounted(resolve))
  let call = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function supersede(): number {
    clearTimeout(timer)
    return ++call
  }
  onBeforeUnmount(supersede)

  return async (watchdog: Pick<ImageLoadWatchdog, 'armTimeout' | 'expire'>, epoch: number): Promise<void> => {
    const own = supersede()
    await mounted
    await nextTick()
    if (own !== call) return
    if (__PHONE__) {
      timer = setTimeout(() => watchdog.expire(epoch), LAYOUT_LIMIT_MS)
      const root: unknown = component?.proxy?.$el
      const box = root instanceof Element ? await measureElement(root, selector).catch(() => null) : null
      if (own !== call || !box) return
      clearTimeout(timer)
    }
    watchdog.armTimeout(epoch)
  }
}
