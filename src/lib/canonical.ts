import { isObjectRecord } from './object-record'

/** A copy whose records have their keys in sorted order, down to the last one. */
export function canonicalize(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonicalize)
  if (!isObjectRecord(value)) return value
  const keys = Object.keys(value).sort()
  return Object.fromEntries(keys.map((key) => [key, canonicalize(value[key])]))
}

export const canonicalText = (value: unknown): string => JSON.stringify(canonicalize(value)) ?? ''

/** Whether both say the same. The order of their keys makes no difference. */
export const sameCanonical = (one: unknown, other: unknown): boolean =>
  one === other || canonicalText(one) === canonicalText(other)
