/**
 * The ids of what was sent without an answer. The same thing goes out again under its first id, and so happens once. Two
 * of the same that are sent before the first answer are meant as two.
 */
export function createUnansweredIds() {
  const ids = new Map<string, string>()
  return {
    take(thing: string, createId: () => string): string {
      const id = ids.get(thing) ?? createId()
      ids.delete(thing)
      return id
    },
    /** The server may have it or not. */
    keep: (thing: string, id: string) => void ids.set(thing, id),
    forget: () => ids.clear(),
  }
}
