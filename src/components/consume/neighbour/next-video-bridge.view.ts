/*
 * Turns a screen's changing wishes into calls to the page's video pool. Each change, and each turn
 * of connection or visibility, runs the same scheduling step, which either clears the pool or
 * waits for the wish to settle before it asks for the video. The last control and the key of the
 * scheduled wish are kept between these runs.
 */
import type { PageScope, ViewContext, ViewModule } from '@/platform/view-link'
import { neighborVideoPoolOf } from './neighbor-video-pool.view'
import type { NextVideoTask } from './next-video-task'

const SETTLE_MS = 250
const SLOW_CONNECTIONS = ['slow-2g', '2g', '3g']

/** What a screen wants to be prepared, and what it shows now. */
export interface NextVideoControl {
  readonly selectedFeedItemId: string | null
  readonly task: NextVideoTask | null
}

export interface NextVideoWatched {
  prepareState: NextVideoControl | null
  cancelState: number
}

export function isConnectionConstrained(page: PageScope): boolean {
  const { saveData, effectiveType } = page.connection()
  // A browser that doesn't tell its connection type counts as fast enough.
  return saveData === true || SLOW_CONNECTIONS.includes(effectiveType ?? '')
}

/** Has the next video prepared once the wish for it has settled; quick swipes prepare nothing in between. */
export function nextVideoBridge({ page }: ViewContext<object>): ViewModule<NextVideoWatched> {
  const pool = neighborVideoPoolOf(page)
  let control: NextVideoControl | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let scheduledKey: string | undefined
  let lastEpoch = 0
  let stopWatching: Array<() => void> = []

  function forgetSchedule(): void {
    scheduledKey = undefined
    clearTimeout(timer)
  }

  function schedulePreparation(): void {
    if (!control || !page.visible() || isConnectionConstrained(page)) {
      forgetSchedule()
      return pool.clear('environment')
    }
    const { task, selectedFeedItemId } = control
    const key = task ? keyOf(control) : undefined
    // The same wish is waiting or was accepted already; starting over would push its timer back
    // with every repeated change.
    if (key !== undefined && key === scheduledKey) return
    forgetSchedule()
    scheduledKey = key
    // Without waiting, this drops a prepared video that isn't the selected entry's.
    pool.prepare(null, selectedFeedItemId)
    if (!task) return
    timer = setTimeout(() => {
      // The next change or a better environment tries again.
      if (!pool.prepare(task, selectedFeedItemId)) scheduledKey = undefined
    }, SETTLE_MS)
  }

  function changeControl(next: NextVideoControl | null): void {
    control = next
    // The page is watched from the first change on, and only once.
    if (stopWatching.length === 0) {
      stopWatching = [page.onConnection(schedulePreparation), page.onVisible(schedulePreparation)]
    }
    schedulePreparation()
  }

  function cancel(epoch: number): void {
    if (epoch <= lastEpoch) return
    lastEpoch = epoch
    // The timer has to go too, or it would prepare the old wish after the pool was cancelled. With
    // no control left, a later connection or visibility change only clears the pool.
    forgetSchedule()
    control = null
    pool.cancel(epoch)
  }

  const handlers: { [Name in keyof NextVideoWatched]: (next: NextVideoWatched[Name]) => void } = {
    prepareState: changeControl,
    cancelState: cancel,
  }
  return {
    change: (name, next) => handlers[name](next),
    destroy() {
      clearTimeout(timer)
      stopWatching.forEach((stop) => stop())
      control = null
    },
  }
}

function keyOf({ selectedFeedItemId, task }: NextVideoControl): string {
  const { targetRootId, mediaId, generation, sourceUrl, expiresAtMs } = task ?? {}
  return JSON.stringify([selectedFeedItemId, targetRootId, mediaId, generation, sourceUrl, expiresAtMs])
}
