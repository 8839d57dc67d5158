/**
 * Call it before you wait. The result is true as long as all of it reads as it does now; what reads `false` never holds. One
 * capture can be a fact of another.
 */
export function whileSame(...facts: (() => unknown)[]): () => boolean {
  const known = facts.map((fact) => fact())
  return () => facts.every((fact, index) => known[index] !== false && fact() === known[index])
}
