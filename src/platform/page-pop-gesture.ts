/*
 * Switches the swipe back off and on again, counting holders so that overlapping locks share one
 * switch. Each caller of `suspendPagePopGesture` gets its own release, and the last one restores
 * the style read before the first hold. `usePagePopGestureLock` ties such a hold to a shown page
 * and a condition. The counts are kept per gesture module, so callers with the same module work on
 * the same one.
 */
import { onScopeDispose, watch } from 'vue'
import { followEdgeSwipe } from './edge-back'
import { writeLog } from './log'
import { onHide, onReady, onShow, onUnload } from './page-host'
import { shellModule, type SwipeBackModule } from './shell'

const OFF = 'none'
const USUAL = 'close'
const RETRY_MS = 100

interface Suspension {
  holders: number
  previous: string
  stopFollowing?(): void
}

const suspensions = new WeakMap<SwipeBackModule, Suspension>()

/**
 * Switches iOS' swipe back off until every holder has let go: it would take the page away before anybody was asked. The app
 * answers to the same swipe meanwhile. Nothing when the phone has no such gesture.
 */
export function suspendPagePopGesture(gesture = shellModule('swipeBack')): (() => void) | undefined {
  if (!gesture) return undefined
  try {
    return hold(gesture)
  } catch {
    warn('[mobile] Unable to suspend iOS page swipe')
    return undefined
  }
}

function hold(gesture: SwipeBackModule): (() => void) | undefined {
  // An entry whose restore has failed is still here and is used again. Its `previous` keeps the
  // style from before; a fresh read would find "none" and the swipe would stay off for good.
  const suspension = suspensions.get(gesture) ?? { holders: 0, previous: gesture.read() ?? USUAL }
  suspensions.set(gesture, suspension)
  if (suspension.holders === 0 && gesture.read() !== OFF) {
    try {
      gesture.set(OFF)
    } catch {
      warn('[mobile] Unable to suspend iOS page swipe')
      // The count is still 0, so this may act: it switches the swipe back on if the failed call
      // took effect after all, and drops the entry.
      restore(gesture, suspension)
      return undefined
    }
  }
  suspension.holders += 1
  suspension.stopFollowing ??= followEdgeSwipe()
  return releaseOnce(gesture, suspension)
}

function releaseOnce(gesture: SwipeBackModule, suspension: Suspension): () => void {
  let isHeld = true
  return () => {
    if (!isHeld) return
    isHeld = false
    suspension.holders -= 1
    if (suspension.holders > 0) return
    suspension.stopFollowing?.()
    suspension.stopFollowing = undefined
    restore(gesture, suspension)
  }
}

function restore(gesture: SwipeBackModule, suspension: Suspension): void {
  if (!tryRestore(gesture, suspension)) setTimeout(() => tryRestore(gesture, suspension), RETRY_MS)
}

function tryRestore(gesture: SwipeBackModule, suspension: Suspension): boolean {
  // Somebody may have taken hold again before the retry runs. True then means that nothing is left
  // to do, not that the swipe was restored.
  if (suspension.holders > 0 || suspensions.get(gesture) !== suspension) return true
  try {
    // A style that others have set meanwhile stays, and so does a swipe that was off from the
    // start.
    if (suspension.previous !== OFF && gesture.read() === OFF) gesture.set(suspension.previous)
    suspensions.delete(gesture)
    return true
  } catch {
    warn('[mobile] Unable to restore iOS page swipe')
    return false
  }
}

function warn(message: string): void {
  writeLog({ level: 'warning', source: 'platform/page-pop-gesture', message })
}

/** Keeps the swipe off while the condition holds and the page is shown. */
export function usePagePopGestureLock(isLocked: () => boolean): void {
  let isShown = false
  let release: (() => void) | undefined
  let retry: ReturnType<typeof setTimeout> | undefined

  // Brings the hold in line with the two conditions and may be called at any time: a pending retry
  // is dropped first, and an existing hold is kept. A failed hold is tried once more after 100 ms,
  // and only where the phone has the gesture.
  function synchronise(isFirstTry = true): void {
    clearTimeout(retry)
    if (!isShown || !isLocked()) {
      release?.()
      release = undefined
      return
    }
    release ??= suspendPagePopGesture()
    if (!release && isFirstTry && shellModule('swipeBack')) retry = setTimeout(() => synchronise(false), RETRY_MS)
  }

  function setShown(shown: boolean): void {
    isShown = shown
    synchronise()
  }

  onShow(() => setShown(true))
  onReady(() => synchronise())
  onHide(() => setShown(false))
  onUnload(() => setShown(false))
  onScopeDispose(() => setShown(false))
  // With `sync` the swipe is switched in the moment the condition changes, not after the next
  // render. The watcher doesn't run at first; `onShow` and `onReady` do that check.
  watch(isLocked, () => synchronise(), { flush: 'sync' })
}
