export interface RaceOptions {
  timeoutMs: number
  timeoutError: Error
  /** An abort from outside, and the error that it ends in. */
  signal?: AbortSignal
  abortError?: Error
}

/**
 * Gives what the operation gives, unless the time is up or the outside signal aborts first. The operation's own signal
 * is aborted then; what still comes of it is ignored.
 */
export async function raceWithTimeout<T>(
  operation: (signal: AbortSignal) => Promise<T>,
  { timeoutMs, timeoutError, signal, abortError }: RaceOptions,
): Promise<T> {
  const controller = new AbortController()
  const loss = new Promise<never>((_resolve, reject) => {
    controller.signal.addEventListener('abort', () => reject(controller.signal.reason), { once: true })
  })
  const abort = (): void => controller.abort(abortError)
  const timer = setTimeout(() => controller.abort(timeoutError), timeoutMs)
  signal?.addEventListener('abort', abort, { once: true })
  if (signal?.aborted) abort()
  // A step later, so that an operation whose race is already lost never starts.
  const outcome = Promise.resolve().then(() => (controller.signal.aborted ? loss : operation(controller.signal)))
  try {
    return await Promise.race([loss, outcome])
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', abort)
  }
}
