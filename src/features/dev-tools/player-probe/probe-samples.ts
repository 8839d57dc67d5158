/*
 * Times how long a bound clip takes to its first frame and keeps a frozen result for it. A bind
 * waits under its generation until a first frame, an explicit end, the timeout or endAll reaches
 * settle, which records the sample, writes it and resolves the promise that start returned. Only
 * one bind may wait under a generation at a time, since that number is its key.
 */
import { shallowRef } from 'vue'
import { monotonicNowMs } from '@/platform/clock'

export type BindReason = 'initial' | 'manual' | 'rapid-switch' | 'switch-sequence'

/** How long one clip took from its bind to its first frame, or why there was none. */
export interface Stage0Sample {
  readonly sampleId: string
  readonly reason: BindReason
  readonly mediaId: string
  readonly generation: number
  readonly startedAtUnixMs: number
  readonly ttffMs: number | null
  readonly firstFramePositionSeconds: number | null
  readonly outcome: 'first-frame' | 'failed' | 'timeout' | 'superseded' | 'disposed'
  readonly failureCode: string | null
}

type Bind = Pick<Stage0Sample, 'reason' | 'mediaId' | 'generation'>

interface PendingSample extends Bind {
  readonly sampleId: string
  readonly startedAtUnixMs: number
  readonly startedAtMs: number
  readonly timer: ReturnType<typeof setTimeout>
  resolve(sample: Stage0Sample): void
}

/** Measures binds. Each ends once, with one outcome; later events of it change nothing. */
export function createProbeSamples(timeoutMs: number, write: (sample: Stage0Sample) => void) {
  const samples = shallowRef<readonly Stage0Sample[]>(Object.freeze([]))
  const pending = new Map<number, PendingSample>()
  let count = 0

  function start(bind: Bind): { sampleId: string; settled: Promise<Stage0Sample> } {
    count += 1
    const sampleId = `stage0-${count}`
    // The wall clock only tells when the bind began. The duration is taken from the monotonic
    // clock, which a change of the system time does not shift.
    const begun = { startedAtUnixMs: Date.now(), startedAtMs: monotonicNowMs() }
    const timer = setTimeout(() => end(bind.generation, 'timeout', 'first_frame_timeout'), timeoutMs)
    const settled = new Promise<Stage0Sample>((resolve) => {
      pending.set(bind.generation, { ...bind, ...begun, sampleId, timer, resolve })
    })
    return { sampleId, settled }
  }

  function takeFirstFrame(generation: number, positionSeconds: number): void {
    // Without a pending bind the 0 gives a meaningless duration, but settle then drops the result.
    const startedAtMs = pending.get(generation)?.startedAtMs ?? 0
    const ttffMs = Math.max(0, Math.round(monotonicNowMs() - startedAtMs))
    settle(generation, {
      ttffMs,
      firstFramePositionSeconds: positionSeconds,
      outcome: 'first-frame',
      failureCode: null,
    })
  }

  function end(generation: number, outcome: Stage0Sample['outcome'], failureCode: string | null = null): void {
    settle(generation, { ttffMs: null, firstFramePositionSeconds: null, outcome, failureCode })
  }

  function settle(generation: number, result: Omit<Stage0Sample, keyof Bind | 'sampleId' | 'startedAtUnixMs'>): void {
    const bind = pending.get(generation)
    if (!bind) return
    // Removing the entry first is what lets a bind end only once: a frame that comes after the
    // timeout finds nothing to settle.
    pending.delete(generation)
    clearTimeout(bind.timer)
    const { sampleId, reason, mediaId, startedAtUnixMs } = bind
    // The log shows the fields in this order.
    const sample = Object.freeze({ sampleId, reason, mediaId, generation, startedAtUnixMs, ...result })
    // A shallowRef reacts to a new value, not to a push, so the list is replaced.
    samples.value = Object.freeze([...samples.value, sample])
    write(sample)
    bind.resolve(sample)
  }

  function endAll(outcome: 'superseded' | 'disposed'): void {
    // The keys are copied first, because each end deletes from the map.
    for (const generation of Array.from(pending.keys())) end(generation, outcome)
  }

  return { samples, start, takeFirstFrame, end, endAll }
}
