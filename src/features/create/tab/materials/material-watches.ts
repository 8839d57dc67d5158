import { onScopeDispose, shallowRef } from 'vue'
import { monotonicNowMs } from '@/platform/clock'
import {
  createMaterialCapturePoller,
  fetchMaterialSummary,
  materialAssessmentKey,
  type CaptureOutcome,
  type CaptureTarget,
} from '../../chat/materials/material-capture'
import type { MaterialCount } from '../../chat/messages/material-count'

const MOST_AT_ONCE = 6
const PATIENCE_MS = 900_000
const SLICE_MS = 30_000
const SLOW_MS = 60_000

interface Watch {
  target: CaptureTarget
  poller?: ReturnType<typeof createMaterialCapturePoller>
  isReady: boolean
  /** It has taken too long, and is asked for only now and then. */
  isSlow: boolean
  deadline?: number
  /** Grows with every start, so that all get their turn. */
  startedAs: number
}

/** Follows how much material the server finds in each message. `isCurrent` tells whether its chat is still on the screen. */
export function createMaterialWatches(targets: () => readonly CaptureTarget[], captureCurrent: () => () => boolean) {
  const counts = shallowRef<ReadonlyMap<string, MaterialCount>>(new Map())
  const watches = new Map<string, Watch>()
  let lastStart = 0

  function drop(key: string): void {
    watches.get(key)?.poller?.stop()
    watches.delete(key)
  }
  const stop = (): void => [...watches.keys()].forEach(drop)

  function watchOf(target: CaptureTarget): Watch {
    const key = materialAssessmentKey(target)
    const known = watches.get(key) ?? { target, isReady: false, isSlow: false, startedAs: 0 }
    watches.set(key, known)
    return known
  }

  /** The messages to ask for next: the newest one, then those that have waited longest. */
  function waiting(): Watch[] {
    const open = targets()
      .map(watchOf)
      .filter(({ isReady }) => !isReady)
      .sort((one, other) => other.target.messageSeq - one.target.messageSeq)
    const [newest, ...others] = open
    others.sort((one, other) => one.startedAs - other.startedAs)
    return (newest ? [newest, ...others] : []).filter(({ poller }) => !poller)
  }

  function start(watch: Watch): void {
    const isCurrent = captureCurrent()
    const { target, isSlow } = watch
    watch.startedAs = lastStart += 1
    watch.deadline ??= monotonicNowMs() + PATIENCE_MS
    watch.poller = createMaterialCapturePoller({
      read: fetchMaterialSummary,
      commit,
      finish: (_target, end) => settle(watch, end),
    })
    const times = isSlow ? { sliceMs: SLOW_MS, intervalMs: SLOW_MS } : { sliceMs: SLICE_MS }
    watch.poller.start(target, isCurrent, { deadline: watch.deadline, ...times })
  }

  function settle(watch: Watch, outcome: CaptureOutcome): void {
    watch.poller = undefined
    if (outcome === 'ready') Object.assign(watch, { isReady: true, isSlow: false })
    if (outcome === 'timeout') Object.assign(watch, { isSlow: true, deadline: undefined })
    schedule()
  }

  /** The total of a message includes all earlier ones, so the later ones are counted anew. */
  function commit(target: CaptureTarget, count: MaterialCount): void {
    const key = materialAssessmentKey(target)
    if (JSON.stringify(counts.value.get(key)) === JSON.stringify(count)) return
    counts.value = new Map(counts.value).set(key, count)
    for (const [other, { target: later, poller, isReady }] of watches) {
      if (later.messageSeq > target.messageSeq && (poller || isReady)) drop(other)
    }
  }

  function schedule(): void {
    const wanted = new Set(targets().map(materialAssessmentKey))
    for (const key of watches.keys()) if (!wanted.has(key)) drop(key)
    const running = [...watches.values()].filter(({ poller }) => poller).length
    waiting()
      .slice(0, Math.max(0, MOST_AT_ONCE - running))
      .forEach(start)
  }

  onScopeDispose(stop)
  return {
    counts,
    schedule,
    /** What was counted stays. */
    stop,
    forget(): void {
      stop()
      counts.value = new Map()
    },
  }
}
