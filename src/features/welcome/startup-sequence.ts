/*
 * Runs the timetable of the welcome and hands its state to the screen. Mounting starts one timer
 * for the reels; its end or an earlier call of `goToOnboarding` moves on to the greeting, reports
 * the phase and starts the timers for what follows. Unmounting clears whatever still waits.
 */
import { nextTick, onBeforeUnmount, onMounted, shallowReactive } from 'vue'
import { prefersReducedMotion } from '@/platform/system-info'

export type StartupPhase = 'prelude' | 'onboarding'

export function startupTimings(isMotionReduced: boolean) {
  // The last two delays both count from the greeting, so the way in comes 2700 ms after the
  // tribute, or 400 ms with reduced motion.
  return isMotionReduced
    ? { toOnboardingMs: 1200, tributeMs: 400, actionsMs: 800 }
    : { toOnboardingMs: 5200, tributeMs: 2700, actionsMs: 5400 }
}

/** The welcome in its order: reels, greeting, tribute, the way into the app. It never goes back. */
export function useStartupSequence(onPhaseChange: (phase: StartupPhase) => void) {
  const sequence = shallowReactive({
    phase: 'prelude' as StartupPhase,
    running: false,
    showTribute: false,
    showActions: false,
  })
  const timers = new Set<ReturnType<typeof setTimeout>>()

  function after(delayMs: number, action: () => void): void {
    timers.add(setTimeout(action, delayMs))
  }

  function stopTimers(): void {
    timers.forEach(clearTimeout)
    timers.clear()
  }

  function goToOnboarding(): void {
    // A second call would put off the tribute and report the phase twice.
    if (sequence.phase === 'onboarding') return
    stopTimers()
    sequence.phase = 'onboarding'
    onPhaseChange('onboarding')
    const { tributeMs, actionsMs } = startupTimings(prefersReducedMotion())
    after(tributeMs, () => (sequence.showTribute = true))
    after(actionsMs, () => (sequence.showActions = true))
    // What fades in has to be drawn once before it starts.
    void nextTick(() => (sequence.running = true))
  }

  onMounted(() => after(startupTimings(prefersReducedMotion()).toOnboardingMs, goToOnboarding))
  onBeforeUnmount(stopTimers)
  return { sequence, goToOnboarding }
}
