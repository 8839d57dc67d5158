import { isObjectRecord } from '@/lib/object-record'
import { trimmedOr } from '@/lib/text-values'

/** A reply may hold the record itself or wrap it in `data`. */
export function unwrapData(reply: unknown): Record<string, unknown> | null {
  if (!isObjectRecord(reply)) return null
  return isObjectRecord(reply.data) ? reply.data : reply
}

export function safeCountOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : null
}

/** Stands for a date that is there but can't be read. Null means that there is none. */
export const INVALID_DATE = Symbol('invalid date')

const ISO_DATE = /^\d{4}-\d{2}-\d{2}(T\d{2}:\d{2}.*)?$/

export function isoDateOrNull(value: unknown): string | null | typeof INVALID_DATE {
  if (value === null || value === undefined) return null
  const text = trimmedOr(value)
  return ISO_DATE.test(text) && !Number.isNaN(Date.parse(text)) ? text : INVALID_DATE
}
