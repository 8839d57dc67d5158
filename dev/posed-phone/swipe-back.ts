import { isEdgeBackSwipe } from '@/lib/edge-swipe'
import type { SwipeBackModule } from '@/platform/shell'

/** An iPhone's swipe from the left edge, which goes back to the page below. */
export function poseSwipeBack(): SwipeBackModule {
  let style = 'close'
  let start: Touch | undefined

  addEventListener('touchstart', ({ touches }) => {
    start = touches.length === 1 && style !== 'none' ? touches[0] : undefined
  })
  addEventListener('touchend', ({ changedTouches: [end] }) => {
    const state = history.state as { number?: number } | null
    if (start && end && isEdgeBackSwipe(start, end) && (state?.number ?? 0) > 0) history.back()
    start = undefined
  })
  return { read: () => style, set: (next) => void (style = next) }
}
