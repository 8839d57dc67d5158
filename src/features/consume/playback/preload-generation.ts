let generation = 0

/** Numbers everything that ends the preparation of neighbours, in the feed and in the player. It only grows. */
export function nextPreloadGeneration(): number {
  generation += 1
  return generation
}
