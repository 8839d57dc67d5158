/**
 * Lets the app whose modules were loaded last keep its notes here, apart from other apps in the same window. What it calls ends that:
 * the phone has closed it.
 */
export async function keepIn(kept: Map<string, string>): Promise<() => void> {
  const { createKeyValueStorage, storage, windowStorage } = await import('@/platform/storage')
  const replace = (target: typeof storage, notes: Map<string, string>): void =>
    void Object.assign(
      target,
      createKeyValueStorage(() => storageOf(notes)),
    )
  replace(storage, kept)
  replace(windowStorage, new Map())
  return () => replace(storage, new Map())
}

function storageOf(kept: Map<string, string>): Storage {
  return {
    get length() {
      return kept.size
    },
    key: (index) => [...kept.keys()][index] ?? null,
    getItem: (key) => kept.get(key) ?? null,
    setItem: (key, value) => void kept.set(key, value),
    removeItem: (key) => void kept.delete(key),
    clear: () => kept.clear(),
  }
}
