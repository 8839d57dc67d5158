/**
 * Keeps each listener once and tells a copy of the set, so leaving midway doesn't disturb the
 * round.
 */
export function createListeners<T>() {
  const listeners = new Set<(value: T) => void>()
  return {
    add(listener: (value: T) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    tell: (value: T): void => [...listeners].forEach((listener) => listener(value)),
    clear: (): void => listeners.clear(),
  }
}
