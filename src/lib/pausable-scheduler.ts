/**
 * Runs tasks after delays that can be held, resumed and sped up or slowed down. Each waiting task
 * is an entry in a shared set that keeps the time it still needs; `arm` turns that into a real
 * timer, and `suspend` turns a timer back into remaining time. Pausing, cancelling, clearing and
 * changing the rate all go through these two.
 */
export interface SchedulerRuntime {
  now(): number
  setTimer(task: () => void, delayMs: number): unknown
  clearTimer(handle: unknown): void
}

interface SchedulerOptions {
  runtime?: SchedulerRuntime
  /** 2: everything comes twice as soon. */
  rate?: number
  paused?: boolean
}

interface Entry {
  task(): void
  /**
   * In the scheduler's own time: 1000 at rate 2 is a timer of 500 ms. Brought up to date only by
   * `suspend`, not while the timer runs.
   */
  remainingMs: number
  armed: { handle: unknown; atMs: number } | null
}

export type PausableScheduler = ReturnType<typeof createPausableScheduler>

const browserTimers: SchedulerRuntime = {
  now: () => performance.now(),
  setTimer: (task, delayMs) => setTimeout(task, delayMs),
  clearTimer: (handle) => clearTimeout(handle as ReturnType<typeof setTimeout>),
}

const atLeastZero = (value: number): number => (Number.isFinite(value) ? Math.max(0, value) : 0)
/**
 * Zero, negative and non-finite rates become 1, since the rate is a divisor in `arm`.
 */
const validRate = (rate: number): number => (Number.isFinite(rate) && rate > 0 ? rate : 1)

/** Runs each task once. Time that is paused doesn't count. */
export function createPausableScheduler(options: SchedulerOptions = {}) {
  const { runtime = browserTimers } = options
  const entries = new Set<Entry>()
  let rate = validRate(options.rate ?? 1)
  let isPaused = options.paused ?? false
  let isDisposed = false

  function arm(entry: Entry): void {
    if (isPaused || entry.armed) return
    const handle = runtime.setTimer(() => {
      // Taken out before the task runs, so a task that cancels itself or clears the scheduler
      // doesn't meet its own entry.
      entries.delete(entry)
      entry.armed = null
      entry.task()
    }, entry.remainingMs / rate)
    entry.armed = { handle, atMs: runtime.now() }
  }

  function suspend(entry: Entry): void {
    if (!entry.armed) return
    runtime.clearTimer(entry.armed.handle)
    // With 1000 left at rate 2, 200 ms on the clock use up 400 and leave 600.
    const passedMs = atLeastZero(runtime.now() - entry.armed.atMs)
    entry.remainingMs = atLeastZero(entry.remainingMs - passedMs * rate)
    entry.armed = null
  }

  function clear(): void {
    for (const entry of entries) suspend(entry)
    entries.clear()
  }

  return {
    /** The delay counts in the scheduler's own time. Gives what takes the task back. */
    schedule(task: () => void, delayMs: number): () => void {
      if (isDisposed) return () => undefined
      const entry: Entry = { task, remainingMs: atLeastZero(delayMs), armed: null }
      entries.add(entry)
      arm(entry)
      return () => {
        // False once the task has run or was cleared, so cancelling late or twice does nothing.
        if (entries.delete(entry)) suspend(entry)
      }
    },
    setPaused(value: boolean): void {
      if (isDisposed || value === isPaused) return
      isPaused = value
      for (const entry of entries) (isPaused ? suspend : arm)(entry)
    },
    setRate(value: number): void {
      const next = validRate(value)
      if (isDisposed || next === rate) return
      // Must come before the new rate is set: the time passed so far counts at the old one. During
      // a pause nothing is armed again until it ends.
      for (const entry of entries) suspend(entry)
      rate = next
      for (const entry of entries) arm(entry)
    },
    clear,
    dispose(): void {
      clear()
      isDisposed = true
    },
  }
}
