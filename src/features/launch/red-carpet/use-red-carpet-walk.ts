import { onScopeDispose, shallowRef, watch } from 'vue'
import { createPausableScheduler } from '@/lib/pausable-scheduler'
import { redCarpetReducer, type RedCarpetAction, type RedCarpetRole, type RedCarpetState } from './red-carpet-state'

/** Long enough to find the camera that calls. */
const POSE_MS = 1800
const CAPTURE_MS = 1400
const FLASH_MS = 250

interface WalkOptions {
  first: RedCarpetState
  role(): RedCarpetRole
  isActive(): boolean
  clockRate(): number
}

/** The walk itself: each camera has its time, and none of it passes while nobody looks. */
export function useRedCarpetWalk({ first, role, isActive, clockRate }: WalkOptions) {
  const state = shallowRef({ ...first, role: role() })
  const isFlashing = shallowRef(false)
  const scheduler = createPausableScheduler({ paused: !isActive(), rate: clockRate() })
  onScopeDispose(scheduler.dispose)
  watch(isActive, (isRunning) => scheduler.setPaused(!isRunning), { flush: 'sync' })
  watch(clockRate, scheduler.setRate)

  function stop(): void {
    scheduler.clear()
    isFlashing.value = false
  }

  function flash(): void {
    isFlashing.value = true
    scheduler.schedule(() => (isFlashing.value = false), FLASH_MS)
  }

  function go(): void {
    stop()
    const { view, capturing } = state.value
    if (view !== 'red-carpet') return
    if (capturing) flash()
    const [next, delayMs] = capturing ? (['capture-complete', CAPTURE_MS] as const) : (['capture', POSE_MS] as const)
    scheduler.schedule(() => dispatch({ type: next }), delayMs)
  }

  function show(next: RedCarpetState): void {
    if (next === state.value) return
    state.value = next
    go()
  }

  function dispatch(action: RedCarpetAction): void {
    if (!isActive()) return
    const next = redCarpetReducer(state.value, action)
    show(action.type === 'reset' ? { ...next, role: role() } : next)
  }

  go()
  return {
    ...{ state, isFlashing, show, dispatch, stop },
    /** The camera needn't wait any longer. */
    captureNow(): void {
      if (isFlashing.value || !isActive()) return
      dispatch({ type: 'advance' })
      flash()
    },
  }
}
