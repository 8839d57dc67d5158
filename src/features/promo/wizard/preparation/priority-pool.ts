export type Priority = () => number

/**
 * Does a few things at a time. When a place gets free, it goes to the task that matters most at that moment; among equals, to
 * the one that has waited longest.
 */
export function createPriorityPool(places: number) {
  const waiting: { priority: Priority; start(): void }[] = []
  let taken = 0

  function handOn(): void {
    const weights = waiting.map(({ priority }) => priority())
    const [next] = waiting.splice(weights.indexOf(Math.max(...weights)), 1)
    if (next) next.start()
    else taken -= 1
  }

  return async function run<T>(task: () => Promise<T>, priority: Priority): Promise<T> {
    if (taken < places) taken += 1
    else await new Promise<void>((start) => waiting.push({ priority, start }))
    try {
      return await task()
    } finally {
      handOn()
    }
  }
}
