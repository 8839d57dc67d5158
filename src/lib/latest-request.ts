export interface LatestRequestRunner {
  /** A result with `current` false belongs to a run that a later one has replaced: drop it. */
  run<T>(work: (signal: AbortSignal) => Promise<T>): Promise<{ current: boolean; value: T }>
  abort(): void
}

/** Of several overlapping requests only the latest counts; the signal spares the others their work. */
export function createLatestRequestRunner(): LatestRequestRunner {
  let inFlight: AbortController | undefined

  return {
    async run(work) {
      inFlight?.abort()
      const own = (inFlight = new AbortController())
      const value = await work(own.signal)
      return { current: inFlight === own, value }
    },
    abort() {
      inFlight?.abort()
      inFlight = undefined
    },
  }
}
