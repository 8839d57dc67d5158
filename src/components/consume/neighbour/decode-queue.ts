export type DecodeQueue = ReturnType<typeof createDecodeQueue>

/** Lets one neighbour decode at a time, in the order in which they asked. */
export function createDecodeQueue() {
  const waiting = new Set<() => void>()

  return {
    /** Runs `start` when it is its turn. Gives the call that hands the turn on. */
    acquire(start: () => void): () => void {
      waiting.add(start)
      if (waiting.size === 1) start()
      return () => {
        const [first] = waiting
        if (!waiting.delete(start) || first !== start) return
        const [next] = waiting
        next?.()
      }
    },
  }
}
