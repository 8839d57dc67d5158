/** A copy that shares no list and no plain record with the value. */
export function cloneJsonValue<T>(value: T): T
export function cloneJsonValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(cloneJsonValue)
  if (!isPlainRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, cloneJsonValue(member)]))
}

function isPlainRecord(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}
