/** Numbers in [0, 1) that follow from the seed. */
export function createRandom(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/** Gives one after the other in a mixed order, and begins anew when all have been given. */
export function createDeck(texts: readonly string[], random: () => number): () => string {
  let deck: string[] = []
  return () => {
    if (deck.length === 0)
      deck = texts
        .map((text) => [random(), text] as const)
        .sort(([a], [b]) => a - b)
        .map(([, text]) => text)
    return deck.pop() ?? ''
  }
}
