import { monotonicNowMs } from '@/platform/clock'

export interface PreloadMetrics {
  policy: string
  hits: number
  cancels: number
  failures: number
}

/** One loading of the home feed. All times are on the monotonic clock. */
export interface RouteTiming {
  readonly id: number
  /** "cold" is measured from the app's launch, "warm" from the return to the tab. */
  readonly kind: 'cold' | 'warm'
  readonly t0: number
  feedRequestAt: number | null
  decodeAt: number | null
}

export interface RouteSample {
  readonly routeId: number
  readonly kind: 'cold' | 'warm'
  readonly t0: number
  readonly t1: number
  readonly durationMs: number
  readonly feedRequestAt: number | null
  readonly decodeAt: number | null
  readonly adjacentPreload: PreloadMetrics
}

export interface RoutePerformanceOptions {
  now?: () => number
  maxSamples?: number
  preloadMetrics?: () => PreloadMetrics
  sink?: (sample: RouteSample) => void
}

const NO_PRELOAD: PreloadMetrics = { policy: 'off', hits: 0, cancels: 0, failures: 0 }

let readPreloadMetrics = (): PreloadMetrics => NO_PRELOAD

/** The home playback knows how its preloading went; it may be loaded later than this. Gives the call that ends it. */
export function providePreloadMetrics(read: () => PreloadMetrics): () => void {
  readPreloadMetrics = read
  return () => {
    if (readPreloadMetrics === read) readPreloadMetrics = () => NO_PRELOAD
  }
}

/** Measures how long the home page takes until its first card can be played. */
export function createRoutePerformance(options: RoutePerformanceOptions = {}) {
  const { now = monotonicNowMs, preloadMetrics = () => readPreloadMetrics(), sink } = options
  const maxSamples = Math.max(1, options.maxSamples ?? 20)
  let launchedAt: number | undefined
  let isLaunchMarked = false
  let lastId = 0
  let samples: RouteSample[] = []

  return {
    markAppLaunch(): void {
      if (!isLaunchMarked) launchedAt = now()
      isLaunchMarked = true
    },
    beginRoute(): RouteTiming {
      lastId += 1
      const kind = launchedAt === undefined ? 'warm' : 'cold'
      return { id: lastId, kind, t0: launchedAt ?? now(), feedRequestAt: null, decodeAt: null }
    },
    markFeedRequest(route: RouteTiming): void {
      route.feedRequestAt ??= now()
    },
    markFeedDecoded(route: RouteTiming): void {
      route.decodeAt ??= now()
    },
    completeRoute({ id, ...timing }: RouteTiming): RouteSample {
      const t1 = now()
      const durationMs = Math.max(0, t1 - timing.t0)
      const sample = Object.freeze({ routeId: id, ...timing, t1, durationMs, adjacentPreload: preloadMetrics() })
      // Only the first page after the launch is measured from it.
      if (timing.kind === 'cold') launchedAt = undefined
      samples = [...samples, sample].slice(-maxSamples)
      sink?.(sample)
      return sample
    },
    samples: (): readonly RouteSample[] => Object.freeze([...samples]),
  }
}

export const routePerf = createRoutePerformance()
