const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

/**
 * Takes over what was changed elsewhere since `base`, except in fields that were changed here, too. `hasOverlap` tells whether
 * there is one with two different values.
 */
export function rebaseFields<Fields extends object>(
  form: Fields,
  base: Fields,
  newest: Fields,
): { values: Fields; hasOverlap: boolean } {
  const names = Object.keys(newest) as (keyof Fields)[]
  const changedHere = names.filter((name) => !isSame(form[name], base[name]))
  return {
    values: { ...newest, ...Object.fromEntries(changedHere.map((name) => [name, form[name]])) },
    hasOverlap: changedHere.some((name) => ![base[name], form[name]].some((value) => isSame(newest[name], value))),
  }
}
