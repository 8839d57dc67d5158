import { createRandom } from '../../service/chance'

export type Chance = ReturnType<typeof createChance>

/** The same seed gives the same luck. */
export function createChance(seed: number) {
  const next = createRandom(seed)
  return {
    isIn: (share: number): boolean => next() < share,
    pick: <One>(all: readonly One[]): One | undefined => all[Math.floor(next() * all.length)],
  }
}

/** The seeds that once found something. `SEEDS=1-300` tries others, `SEEDS=7` only one. */
export function seedsOr(usual: readonly number[]): readonly number[] {
  const [first = 0, last = first] = (process.env.SEEDS ?? '').split('-').map(Number)
  return last ? Array.from({ length: last - first + 1 }, (_, index) => first + index) : usual
}
