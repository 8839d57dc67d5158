/** One run at a time. Calls that come meanwhile share it. */
export function createSharedTask<T>() {
  let running: Promise<T> | undefined
  return {
    running: () => running,
    run(work: () => Promise<T>): Promise<T> {
      if (running) return running
      const own = work().finally(() => {
        if (running === own) running = undefined
      })
      running = own
      return own
    },
    /** The next one begins anew, while the old one may still go on. */
    forget: (): void => void (running = undefined),
  }
}
