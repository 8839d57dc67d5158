import { isAppVisible } from '@/platform/app-visibility'
import { showToast } from '@/platform/messages'

const DURATION_MS = 1800
const WATCH_INTERVAL_MS = 50
/** Beside what has failed it stays as long as that does. */
const WATCHED_MS = 10_000

let takeBackLast: (() => void) | undefined

/** A short word at the bottom of the screen, taken back as soon as it no longer belongs to what the user sees. */
export function showScopedToast(text: string, isRelevant?: () => boolean): void {
  if (!text.trim() || !holds(isRelevant)) return
  takeBackLast?.()
  const withdraw = showToast({ text, durationMs: DURATION_MS, position: 'bottom' })
  if (!isRelevant) return

  // Nobody reads it while the app is in the background.
  let readMs = 0
  const watch = setInterval(() => {
    if (isAppVisible()) readMs += WATCH_INTERVAL_MS
    if (!holds(isRelevant) || readMs >= WATCHED_MS) takeBack()
  }, WATCH_INTERVAL_MS)
  function takeBack(): void {
    clearInterval(watch)
    withdraw()
  }
  takeBackLast = takeBack
}

function holds(isRelevant?: () => boolean): boolean {
  try {
    return isRelevant?.() ?? true
  } catch {
    return false
  }
}
