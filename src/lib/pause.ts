/**
 * Resolves with undefined once the timer fires; it can't be cancelled.
 */
export const pause = (durationMs: number): Promise<undefined> =>
  new Promise((resolve) => setTimeout(resolve, durationMs))
