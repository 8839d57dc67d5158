export type Listeners<News extends unknown[] = []> = ReturnType<typeof createListeners<News>>

/**
 * Those who want to hear of something. Somebody who begins to listen while the others are told hears of the next time. Where
 * a listener may change the state that it hears of, let each read it anew, or the last ones end with the older one:
 * `listeners.add(() => listener(state))`.
 */
export function createListeners<News extends unknown[] = []>() {
  const listeners = new Set<(...news: News) => void>()
  return {
    /** Gives the remover. */
    add(listener: (...news: News) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    tell: (...news: News): void => Array.from(listeners).forEach((listener) => listener(...news)),
    clear: (): void => listeners.clear(),
  }
}
