/*
 * Drives the walk down the carpet by timers. A state comes in through dispatch, show or beginAt;
 * go then clears what was scheduled and sets the one timer that leads to the next state, whose
 * action passes through dispatch again. The scheduler stands still while the page is inactive and
 * follows the clock rate. With somebody's own photo no timer runs during styling: the walk waits
 * until a new state is shown from outside.
 */
import { onScopeDispose, shallowRef, watch } from 'vue'
import { createPausableScheduler } from '@/lib/pausable-scheduler'
import {
  RED_CARPET_STYLING_STEPS,
  redCarpetReducer,
  type RedCarpetAction,
  type RedCarpetRole,
  type RedCarpetState,
} from './red-carpet-state'

/** Long enough to find the camera that calls. */
const POSE_MS = 1800
const CAPTURE_MS = 1400
const FLASH_MS = 250
/** Counted from the first step. Somebody's own photo takes as long as it takes. */
const SAMPLE_STYLED_MS = 4000

interface WalkOptions {
  first: RedCarpetState
  role(): RedCarpetRole
  isActive(): boolean
  clockRate(): number
  onChange(state: RedCarpetState): void
}

/** The walk itself: each camera has its time, and none of it passes while nobody looks. */
export function useRedCarpetWalk({ first, role, isActive, clockRate, onChange }: WalkOptions) {
  // Gives back the same object when the role already fits, so that comparisons by identity still
  // hold.
  const withRole = (state: RedCarpetState) => (state.role === role() ? state : { ...state, role: role() })
  const state = shallowRef(withRole(first))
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
    const { view, capturing, portraitId, stylingStep } = state.value
    if (view === 'styling' && portraitId !== 'local-photo') dressSample(stylingStep)
    if (view !== 'red-carpet') return
    if (capturing) flash()
    // One camera is a pose of 1800 ms and a capture of 1400, which makes 3200 for each.
    const [next, delayMs] = capturing ? (['capture-complete', CAPTURE_MS] as const) : (['capture', POSE_MS] as const)
    scheduler.schedule(() => dispatch({ type: next }), delayMs)
  }

  function dressSample(step: number): void {
    // The steps are stamped from the start of the styling, so the delay is the difference between
    // two stamps. The last step runs up to 4000 ms, which keeps the whole length the same however
    // the steps are spaced.
    const begunMs = RED_CARPET_STYLING_STEPS[step]?.atMs ?? 0
    const next = RED_CARPET_STYLING_STEPS[step + 1]
    const action = next ? ({ type: 'styling-step', step: step + 1 } as const) : ({ type: 'styling-complete' } as const)
    scheduler.schedule(() => dispatch(action), (next?.atMs ?? SAMPLE_STYLED_MS) - begunMs)
  }

  function show(next: RedCarpetState): void {
    // An action the reducer ignores returns the same object. Going on would restart the running
    // timer and report a change that isn't one.
    if (next === state.value) return
    state.value = next
    go()
    onChange(next)
  }

  function dispatch(action: RedCarpetAction): void {
    // Taps and timers alike have no effect while the page is inactive.
    if (!isActive()) return
    const next = redCarpetReducer(state.value, action)
    show(action.type === 'reset' ? withRole(next) : next)
  }

  go()
  return {
    state,
    isFlashing,
    show,
    dispatch,
    stop,
    /** Begins anew from there, as the page wants it. */
    beginAt(first: RedCarpetState): void {
      // Unlike show, this doesn't call onChange.
      if (withRole(first) === state.value) return
      state.value = withRole(first)
      go()
    },
    /** The camera needn't wait any longer. */
    captureNow(): void {
      if (isFlashing.value || !isActive()) return
      dispatch({ type: 'advance' })
      // Comes after the dispatch, because a new state clears the scheduler and would end the flash
      // at once.
      flash()
    },
  }
}
