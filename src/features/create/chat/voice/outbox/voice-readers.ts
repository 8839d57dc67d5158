/*
 * Reads single values out of replies and errors of unknown shape, and answers with null, undefined
 * or an empty string where a value doesn't fit.
 */
import { formatPlayTime } from '@/lib/date-time'
import { isObjectRecord } from '@/lib/object-record'

// Careful looks at single values of the voice service's replies. None of them fails.

export const asRecord = (value: unknown): Record<string, unknown> | null => (isObjectRecord(value) ? value : null)
/**
 * Blank text counts as missing, but text that passes keeps its outer spaces, unlike in
 * `trimmedText`.
 */
export const nonEmptyStringOrNull = (value: unknown): string | null =>
  typeof value === 'string' && value.trim() ? value : null
export const stringOrUndefined = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)
export const finiteNumberOrUndefined = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined
export const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

/**
 * Whatever isn't a finite number counts as 0 and so gives null, as negative numbers do; 12.5
 * becomes 13.
 */
export function positiveRoundedOrNull(value: unknown): number | null {
  const number = finiteNumberOrUndefined(value) ?? 0
  return number > 0 ? Math.round(number) : null
}

/**
 * Numeric codes become text, 503 to "503", so callers compare strings only.
 */
export function voiceErrorCodeOf(error: unknown): string {
  const { serverCode, code, message } = asRecord(error) ?? {}
  const known = serverCode ?? code ?? message
  return typeof known === 'string' || typeof known === 'number' ? String(known) : ''
}

/** 61499 becomes "1:01". */
export const formatDurationMmSs = (durationMs: number): string => formatPlayTime(Math.round(durationMs / 1000))
