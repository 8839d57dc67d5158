/** What a cancelled upload ends in. */
export function uploadAbortError(): Error {
  return Object.assign(new Error('upload_aborted'), { name: 'AbortError' })
}

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw uploadAbortError()
}

export function abortableSleep(delayMs: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    // An aborted signal fires no second event, so without this check the sleep would run its full
    // time.
    if (signal?.aborted) return reject(uploadAbortError())
    const stop = (): void => {
      clearTimeout(timer)
      reject(uploadAbortError())
    }
    const timer = setTimeout(() => {
      // One signal can outlast many sleeps, and each would leave a listener behind.
      signal?.removeEventListener('abort', stop)
      resolve()
    }, delayMs)
    signal?.addEventListener('abort', stop, { once: true })
  })
}
