import { isEdgeBackSwipe } from '@/lib/edge-swipe'
import type { SwipeBackModule } from '@/platform/shell'

/** An iPhone's swipe from the left edge, which goes back to the page below. */
export function poseSwipeBack(): SwipeBackModule {
  let style = 'close'
  let start: Touch | undefined

  const ending = {
    handleEvent({ changedTouches: [end] }: TouchEvent): void {
      const state = history.state as { number?: number } | null
      if (start && end && isEdgeBackSwipe(start, end) && (state?.number ?? 0) > 0) history.back()
      start = undefined
    },
  }
  addEventListener('touchstart', ({ touches, target }) => {
    start = touches.length === 1 && style !== 'none' ? touches[0] : undefined
    // When the touched element goes away meanwhile, it alone hears the end.
    target?.addEventListener('touchend', ending, { once: true })
  })
  addEventListener('touchend', ending)
  return { read: () => style, set: (next) => void (style = next) }
}
