import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { onHide, onShow } from './page-host'

const STEP_MS = 30_000

/** The time against which a page dates its rows. It moves on while the page is shown. Call it in the page's setup. */
export function usePageClock(): Readonly<ShallowRef<number>> {
  const now = shallowRef(Date.now())
  const move = (): void => void (now.value = Date.now())
  let timer: ReturnType<typeof setInterval> | undefined
  const stop = (): void => clearInterval(timer)
  const start = (): void => {
    stop()
    move()
    timer = setInterval(move, STEP_MS)
  }
  start()
  onShow(start)
  onHide(stop)
  onScopeDispose(stop)
  return now
}
