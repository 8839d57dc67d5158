/** When something was ordered, by its key: the higher, the later. Nobody else knows, since no record tells a time. */
export type OperationTurns = ReadonlyMap<string, number>

export const turnsOf = (sequence: readonly string[]): OperationTurns =>
  new Map(sequence.map((key, turn) => [key, turn]))

/** What nobody has told the turn of comes last, and is told apart by its key. */
export function newestFirst<Use extends { operation_key: string }>(uses: Iterable<Use>, turns: OperationTurns): Use[] {
  const turnOf = ({ operation_key: key }: Use): number => turns.get(key) ?? -1
  return [...uses].sort(
    (one, other) => turnOf(other) - turnOf(one) || one.operation_key.localeCompare(other.operation_key),
  )
}

/**
 * The server tells what was ordered in that very order, but not always all of it. An operation that an answer lacks keeps
 * its place before the one that followed it; without a follower it is the newest.
 */
export function joinSequences(known: readonly string[], told: readonly string[]): string[] {
  const places = new Map(told.map((key, place) => [key, place]))
  const joined: string[] = []
  let left = told.length
  function takeFrom(place: number): void {
    if (place < left) joined.push(...told.slice(place, left).reverse())
    left = Math.min(place, left)
  }
  for (const key of [...known].reverse()) {
    const place = places.get(key)
    if (place === undefined) joined.push(key)
    else takeFrom(place)
  }
  takeFrom(0)
  return joined.reverse()
}
