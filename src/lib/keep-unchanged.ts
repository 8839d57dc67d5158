import { isObjectRecord } from './object-record'

/** The new value, with the old one's parts wherever nothing has changed, so that only what differs is drawn again. */
export function keepUnchanged<T>(before: unknown, after: T): T {
  if (Array.isArray(before) && Array.isArray(after)) {
    const parts = after.map((part, index) => keepUnchanged(before[index], part))
    const isSame = before.length === parts.length && parts.every((part, index) => part === before[index])
    return (isSame ? before : parts) as T
  }
  if (!isObjectRecord(before) || !isObjectRecord(after)) return after
  const parts = Object.entries(after).map(([name, part]) => [name, keepUnchanged(before[name], part)] as const)
  const isSame =
    Object.keys(before).length === parts.length &&
    parts.every(([name, part]) => Object.hasOwn(before, name) && part === before[name])
  return (isSame ? before : Object.fromEntries(parts)) as T
}
