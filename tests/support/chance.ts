export type Chance = ReturnType<typeof createChance>

/** The same seed gives the same luck. */
export function createChance(seed: number) {
  let state = seed
  const next = (): number => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  return {
    isIn: (share: number): boolean => next() < share,
    pick: <One>(all: readonly One[]): One | undefined => all[Math.floor(next() * all.length)],
  }
}
