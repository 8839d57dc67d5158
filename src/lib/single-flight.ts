export interface SingleFlightRunner {
  /** Does nothing while a run is under way. */
  run(): Promise<void>
  /** Drops what the run under way will bring. The next one may begin at once. */
  invalidate(): void
  isBusy(): boolean
}

/** For requests that are repeated, but never run twice at a time. */
export function createSingleFlightRunner<T>(work: { fetch(): Promise<T>; apply(result: T): void }): SingleFlightRunner {
  let running: object | undefined

  return {
    async run() {
      if (running) return
      const own = (running = {})
      try {
        const result = await work.fetch()
        if (running === own) work.apply(result)
      } finally {
        if (running === own) running = undefined
      }
    },
    invalidate: () => void (running = undefined),
    isBusy: () => running !== undefined,
  }
}
