/** Runs it once, when the phone has nothing better to do. Gives the way to call it off. */
export function whenIdle(task: () => void): () => void {
  if (!('requestIdleCallback' in window)) {
    const timer = setTimeout(task)
    return () => clearTimeout(timer)
  }
  const order = window.requestIdleCallback(task)
  return () => window.cancelIdleCallback(order)
}
